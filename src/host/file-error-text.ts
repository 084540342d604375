import { errorText } from '../base/error-text'

/** Why a file could not be written, as its user would say it. */
export function fileErrorText(error: unknown): string {
  switch ((error as NodeJS.ErrnoException).code) {
    case 'ENOSPC':
    case 'EDQUOT':
      return 'The disk is full.'
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return 'You have no permission to write this file.'
    default:
      return errorText(error)
  }
}
