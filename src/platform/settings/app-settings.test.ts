import { expect, test } from 'vitest'
import { defaultSettings, normalizeSettings } from './app-settings'

test('a complete record comes out of anything', () => {
  expect(JSON.stringify(defaultSettings)).toBe(
    '{"usageStatistics":true,"language":"","requestTimeoutMs":30000,"strictSSL":true,"followRedirects":true,' +
      '"maxRedirects":10,"protocolVersion":"http1","disableCookies":false,' +
      '"proxy":{"mode":"off","url":"","username":"","password":"","bypass":""},' +
      '"tls":{"caEnabled":false,"caCertPath":"","clientCertificates":[]},"shortcuts":{}}',
  )
  for (const value of [null, undefined, 7, 'text', []])
    expect(normalizeSettings(value)).toEqual(defaultSettings)
})

test.each([
  ['requestTimeoutMs', 1234.9, 1234],
  ['requestTimeoutMs', 700_000, 600_000],
  ['requestTimeoutMs', -5, 30_000],
  ['requestTimeoutMs', '5000', 30_000],
  ['requestTimeoutMs', 0, 0],
  ['maxRedirects', 250, 100],
  ['language', 'pt', ''],
  ['language', 'pt-BR', 'pt-BR'],
  ['usageStatistics', 'true', false],
  ['usageStatistics', null, false],
  ['strictSSL', 0, true],
  ['disableCookies', 1, false],
  ['protocolVersion', 'http3', 'http1'],
])('%s %j becomes %j', (field, stored, value) => {
  expect(normalizeSettings({ [field]: stored })).toEqual({ ...defaultSettings, [field]: value })
})

test('an unknown proxy mode switches the proxy off and keeps its address', () => {
  expect(normalizeSettings({ proxy: { mode: 'pac', url: ' http://proxy:8080' } }).proxy).toEqual({
    ...defaultSettings.proxy,
    url: ' http://proxy:8080',
  })
})

test('certificates that can be used are kept, with their host in lower case', () => {
  const clientCertificates = [
    { id: 'a', host: ' API.Example.com ', port: ' 8443 ', certPath: '/cert.pem' },
    { id: 'b', host: 'key-alone.example.com', keyPath: '/key.pem' },
    { id: 'c', certPath: '/no-host.pem' },
    null,
    { host: '*', port: 443, pfxPath: '/bundle.p12', passphrase: 'secret' },
  ]
  const kept = normalizeSettings({ tls: { clientCertificates } }).tls.clientCertificates
  expect(kept).toEqual([
    {
      id: 'a',
      host: 'api.example.com',
      port: '8443',
      certPath: '/cert.pem',
      keyPath: '',
      pfxPath: '',
      passphrase: '',
    },
    {
      id: expect.stringMatching(/./),
      host: '*',
      port: '',
      certPath: '',
      keyPath: '',
      pfxPath: '/bundle.p12',
      passphrase: 'secret',
    },
  ])
  const again = normalizeSettings({ tls: { clientCertificates: kept } })
  expect(again.tls.clientCertificates).toEqual(kept)
})

test('the one certificate of an old record moves into the list, unless there is a list', () => {
  const old = { clientCertPath: '/cert.pem', clientKeyPath: '/key.pem', clientPassphrase: 'secret' }
  expect(normalizeSettings({ tls: old }).tls.clientCertificates).toMatchObject([
    { host: '*', port: '', certPath: '/cert.pem', keyPath: '/key.pem', passphrase: 'secret' },
  ])
  expect(normalizeSettings({ tls: { ...old, clientCertificates: [] } }).tls.clientCertificates).toEqual([])
})

test('shortcuts keep what can be pressed', () => {
  const shortcuts = {
    'file.save': ' Mod + Shift + F ',
    'tab.close': '',
    'tab.next': 'mod+=',
    'tab.prev': 'ctrl+a',
    'file.open': 'mod+',
    'request.send': 7,
    'no.such.action': 'mod+k',
  }
  expect(normalizeSettings({ shortcuts }).shortcuts).toEqual({ 'file.save': 'mod+shift+f', 'tab.close': '' })
})
