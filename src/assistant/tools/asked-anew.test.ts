// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import type { JsonObject } from '../../base/record'
import { changeEnvironment, changeVariable } from '../../documents/environment/change-variables'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { settingsService } from '../../platform/settings/settings-service'
import { useQualityStore } from '../../review/quality-store'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { openDocument } from './test/call-tool'
import { assistantToolCatalog } from './tool-catalog'
import { createToolHarness } from './tool-harness'

vi.mock('../../base/web-addresses', () => ({
  officialSiteDomain: 'korrindal.example',
  packageRegistryHost: 'packages.example',
  onOfficialSite: () => undefined,
}))

const tenant = {
  id: 'tenant',
  name: 'tenant',
  value: 'north',
  scope: 'environment' as const,
  enabled: true,
  serverId: 'staging',
}
const environments = {
  servers: [
    { id: 'staging', name: 'Staging', url: 'https://staging.example' },
    { id: 'other', name: 'Other', url: 'https://other.example' },
  ],
  activeServerId: 'staging',
  variables: [{ ...tenant, id: 'all', value: 'any', serverId: undefined }, tenant],
}
const draft = { path: 'a.test.ts', content: 'test()' }
const calls: string[] = []
const world = () => {
  const { servers, activeServerId, variables } = useVariablesStore.getState()
  const { preference } = useThemeStore.getState()
  return structuredClone({
    servers,
    activeServerId,
    variables,
    preference,
    settings: settingsService.getSettings(),
    calls,
  })
}

beforeEach(async () => {
  calls.length = 0
  openDocument('openapi: 3.1.0', '/apis/shop.yaml')
  useVariablesStore.setState(environments)
  useThemeStore.getState().setTheme('light')
  await settingsService.updateSettings({ proxy: { url: 'http://old:1', password: 'old' }, strictSSL: true })
  const invoke = async (tool: string, { path, url }: { path?: string; url?: string }) => {
    calls.push(`${tool} ${path ?? url}`)
    return { success: true }
  }
  vi.stubGlobal('aiToolApi', { invoke })
  vi.stubGlobal('databaseApi', {})
  vi.stubGlobal('workspaceApi', {
    revealDocument: async () => {
      calls.push('reveal')
      return { success: true }
    },
  })
  const act = (name: string) => async () => void calls.push(name)
  const writeTests = async () => {
    calls.push('write')
    useQualityStore.setState({ drafts: [] })
  }
  const snapshot = { root: '/code/shop', files: [], skipped: [] } as never
  useQualityStore.setState({
    snapshot,
    drafts: [draft as never],
    error: '',
    writeTests,
    review: act('review'),
    refresh: act('refresh'),
    propose: act('propose'),
  })
})

const rename = () => changeEnvironment('staging', { name: 'Production EU', url: 'https://eu.example' })
const chooseOther = () => useVariablesStore.getState().setActiveServerId('other')
const otherProject = () =>
  useQualityStore.setState({ snapshot: { root: '/code/bank', files: [], skipped: [] } as never })
const saveElsewhere = () => openDocument('openapi: 3.1.0', '/private/shop.yaml')

/** What is changed by hand while the card waits, and what the card says then. */
const meanwhile: Record<string, [args: JsonObject, change: () => unknown, said: string][]> = {
  'env.removeServer': [
    [{ id: 'staging' }, rename, 'Delete Production EU'],
    [{ id: 'staging' }, () => changeVariable('tenant', { value: 'typed' }), 'Delete Staging'],
  ],
  'env.upsertServer': [
    [{ id: 'staging', url: 'https://new.example' }, rename, 'Update Production EU (https://new.example)'],
  ],
  'env.selectServer': [
    [{ id: 'other' }, () => changeEnvironment('other', { name: 'Live' }), 'Use Live'],
    [{ id: 'other' }, () => useVariablesStore.getState().setActiveServerId(''), 'Use Other'],
  ],
  'env.setVariable': [
    [
      { name: 'tenant', value: 'south' },
      () => changeVariable('tenant', { value: 'typed' }),
      'tenant = south in the environment Staging',
    ],
    [{ name: 'tenant', value: 'south' }, chooseOther, 'tenant = south in environment scope'],
    [{ name: 'tenant', value: 'south' }, rename, 'tenant = south in the environment Production EU'],
  ],
  'app.updateSettings': [
    [
      { proxyUrl: 'http://new:1' },
      () => settingsService.updateSettings({ proxy: { url: 'http://typed:1' } }),
      'proxy URL: http://new:1',
    ],
    [
      { proxyPassword: 'new' },
      () => settingsService.updateSettings({ proxy: { password: 'typed' } }),
      'proxy password',
    ],
  ],
  'quality.review': [[{}, otherProject, '/code/bank']],
  'quality.refresh': [[{}, otherProject, '/code/bank']],
  'quality.propose_tests': [[{}, otherProject, '/code/bank']],
  'quality.create_tests': [
    [{}, otherProject, '/code/bank'],
    [{}, () => useQualityStore.setState({ drafts: [{ ...draft, content: 'other()' } as never] }), 'other()'],
  ],
  'shell.revealFile': [[{}, saveElsewhere, '/private/shop.yaml']],
  'shell.openPath': [[{}, saveElsewhere, '/private/shop.yaml']],
}

