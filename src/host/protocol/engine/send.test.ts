/*
 * Checks which header fields `send` hands to `exchange`, which is mocked so that nothing reaches
 * the network. The first test lets one exchange report a redirect and records the fields of the
 * next; the second looks at the defaults that `send` adds.
 */
import { expect, test, vi } from 'vitest'
import { transportFrom } from '../../network/transport'
import { exchange } from './exchange'
import { send } from './send'

vi.mock('./exchange', () => ({ exchange: vi.fn() }))

// An origin is scheme, host and port together, so only the first row stays at home and keeps
// `authorization`. Port 8443 on the same host already counts as another server.
test.each([
  ['https://shop.test/b', ['accept', 'authorization', 'x-a']],
  ['http://shop.test/b', ['accept', 'x-a']],
  ['https://shop.test:8443/b', ['accept', 'x-a']],
])('a key that went to https://shop.test, led to %s: %j', async (location, expected) => {
  const names: string[][] = []
  vi.mocked(exchange).mockImplementation(async ({ header }, _way, _lines, _signal, _reader) => {
    names.push(header.map(({ key }) => key.toLowerCase()))
    return undefined as never
  })
  // Used up by the first call, which records no names; the call after the redirect falls back to
  // the mock above.
  vi.mocked(exchange).mockImplementationOnce(async (_request, _way, _lines, _signal, reader) => {
    reader.onHead({ status: 307, statusText: '', header: [{ key: 'Location', value: location }] })
    return undefined as never
  })
  const header = Object.entries({ Authorization: 'Bearer x', 'X-A': '1', Accept: '*/*' })
  await send(
    { method: 'GET', url: 'https://shop.test/a', header: header.map(([key, value]) => ({ key, value })) },
    undefined,
    { transport: transportFrom({}), maxResponseSize: 10, followRedirects: true, maxRedirects: 1 },
    new AbortController().signal,
  )
  expect(names).toHaveLength(1)
  expect(names[0]!.filter((name) => ['accept', 'authorization', 'x-a'].includes(name)).sort()).toEqual(
    expected,
  )
})

test('a header that goes out by itself stays away when its user has emptied it', async () => {
  let names: string[] = []
  vi.mocked(exchange).mockImplementation(async ({ header }) => {
    names = header.map(({ key }) => key)
    return undefined as never
  })
  await send(
    { method: 'GET', url: 'http://shop.test/a', header: [{ key: 'user-agent', value: ' ' }] },
    undefined,
    { transport: transportFrom({}), maxResponseSize: 10, followRedirects: false, maxRedirects: 0 },
    new AbortController().signal,
  )
  // The blank `user-agent` suppresses the default of that name and is then dropped itself.
  expect(names).toEqual(['Accept', 'Accept-Encoding'])
})
