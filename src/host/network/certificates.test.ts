/*
 * Checks which client certificate is read for a URL, how settings and a request's own options
 * combine, and that secure contexts are kept apart by certificate. The first test writes small
 * text files instead of real certificates, since readCertificates only reads them and looks for a
 * key marker. The last one needs a real pair, because contexts are built from it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { selfSigned } from '../../../e2e/servers/identity'
import { readCertificates } from './certificates'
import { secureOptions, serverName } from './secure-options'
import { transportFrom } from './transport'

test('a server is shown the certificate that was chosen for it, and no other', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-certificates-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  // The default text contains the marker that readCertificates looks for when the certificate file
  // must also hold the key. Its first word tells which file was read.
  const file = (name: string, text = `${name} PRIVATE KEY`) => {
    writeFileSync(join(folder, name), text)
    return join(folder, name)
  }
  // The wildcard comes first on purpose: taking the first match would give the wrong entry. By
  // weight, "*" counts 0, "*" with a port 1, a named host 2, and a named host with a port 3.
  const clientCertificates = [
    { host: '*', certPath: file('any') },
    { host: 'a.example', certPath: file('host'), passphrase: 'open' },
    { host: 'a.example', port: '8443', certPath: file('port', 'no key'), keyPath: file('key') },
    { host: '*', port: '8443', pfxPath: file('bundle'), certPath: '/gone' },
    { host: 'bare.example', certPath: file('bare', 'no key') },
    { host: 'usual.example', port: '443', certPath: file('usual') },
  ]
  const tls = { clientCertificates, caEnabled: true, caCertPath: file('company') }
  const shown = async (url: string, more: object = {}) => {
    const found = await readCertificates(new URL(url), transportFrom({ tls: { ...tls, ...more } } as never))
    const { cert, key, pfx, passphrase } = (found?.own ?? {}) as Record<string, unknown>
    const trusted = found?.trusted && 'trusts'
    // Absent parts drop out and the first word remains, so "host PRIVATE KEY" is seen as "host".
    return [trusted, cert, key, pfx, passphrase].filter(Boolean).map((part) => String(part).split(' ')[0])
  }
  expect(await shown('https://a.example/')).toEqual(['trusts', 'host', 'host', 'open'])
  // Four entries fit this address, and the one with both host and port wins. "no" is the start of
  // "no key", accepted here because the key has a file of its own.
  expect(await shown('https://a.example:8443/')).toEqual(['trusts', 'no', 'key'])
  expect(await shown('https://usual.example/'), 'the port that nobody writes').toEqual([
    ...['trusts', 'usual', 'usual'],
  ])
  // Host names are compared whole, so an entry for a.example does not cover its subdomain and the
  // wildcard applies.
  expect(await shown('https://b.a.example/')).toEqual(['trusts', 'any', 'any'])
  // The bundle is returned before `certPath` is looked at, so the missing "/gone" does no harm.
  expect(await shown('https://b.example:8443/')).toEqual(['trusts', 'bundle'])
  expect(await shown('https://b.example:8443/', { caEnabled: false })).toEqual(['bundle'])
  expect(await shown('http://a.example/'), 'an open line').toEqual([])
  await expect(shown('https://bare.example/')).rejects.toThrow('has no key')
})

test.each([
  [true, {}, {}],
  [false, { strictSSL: false }, {}],
  [true, { strictSSL: false }, { strictSSL: true }],
  [false, { strictSSL: true }, { strictSSL: false }],
])(
  'a certificate is checked: %s, with the settings %j and the request’s own %j',
  (isStrict, tls, requester) => {
    // What the request says wins over the settings, and with neither the check is on.
    expect(transportFrom({ tls } as never, { requester })).toMatchObject({
      strictSSL: isStrict,
      proxy: { mode: 'off' },
      protocolVersion: 'http1',
    })
  },
)

test('a server that is called by its number has no name to be checked', () => {
  const names = ['https://127.0.0.1', 'https://[::1]:8443', 'https://a.example:1'].map((url) => new URL(url))
  expect(names.map(serverName)).toEqual(['', '', 'a.example'])
})

test('a line that is kept for one certificate is not used for another', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-certificates-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const [certPath, keyPath] = [selfSigned.certificate, selfSigned.key]
  const both = join(folder, 'both.pem')
  writeFileSync(both, readFileSync(certPath, 'utf8') + readFileSync(keyPath, 'utf8'))
  const clientCertificates = [
    { host: 'a.example', certPath, keyPath },
    { host: 'b.example', certPath: both },
  ]
  const transport = transportFrom({ tls: { clientCertificates } } as never)
  const contextFor = async (host: string) =>
    (await secureOptions(new URL(`https://${host}`), transport)).secureContext
  const [a, again, b, none] = await Promise.all(
    ['a', 'a', 'b', 'c'].map((name) => contextFor(`${name}.example`)),
  )
  // Sets compare by identity: the three hosts must give three different values.
  expect(new Set([await contextFor('a.example'), b, none]).size).toBe(3)
  // Two calls at once may each build a context, so either of them is accepted as the one that was
  // kept.
  expect([a, again]).toContain(await contextFor('a.example'))
})
