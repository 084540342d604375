// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { settingsService } from '../../platform/settings/settings-service'
import { useQualityStore } from '../../review/quality-store'
import { callTool, openDocument } from './test/call-tool'

vi.mock('../../base/web-addresses', () => ({
  officialSiteDomain: 'korrindal.example',
  packageRegistryHost: 'packages.example',
  onOfficialSite: () => undefined,
}))

const environments = useVariablesStore
beforeEach(() => {
  openDocument('servers: [{ url: https://shop.example }]')
  const servers = [
    {
      id: 'live',
      name: 'Live',
      url: 'https://live.example',
      chosenFor: { shop: 'https://live.example' },
    },
    { id: 'test', name: 'Test', url: 'https://test.example' },
  ]
  const token = { id: 'a', name: 'token', value: 's3cret', scope: 'environment', enabled: true } as const
  environments.setState({
    servers,
    activeServerId: 'live',
    variables: [
      { ...token, serverId: 'live', secret: true },
      { ...token, id: 'b', enabled: false },
      { ...token, id: 'c' },
    ],
  })
})
const variables = () => environments.getState().variables.map(({ id, value }) => [id, value])

test('the model learns which variables there are, and never what they hold', async () => {
  const { output } = await callTool('env.listVariables', { scope: 'nowhere' })
  expect(output).toMatchObject({ total: 3, truncated: false })
  expect(output.variables[0]).toEqual({
    name: 'token',
    hasValue: true,
    scope: 'environment',
    enabled: true,
    serverId: 'live',
  })
})

test('a variable gets its value where it stands, else it is added', async () => {
  const set = (args: object) => callTool('env.setVariable', { name: 'token', ...args })
  expect(await set({ value: 42 })).toMatchObject({
    asked: 'token = 42 in the environment Live',
    status: 'applied',
  })
  await set({ value: 'new', serverId: 'live' })
  await set({ value: { a: 1 }, scope: 'globals', serverId: 'live' })
  expect(variables()).toEqual([
    ...[
      ['a', 'new'],
      ['b', 's3cret'],
      ['c', 's3cret'],
    ],
    [expect.any(String), '{"a":1}'],
  ])
  expect(environments.getState().variables[0]).toMatchObject({ secret: true })
})

test.each([
  [{ name: '{{token}}' }, 'Variable name cannot contain "{{" or "}}".'],
  [{ name: '1st' }, expect.stringMatching('^Variable name must start')],
  [{ name: 'x'.repeat(129) }, 'Variable name must be at most 128 characters.'],
  [{ name: 'a', serverId: 'gone' }, 'Custom environment "gone" does not exist.'],
  // It stands for a secret, and would take the place of one.
  [{ name: 'a', value: '[redacted]' }, expect.stringContaining('Ask the user to enter it')],
])('%j sets nothing', async (args, error) => {
  const before = variables()
  expect(await callTool('env.setVariable', args)).toMatchObject({ error })
  expect(variables()).toEqual(before)
})

test('environments are listed, added, changed, chosen and deleted', async () => {
  const state = environments.getState
  expect((await callTool('env.listServers')).output).toMatchObject({
    total: 3,
    servers: [{ id: 'live', active: true }, {}, { name: 'Server 1', kind: 'document' }],
  })
  const saved = await callTool('env.upsertServer', { url: ' http://localhost:1/ ' })
  expect(saved).toMatchObject({ status: 'applied' })
  expect(state().activeServerId).toBe(state().servers[2]!.id)

  // Whatever the model calls it, the user reads which one it is.
  const renamed = await callTool('env.upsertServer', { id: 'live', name: 'Test', url: 'https://new.example' })
  expect(renamed).toMatchObject({ asked: 'Update Live → Test (https://new.example)', status: 'applied' })
  // Its user has never sent credentials to that address.
  expect(state().servers[0]).toMatchObject({ chosenFor: { shop: 'https://live.example' } })
  expect(await callTool('env.removeServer', { id: 'test', name: 'Old' })).toMatchObject({
    asked: 'Delete Test and its environment variables',
  })
  expect(state().servers.map(({ id }) => id)).not.toContain('test')

  await callTool('env.selectServer', { id: 'live' })
  expect(state().activeServerId).toBe('live')
  expect(await callTool('env.selectServer', {})).toMatchObject({ status: 'error' })
  expect(await callTool('env.selectServer', { id: ' ' })).toMatchObject({
    asked: 'Switch to a manual base URL',
  })
  expect(state().activeServerId).toBe('')

  const refused = await callTool('env.upsertServer', { url: 'https://ana:pw@shop.example' })
  expect(refused.error).toContain('is not a valid HTTP or HTTPS base URL')
})

test('settings change as the user was told, and none of their secrets comes out', async () => {
  const change = {
    language: 'auto',
    proxyMode: 'custom',
    proxyUrl: 'http://ana:hidden@proxy:8080',
    strictSSL: false,
  }
  expect(await callTool('app.updateSettings', { ...change, proxyPassword: 'hidden' })).toEqual({
    asked:
      'language: system default; TLS verification: disabled; proxy mode: custom; proxy URL: http://proxy:8080; proxy password',
    status: 'applied',
  })
  expect(settingsService.getSettings().proxy).toMatchObject({ url: change.proxyUrl, password: 'hidden' })
  const { output } = await callTool('app.getSettings')
  expect(output).toMatchObject({ requestTimeout: '30000 ms', proxy: { hasPassword: true } })
  expect(JSON.stringify(output)).not.toContain('hidden')
})

