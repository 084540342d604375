import { requestError } from './request-error'
import type { Translate } from './translate'

/** What a text of the user's own holds; fails with a message for the user when it is no JSON. */
export function parseJsonOrRequestError(text: string, t: Translate): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw requestError('invalid_request', t('debug.errors.invalidJson'))
  }
}
