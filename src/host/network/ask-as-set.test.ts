/*
 * Checks that the connection is closed after the answer has been read and not before, whether
 * reading succeeds or throws.
 */
import { expect, test, vi } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { askAsSet } from './ask-as-set'
import { openFetch } from './open-fetch'

vi.mock('./open-fetch', () => ({ openFetch: vi.fn() }))

test('a line stays open while its answer is read, and no longer, however that goes', async () => {
  const close = vi.fn()
  vi.mocked(openFetch).mockResolvedValue({ fetch: async () => new Response('text'), close } as never)
  const ask = askAsSet(hostForTests().folder)
  const read = async (response: Response) => {
    const text = await response.text()
    // Counted inside the callback: 0 shows that `close` has not run while the body is being read.
    return [text, close.mock.calls.length]
  }
  expect(await ask('http://a.test', {}, read)).toEqual(['text', 0])
  await expect(ask('http://a.test', {}, (response) => response.json())).rejects.toThrow()
  expect(close).toHaveBeenCalledTimes(2)
})