test.each([
  [{ strictSSL: 'false' }, 'strictSSL must be a boolean.'],
  [{ requestTimeoutMs: -1 }, 'requestTimeoutMs must be a non-negative integer.'],
  [{ language: 'de' }, expect.stringMatching(/^language must be 'auto'/)],
  [{ removeClientCertificateId: ['a', 1] }, 'removeClientCertificateId must be a string.'],
  [{ addClientCertificate: { host: 'a' } }, expect.stringMatching('^Each client certificate needs a host')],
  [{ proxyUrl: ' ' }, expect.stringMatching('^Provide at least one setting')],
])('the settings %j are refused', async (args, error) => {
  const before = settingsService.getSettings()
  expect(await callTool('app.updateSettings', args)).toMatchObject({ status: 'error', error })
  expect(settingsService.getSettings()).toEqual(before)
})

test('a command runs in the terminal as it was shown', async () => {
  const panel = useBottomPanelStore.getState
  const run = (command?: string) => callTool('terminal.run', { command })
  const typed: string[] = []
  let problem: string | undefined
  const leave = useBottomPanelStore.subscribe(({ pendingCommand, consumeTerminalCommand }) => {
    if (!pendingCommand) return
    typed.push(pendingCommand.text)
    consumeTerminalCommand(pendingCommand.nonce)
    pendingCommand.answer(problem)
  })
  expect(await run('ls')).toMatchObject({ error: 'This action is only available in the desktop app.' })
  vi.stubGlobal('workspaceApi', { locateDocument: async () => ({ success: true, dir: '/my $(apis)' }) })
  expect(await run('  ls  ')).toEqual({ asked: 'ls', status: 'applied' })
  expect([typed, panel().activeTab]).toEqual([['ls'], 'terminal'])
  problem = 'vim is running in it.'
  expect(await run('ls')).toMatchObject({ status: 'error', error: problem })
  problem = undefined
  expect(await run('ls \u202e sr')).toMatchObject({ status: 'error' })
  expect(await run()).toMatchObject({ error: 'A non-empty shell command is required.' })

  const open = () => callTool('terminal.open', { cwd: 'document' })
  expect((await open()).error).toMatch('Save this specification to a file first')
  openDocument('', '/my $(apis)/shop.yaml')
  expect((await open()).output).toMatchObject({ cwd: '/my $(apis)' })
  expect(typed.at(-1)).toBe("cd '/my $(apis)'")
  leave()
  vi.unstubAllGlobals()
})

test('the review of a project starts when the user agrees, and the model reads what it found', async () => {
  const entry = 'src/main.ts'
  expect(await callTool('quality.review', { entry })).toMatchObject({
    error: 'Choose a local project first.',
  })
  const finding = {
    path: entry,
    priority: 'P1',
    line: 1,
    title: '',
    evidence: '',
    recommendation: '',
  } as const
  useQualityStore.setState({
    findings: Array(45).fill(finding),
    changes: [{ path: entry, status: 'added', before: '', after: 'a\nb', hunks: [] }],
  })
  const { output } = await callTool('quality.results')
  expect(output).toMatchObject({ totalFindings: 45, omittedFindings: 15 })
  expect(output.findings).toHaveLength(30)
  expect((await callTool('quality.changes')).output).toMatchObject({
    files: [{ path: entry, status: 'added', beforeLines: 0, afterLines: 2 }],
  })
})

test('links and files open only where nothing can be started', async () => {
  const invoke = vi.fn(async () => ({ success: true }))
  vi.stubGlobal('aiToolApi', { invoke })
  const link = await callTool('app.officialLink', { url: 'https://www.korrindal.example/docs/a' })
  expect(link.cards).toMatchObject([{ type: 'official-link', label: 'Korrindal documentation' }])
  for (const url of [
    'http://korrindal.example',
    'https://me@korrindal.example',
    'https://notkorrindal.example',
  ]) {
    expect((await callTool('app.officialLink', { url })).error).toMatch(/^Only https links/)
  }
  const visit = (url: string) => callTool('shell.openExternal', { url })
  expect((await visit('https://korrindal.example')).error).toMatch(/^Official Korrindal links/)
  expect((await visit('https://evil.example')).error).toMatch(/^Only https links to allowlisted/)
  expect(await visit('https://packages.example/a')).toMatchObject({ status: 'applied' })

  const open = (path?: string) => callTool('shell.openPath', { path })
  expect(await open('/a/run.sh')).toMatchObject({ status: 'error' })
  expect((await open()).error).toBe('No file path was provided and no document is active.')
  expect(await open('/a/API.YAML')).toMatchObject({ status: 'applied' })
  expect(invoke).toHaveBeenCalledTimes(2)
  vi.unstubAllGlobals()
})
