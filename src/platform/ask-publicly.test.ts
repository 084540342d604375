/*
 * Checks what `askPublicly` hands to the host, with `send` and `close` replaced by mocks on a
 * stubbed window. The first request is answered and its content compared; the second is left open,
 * so that aborting the signal they share must close its session.
 */
import { expect, test, vi } from 'vitest'
import { askPublicly } from './ask-publicly'

test('a server of the web is asked without anything of the user, and no longer than is wanted', async () => {
  const send = vi.fn(async (_: { sessionId: string }): Promise<object> => ({ success: true }))
  const close = vi.fn(async () => {})
  vi.stubGlobal('window', { protocolApi: { send }, sessionApi: { close } })
  const wanted = { accept: 'image/*', timeoutMs: 5, maxResponseSize: 6 }
  const stop = new AbortController()
  await askPublicly(new URL('https://a.test/logo?size=2'), wanted, stop.signal)
  expect(send).toHaveBeenCalledWith(
    expect.objectContaining({
      serverUrl: 'https://a.test',
      values: { querystring: 'size=2', header: { Accept: 'image/*' } },
      auth: { type: 'none' },
      runner: { requester: { followRedirects: false, disableCookies: true } },
      timeoutMs: 5,
      maxResponseSize: 6,
    }),
  )
  // It never settles, so this request still listens when the signal aborts.
  send.mockReturnValueOnce(new Promise(() => {}))
  void askPublicly(new URL('https://a.test/'), wanted, stop.signal)
  stop.abort()
  // Once only: the answered request took its listener off the same signal in its `finally`.
  expect(close).toHaveBeenCalledExactlyOnceWith(send.mock.lastCall![0].sessionId)
})