/** Their cards say all of it: nothing that is changed by hand makes it something else. */
const complete = [
  ...['theme.set', 'terminal.run', 'shell.openExternal'],
  ...['quality.choose_project', 'database.prefillConnection'],
]

test('every tool that changes something is looked at here', () => {
  const changing = assistantToolCatalog.filter(({ risk }) => risk !== 'read').map(({ id }) => id)
  expect([...Object.keys(meanwhile), ...complete].sort()).toEqual(changing.sort())
})

async function ask(tool: string, args: JsonObject) {
  const harness = createToolHarness('shop')
  expect(await harness.execute({ tool, args })).toMatchObject({ ok: true })
  const [card] = harness.takeCards()
  if (card?.type !== 'tool-confirm') throw new Error('There is no card.')
  return { card, harness, approve: () => harness.resolveConfirmation(card.confirmId, true) }
}

test.each(
  Object.entries(meanwhile).flatMap(([tool, cases]) =>
    cases.map(([args, change, said], index) => ({ tool, index, args, change, said })),
  ),
)('$tool asks anew when what it is about was changed ($index)', async ({ tool, args, change, said }) => {
  const { card, approve, harness } = await ask(tool, args)
  await change()
  const before = world()
  const outcome = await approve()
  expect(outcome).toMatchObject({ status: 'changed', question: { detail: expect.stringContaining(said) } })
  expect(world()).toEqual(before)

  expect(await approve()).toMatchObject({ status: 'applied' })
  expect(world()).not.toEqual(before)
  if (!harness.canTakeBack(card.confirmId)) return expect(tool).toMatch(/^(?:quality|shell)\./)
  await harness.takeBack(card.confirmId)
  expect(world()).toEqual(before)
})

test('a card shows what it takes away, but no secret, and what was changed since stays', async () => {
  const { card, approve, harness } = await ask('env.setVariable', { name: 'tenant', value: 'south' })
  expect(card).toMatchObject({ before: 'north' })
  await approve()
  changeVariable('tenant', { value: 'typed' })
  await expect(harness.takeBack(card.confirmId)).rejects.toThrow('changed since')
  expect(useVariablesStore.getState().variables[1]).toMatchObject({ value: 'typed' })

  const proxy = await ask('app.updateSettings', { proxyUrl: 'http://new:1' })
  await proxy.approve()
  await settingsService.updateSettings({ proxy: { url: 'http://typed:1' } })
  await expect(proxy.harness.takeBack(proxy.card.confirmId)).rejects.toThrow('changed since')
  expect(settingsService.getSettings().proxy.url).toBe('http://typed:1')

  changeVariable('tenant', { secret: true })
  const secret = await ask('env.setVariable', { name: 'tenant', value: 'south' })
  expect(secret.card).toMatchObject({ before: '••••••' })
  const gone = await ask('env.removeServer', { id: 'staging' })
  expect(gone.card).toMatchObject({ before: 'https://staging.example, tenant' })
})

test('a certificate is for the server that the card names', async () => {
  const { card, approve } = await ask('app.updateSettings', {
    addClientCertificate: { host: 'https://API.example:8443/', certPath: '/a.pem', keyPath: '/a.key' },
  })
  expect(card).toMatchObject({ detail: 'client certificate for api.example:8443 (/a.pem, /a.key)' })
  await approve()
  expect(settingsService.getSettings().tls.clientCertificates).toMatchObject([
    { host: 'api.example', port: '8443' },
  ])
})
