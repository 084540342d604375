import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { chooseProxy, credentialsOf, proxyAuthorization } from './choose-proxy'
import {
  proxyOfEnvironment,
  readGnomeProxy,
  readMacProxy,
  readWindowsProxy,
  systemProxy,
} from './system-proxy'
import { transportFrom } from './transport'
import { withUnusedProxy } from './unused-proxy'

test.each([
  [
    'the environment',
    proxyOfEnvironment({ https_proxy: 'http://a:1', HTTP_PROXY: 'http://b:2', NO_PROXY: 'c, .d,127.0.0.1' }),
    { http: 'http://b:2', https: 'http://a:1', bypass: ['c', '.c', 'd', '.d', '127.0.0.1'] },
  ],
  [
    'one for everything',
    proxyOfEnvironment({ ALL_PROXY: 'http://a:1' }),
    { http: 'http://a:1', https: 'http://a:1', bypass: [''] },
  ],
  ['an environment without one', proxyOfEnvironment({ NO_PROXY: 'c' }), undefined],
  [
    'macOS',
    readMacProxy(`<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  HTTPEnable : 0
  HTTPSEnable : 1
  HTTPSPort : 8080
  HTTPSProxy : proxy.example
}`),
    { http: undefined, https: 'http://proxy.example:8080', bypass: ['*.local', '169.254/16'] },
  ],
  [
    'macOS with a script, and a proxy of the other kind that is switched off',
    readMacProxy(
      ' SOCKSEnable : 1\n SOCKSProxy : s\n SOCKSPort : 1080\n HTTPEnable : 0\n HTTPProxy : old\n ProxyAutoConfigEnable : 1\n ProxyAutoConfigURLString : http://a/p.pac',
    ),
    { http: 'socks5://s:1080', https: 'socks5://s:1080', script: 'http://a/p.pac', bypass: [] },
  ],
  [
    'Windows with a proxy that is switched off',
    readWindowsProxy('    ProxyEnable    REG_DWORD    0x0\n    ProxyServer    REG_SZ    a:80\n'),
    { bypass: [] },
  ],
  [
    'Windows with one for all',
    readWindowsProxy('    ProxyEnable    REG_DWORD    0x1\n    ProxyServer    REG_SZ    a:80\n'),
    { http: 'http://a:80', https: 'http://a:80', bypass: [''] },
  ],
  [
    'Windows',
    readWindowsProxy(`
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    http=a:80;https=b:443
    ProxyOverride    REG_SZ    *.corp;<local>
`),
    { http: 'http://a:80', https: 'http://b:443', bypass: ['*.corp', '<local>'] },
  ],
  [
    'Windows that follows a script',
    readWindowsProxy(
      '    AutoConfigURL    REG_SZ    http://proxy.corp/a.pac\n    ProxyEnable    REG_DWORD    0x0\n',
    ),
    { script: 'http://proxy.corp/a.pac', bypass: [] },
  ],
  ['GNOME that uses none', readGnomeProxy("org.gnome.system.proxy mode 'none'"), { bypass: [] }],
  [
    'GNOME that follows a script',
    readGnomeProxy(
      "org.gnome.system.proxy mode 'auto'\norg.gnome.system.proxy autoconfig-url 'http://a/p.pac'",
    ),
    { script: 'http://a/p.pac', bypass: [] },
  ],
  [
    'GNOME',
    readGnomeProxy(`org.gnome.system.proxy ignore-hosts ['localhost', '127.0.0.0/8']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host 'a'
org.gnome.system.proxy.http port 3128
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0`),
    { http: 'http://a:3128', https: 'http://a:3128', bypass: ['localhost', '127.0.0.0/8'] },
  ],
])('the proxy of %s', (_, found, proxy) => expect(found).toEqual(proxy))

