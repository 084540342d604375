/*
 * Checks that listTools aborts the signal it gave to connectMcp, both after an answer and after a
 * failure. The connection is mocked, so no process starts.
 */
import { expect, test, vi } from 'vitest'
import { connectMcp } from '../sessions/mcp/connect-mcp'
import { listTools } from './check-server'

vi.mock('../sessions/mcp/connect-mcp', () => ({ connectMcp: vi.fn() }))

test('a server that was started for a look at its tools ends after it, also when it has none to tell', async () => {
  // The first look gets a tool, and each later one fails.
  const listed = vi
    .fn()
    .mockResolvedValueOnce({ tools: [{ name: 'a' }] })
    .mockRejectedValue(new Error('None.'))
  vi.mocked(connectMcp).mockResolvedValue({ listTools: listed } as never)
  const look = () => listTools({ command: 'node', args: [] } as never, '/')
  expect(await look()).toEqual([{ name: 'a' }])
  await expect(look()).rejects.toThrow('None.')
  expect(vi.mocked(connectMcp).mock.calls.map(([, ended]) => ended.aborted)).toEqual([true, true])
})
