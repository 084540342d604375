import { isRecord } from '../../base/record'
import type { Failure } from '../../bridge/answers'
import { RequestFailure } from './request-failure'

/**
 * What a failed connection has to say, with the system's code: the page explains failures by these words. Clients wrap
 * them into errors that say nothing ("fetch failed"), and attempts at several addresses into a list.
 */
export function failureText(error: unknown): string {
  let deepest: unknown = error
  while (isRecord(deepest)) {
    const inner: unknown = Array.isArray(deepest.errors) ? deepest.errors[0] : deepest.cause
    if (!isRecord(inner)) break
    deepest = inner
  }
  const { message, code } = (isRecord(deepest) ? deepest : {}) as { message?: unknown; code?: unknown }
  if (code === 'UND_ERR_SOCKET') return 'socket hang up (ECONNRESET)'
  const text = String(message || (isRecord(error) && error.message) || deepest)
  return typeof code === 'string' && !text.includes(code) ? `${text} (${code})` : text
}

/** The same as an answer. A failure of our own has its code beside it, for the page. */
export const failureOf = (error: unknown): Failure => ({
  success: false,
  ...(error instanceof RequestFailure
    ? { error: error.message, code: error.code }
    : { error: failureText(error) }),
})