test.each([
  ['a.example', 'http://a.example/', true],
  ['.example', 'http://a.example/', true],
  ['*.example', 'http://example/', false],
  ['.example', 'http://a.example.test/', false],
  ['a.example:81', 'http://a.example/', false],
  ['a.example:443', 'https://a.example/', true],
  ['127.0.0.0/8, ::1', 'http://127.0.0.1:3000/', true],
  ['169.254/16', 'http://169.255.0.1/', false],
  ['::1', 'http://[::1]:80/', true],
  ['[::1]', 'http://[::1]:80/', true],
  ['10.*', 'http://10.1.2.3/', true],
  ['192.168.*', 'http://192.168.0.7/', true],
  ['shop', 'http://shop.example/', false],
  ['<local>', 'http://intranet/', true],
])('the entry %j lets %s skip the proxy: %s', async (bypass, url, isDirect) => {
  const proxy = await chooseProxy(new URL(url), { mode: 'custom', url: 'http://proxy:1', bypass })
  expect(proxy === undefined).toBe(isDirect)
})

test('a proxy is asked as its user, and only one that can be used; no complaint tells the password', async () => {
  const server = new URL('https://a.example/')
  const custom = (url: string) => ({ mode: 'custom' as const, url, username: 'me@corp', password: 'a:b%' })
  const proxy = (await chooseProxy(server, custom('proxy.corp:3128')))!
  expect([proxy.origin, credentialsOf(proxy)]).toEqual(['http://proxy.corp:3128', 'me@corp:a:b%'])
  expect(proxyAuthorization(proxy)).toBe(`Basic ${btoa('me@corp:a:b%')}`)
  expect(credentialsOf(new URL('http://me:100%@proxy/')), 'typed as it is').toBe('me:100%')
  expect(proxyAuthorization(new URL('http://proxy/'))).toBe(undefined)
  const secret = 's3cret'
  for (const url of [`ftp://me:${secret}@proxy`, `http://me:${secret}@pro xy`]) {
    const complaint = await chooseProxy(server, custom(url)).catch(String)
    expect(complaint).toMatch(/pro ?xy/)
    expect(complaint).not.toContain(secret)
  }
  expect(await chooseProxy(server, { ...custom('http://proxy'), mode: 'off' })).toBe(undefined)
})

test('who finds no host hears of a proxy that is named and not used', async () => {
  vi.stubEnv('HTTPS_PROXY', 'http://user:secret@proxy.example:3128')
  vi.stubEnv('NO_PROXY', 'inside.example')
  onTestFinished(() => void vi.unstubAllEnvs())
  const direct = transportFrom({})
  const said = 'getaddrinfo ENOTFOUND api.example'
  expect(await withUnusedProxy(said, 'https://api.example/', direct)).toBe(
    `${said}. The environment names the proxy proxy.example:3128, which the settings do not use.`,
  )
  expect(await withUnusedProxy(said, 'https://inside.example/', direct)).toBe(said)
  expect(await withUnusedProxy('socket hang up', 'https://api.example/', direct)).toBe('socket hang up')
  expect(
    await withUnusedProxy(said, 'https://api.example/', transportFrom({ proxy: { mode: 'system' } })),
  ).toBe(said)
})

test.runIf(process.platform === 'linux')('a change of the system’s proxy counts a moment later', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-proxy-'))
  const settle = (host: string) => {
    const lines = ["proxy mode 'manual'", `proxy.http host '${host}'`, 'proxy.http port 8080']
    const said = lines.map((line) => `echo "org.gnome.system.${line}"`).join('\n')
    writeFileSync(join(folder, 'gsettings'), `#!/bin/sh\n${said}\n`, { mode: 0o755 })
  }
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'])
    for (const each of [name, name.toLowerCase()]) vi.stubEnv(each, '')
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  const clock = vi.spyOn(performance, 'now')
  onTestFinished(() => {
    vi.unstubAllEnvs()
    clock.mockRestore()
  })
  clock.mockReturnValue(1e9)
  settle('office')
  expect((await systemProxy()).http).toBe('http://office:8080')
  settle('home')
  clock.mockReturnValue(1e9 + 5000)
  expect((await systemProxy()).http).toBe('http://home:8080')
})
