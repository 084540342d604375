// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { openExternal } from './open-external'

test.each([
  ['a browser tab', undefined, true],
  ['a host that opens it', { success: true }, false],
  ['a host that refuses', { success: false, error: 'Not an official site' }, true],
])('%s', async (_, answer, opensTab) => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const invoke = vi.fn(async () => answer)
  // For the browser tab this sets `aiToolApi` to undefined, so the host is not asked and the
  // answer stays undefined, which opens a tab just as a refusal does.
  Object.assign(window, { aiToolApi: answer && { invoke } })

  await openExternal('https://example.com/')

  expect(open.mock.calls).toEqual(opensTab ? [['https://example.com/', '_blank', 'noopener,noreferrer']] : [])
  if (answer) expect(invoke).toHaveBeenCalledWith('shell.openExternal', { url: 'https://example.com/' })
  // Without this the calls of one case would count in the next.
  open.mockRestore()
})
