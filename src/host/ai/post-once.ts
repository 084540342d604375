import { type AiTransport, abortError, httpResponse, UnreachableError } from '../../ai/model/transport'
import type { TransportOptions } from '../../request/model/transport-options'
import { withinTime } from '../abort-signals'
import { failureText } from '../network/failure-text'
import { openFetch } from '../network/open-fetch'
import { readText } from '../network/read-text'

const largestAnswer = 20 * 2 ** 20

/** Posts over the user's proxy and certificates. Follows no redirect: it would carry keys and texts elsewhere. */
export const postOnce = (settings: () => Promise<TransportOptions>): AiTransport => ({
  async post(url, { headers, body, method, signal = new AbortController().signal, timeoutMs }) {
    const limited = timeoutMs ? withinTime(signal, timeoutMs) : signal
    const way = await openFetch(new URL(url), await settings())
    try {
      const response = await way.fetch(url, { method, headers, body, signal: limited, redirect: 'manual' })
      return httpResponse(response.status, response.statusText, await readText(response, largestAnswer))
    } catch (error) {
      if (signal.aborted) throw abortError('The AI request was cancelled.')
      throw new UnreachableError(failureText(limited.aborted ? limited.reason : error))
    } finally {
      way.close()
    }
  },
})
