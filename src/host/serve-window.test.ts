/*
 * Closes the window through a shell whose `close` never settles, so the question is answered only
 * if the handler does not wait for it.
 */
import { expect, test, vi } from 'vitest'
import { serveWindow } from './serve-window'
import { hostForTests } from './test/host-for-tests'

test('who closes the window is answered while it is still open: its page has to write what is pending', async () => {
  const { host, shell, ask } = hostForTests()
  serveWindow(host)
  shell.close.mockReturnValue(new Promise(() => {}))
  const answered = vi.fn()
  void ask('window:close').then(answered)
  await vi.waitFor(() => expect(shell.close).toHaveBeenCalledOnce())
  // Lets the pending promise callbacks run before the check.
  await new Promise(setImmediate)
  expect(answered).toHaveBeenCalledOnce()
})
