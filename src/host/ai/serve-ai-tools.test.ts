import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { serveAiTools } from './serve-ai-tools'

vi.mock('../../base/web-addresses', () => ({
  officialSiteDomain: 'korrindal.example',
  packageRegistryHost: 'packages.example',
}))

test.each([
  ['https://korrindal.example/docs/', true],
  ['https://docs.korrindal.example/', true],
  ['https://packages.example/search', true],
  ['https://cdn.packages.example/', false],
  ['http://korrindal.example/', false],
  ['https://user@korrindal.example/', false],
  ['https://notkorrindal.example/', false],
  ['file:///etc/passwd', false],
  [undefined, false],
])('the browser opens %s: %s', async (url, opens) => {
  const { host, shell, ask } = hostForTests()
  serveAiTools(host, async () => null)
  const { success } = await ask('ai-tool:invoke', { tool: 'shell.openExternal', args: { url } })
  expect([success, shell.openExternal.mock.calls.length]).toEqual([opens, opens ? 1 : 0])
})

test('documents are opened and shown, programs are not started', async () => {
  const { host, shell, folder, ask } = hostForTests()
  let active: string | null = null
  serveAiTools(host, async () => active)
  const invoke = (tool: string, name?: string) =>
    ask('ai-tool:invoke', { tool, args: name ? { path: join(folder, name) } : {} })
  writeFileSync(join(folder, 'api.yaml'), '')
  for (const program of ['run.sh', 'run', 'api.yaml.exe']) writeFileSync(join(folder, program), '')

  const path = join(folder, 'api.yaml')
  expect(await invoke('shell.openPath', 'api.yaml')).toEqual({ success: true, result: { openedPath: path } })
  expect(await invoke('shell.revealFile', 'api.yaml')).toEqual({ success: true, result: { revealed: path } })
  for (const name of ['run.sh', 'run', 'api.yaml.exe', 'gone.yaml'])
    expect(await invoke('shell.openPath', name), name).toMatchObject({ success: false })
  expect(await invoke('shell.run', 'api.yaml')).toMatchObject({ success: false })
  expect(shell.openPath).toHaveBeenCalledTimes(1)

  expect(await invoke('shell.revealFile')).toMatchObject({ success: false })
  active = path
  expect(await invoke('shell.revealFile')).toEqual({ success: true, result: { revealed: path } })
})
