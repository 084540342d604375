import { expect, test } from 'vitest'
import { serveWindow } from './serve-window'
import { hostForTests } from './test/host-for-tests'

test('who closes the window is answered while it is still open: its page has to write what is pending', async () => {
  const { host, shell, ask } = hostForTests()
  serveWindow(host)
  shell.close.mockReturnValue(new Promise(() => {}))
  await ask('window:close')
  expect(shell.close).toHaveBeenCalledOnce()
})
