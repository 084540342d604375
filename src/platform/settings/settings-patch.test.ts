import { expect, test } from 'vitest'
import { normalizeSettings } from './app-settings'
import { applySettingsPatch, toPublicSettings } from './settings-patch'

const certificate = { id: 'a', host: 'a.example', certPath: '/a.crt', keyPath: '/a.key', passphrase: 'old' }
const settings = normalizeSettings({
  proxy: { mode: 'custom', url: 'http://ana:hidden@proxy:8080', password: 'hidden' },
  tls: { clientCertificates: [certificate, { id: 'b', host: 'b.example', pfxPath: '/b.p12' }] },
})
const hosts = (patch: object) =>
  applySettingsPatch(settings, { tls: patch }).tls.clientCertificates.map(({ host }) => host)

test('a patch changes what it names', () => {
  expect(applySettingsPatch(settings, {})).toEqual(settings)
  expect(
    applySettingsPatch(settings, {
      requestTimeoutMs: ' 1e7 ',
      maxRedirects: null,
      proxy: { mode: 'off' },
      usageStatistics: false,
    }),
  ).toEqual({
    ...settings,
    requestTimeoutMs: 600_000,
    maxRedirects: 0,
    proxy: { ...settings.proxy, mode: 'off' },
  })
})

test.each([
  [null, 'Settings patch must be an object.'],
  [{ language: 'de' }, 'language must be "" (follow system) or a supported language code.'],
  [{ requestTimeoutMs: 'soon' }, 'requestTimeoutMs must be a non-negative integer.'],
  [{ maxRedirects: -1 }, 'maxRedirects must be a non-negative integer.'],
  [{ strictSSL: 'no' }, 'strictSSL must be a boolean.'],
  [{ protocolVersion: 'http3' }, 'protocolVersion must be one of "http1", "http2", "auto".'],
  [{ proxy: { mode: 'pac' } }, 'proxy.mode must be one of "off", "system", "custom".'],
  [{ proxy: { url: 1, bypass: 2 } }, 'proxy.url must be a string.'],
  [{ proxy: null }, 'proxy must be an object.'],
  [{ tls: { removeClientCertificateIds: 'a' } }, 'tls.removeClientCertificateIds must be an array.'],
  [{ tls: { addClientCertificates: {} } }, 'tls.addClientCertificates must be an array.'],
  [
    { tls: { addClientCertificates: [{ certPath: '/x.crt' }] } },
    'Each client certificate needs a host and either certPath+keyPath or pfxPath.',
  ],
  [{ tls: { clientCertificates: 'none' } }, 'tls.clientCertificates must be an array.'],
])('%j is refused', (patch, message) => {
  expect(() => applySettingsPatch(settings, patch)).toThrow(new Error(message))
})

test('certificates are removed, then added; a whole list wins over both', () => {
  const added = { host: 'c.example', certPath: '/c.crt' }
  expect(hosts({ removeClientCertificateIds: ['a'], addClientCertificates: [added] })).toEqual([
    'b.example',
    'c.example',
  ])
  expect(hosts({ clearClientCertificates: true, addClientCertificates: [added] })).toEqual(['c.example'])
  expect(hosts({ addClientCertificates: [added], clientCertificates: [] })).toEqual([])
})

test('an edited certificate keeps its passphrase', () => {
  const edited = { id: 'a', host: 'new.example', pfxPath: '/new.p12' }
  const patched = applySettingsPatch(settings, { tls: { addClientCertificates: [edited] } })
  expect(patched.tls.clientCertificates[0]).toEqual({
    id: 'a',
    host: 'new.example',
    port: '',
    certPath: '',
    keyPath: '',
    pfxPath: '/new.p12',
    passphrase: 'old',
  })
})

test('the public settings tell that there are secrets, not which', () => {
  const open = toPublicSettings(settings)
  expect(open.proxy).toEqual({
    mode: 'custom',
    url: 'http://proxy:8080',
    username: '',
    bypass: '',
    hasPassword: true,
  })
  expect(open.tls.clientCertificates.map(({ hasPassphrase }) => hasPassphrase)).toEqual([true, false])
  expect(JSON.stringify(open)).not.toMatch(/hidden|old|passphrase"/)
  for (const start of ['', ' http://', 'socks5://']) {
    const proxy = { ...settings.proxy, url: `${start}ana:hidden@proxy:8080` }
    expect(toPublicSettings({ ...settings, proxy }).proxy.url).toBe(`${start}proxy:8080`)
  }
})
