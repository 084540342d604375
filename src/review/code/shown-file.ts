import type { FileChange } from '../model/records'

/** The file on view. */
export interface ShownFile {
  path: string
  change: FileChange | undefined
  /** As it is now. */
  text: string
  language: string
  /** What is waited for before the file is shown. */
  code: string
}
