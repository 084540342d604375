import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { serveSettings } from './serve-settings'

const config = {
  language: 'de-DE',
  proxy: { mode: 'custom', url: 'http://proxy:8080', password: 'proxy secret' },
  tls: {
    clientCertificates: [
      { host: 'a.example', passphrase: 'key secret' },
      { host: 'b.example', passphrase: '' },
    ],
  },
}

function settingsHost(folder?: string) {
  const tools = hostForTests(folder)
  serveSettings(tools.host)
  return tools
}

test('settings come back whole after a restart, and their secrets are not on the disk', async () => {
  const { ask, folder } = settingsHost()
  expect(await ask('app-settings:read')).toEqual({ success: true, config: null })
  expect(await ask('app-settings:write', { config })).toEqual({ success: true })

  const onDisk = readFileSync(join(folder, 'settings.json'), 'utf8')
  expect(onDisk).toContain('http://proxy:8080')
  expect(onDisk).not.toContain('secret')
  expect(await settingsHost(folder).ask('app-settings:read')).toEqual({ success: true, config })
})

test('a user and a password in the address of the proxy are no less secret', async () => {
  const { ask, folder, host } = settingsHost()
  for (const [url, password] of [
    ['http://user:secret@proxy:8080', 'secret'],
    ['user:secret%40home@proxy:8080', 'secret@home'],
  ]) {
    const inAddress = { proxy: { mode: 'custom', url } }
    await ask('app-settings:write', { config: inAddress })
    expect(readFileSync(join(folder, 'settings.json'), 'utf8')).not.toMatch(/secret|user/)
    expect(await ask('app-settings:read')).toEqual({ success: true, config: inAddress })
    expect(await host.secrets(), 'what no text may hold').toEqual([password])
  }
  await ask('app-settings:write', { config })
  expect(await host.secrets()).toEqual(['proxy secret', 'key secret'])
})

test('a damaged record is set aside and kept', async () => {
  const { ask, folder } = settingsHost()
  writeFileSync(join(folder, 'settings.json'), '{"proxy": {"mo')
  expect(await ask('app-settings:read')).toEqual({ success: true, config: null })
  const aside = readdirSync(folder).find((name) => name.startsWith('settings.json.damaged-'))
  expect(readFileSync(join(folder, aside!), 'utf8')).toBe('{"proxy": {"mo')
})

test('a record whose key can not be had now is a failure, not an empty record', async () => {
  const first = settingsHost()
  await first.ask('app-settings:write', { config })
  const stored = readFileSync(join(first.folder, 'settings.json'), 'utf8')
  const { ask, folder } = settingsHost()
  writeFileSync(join(folder, 'settings.json'), stored)
  writeFileSync(join(folder, 'key.json'), 'not a key')
  expect(await ask('app-settings:read')).toMatchObject({ success: false })
  expect(await ask('app-settings:write', { config: {} })).toMatchObject({ success: false })
  expect(readFileSync(join(folder, 'settings.json'), 'utf8')).toBe(stored)

  writeFileSync(join(folder, 'settings.json'), '{"language":"de-DE"}')
  const open = { success: true, config: { language: 'de-DE' } }
  expect(await ask('app-settings:read'), 'nothing in it needs the key').toEqual(open)
})

test('a password sealed with a lost key costs only that password', async () => {
  const { ask, folder } = settingsHost()
  await ask('app-settings:write', { config })
  const other = settingsHost()
  writeFileSync(join(other.folder, 'settings.json'), readFileSync(join(folder, 'settings.json')))
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(await other.ask('app-settings:read')).toMatchObject({
    config: { language: 'de-DE', proxy: { url: 'http://proxy:8080', password: '' } },
  })
  warn.mockRestore()
})
