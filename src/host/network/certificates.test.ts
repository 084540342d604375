import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readCertificates } from './certificates'
import { transportFrom } from './transport'

test('a server is shown the certificate that was chosen for it, and no other', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-certificates-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const file = (name: string, text = `${name} PRIVATE KEY`) => {
    writeFileSync(join(folder, name), text)
    return join(folder, name)
  }
  const clientCertificates = [
    { host: '*', certPath: file('any') },
    { host: 'a.example', certPath: file('host'), passphrase: 'open' },
    { host: 'a.example', port: '8443', certPath: file('port', 'no key'), keyPath: file('key') },
    { host: '*', port: '8443', pfxPath: file('bundle'), certPath: '/gone' },
    { host: 'bare.example', certPath: file('bare', 'no key') },
  ]
  const tls = { clientCertificates, caEnabled: true, caCertPath: file('company') }
  const shown = async (url: string, more: object = {}) => {
    const found = await readCertificates(new URL(url), transportFrom({ tls: { ...tls, ...more } } as never))
    const { cert, key, pfx, passphrase } = (found?.own ?? {}) as Record<string, unknown>
    const trusted = found?.trusted && 'trusts'
    return [trusted, cert, key, pfx, passphrase].filter(Boolean).map((part) => String(part).split(' ')[0])
  }
  expect(await shown('https://a.example/')).toEqual(['trusts', 'host', 'host', 'open'])
  expect(await shown('https://a.example:8443/')).toEqual(['trusts', 'no', 'key'])
  expect(await shown('https://b.a.example/')).toEqual(['trusts', 'any', 'any'])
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
    expect(transportFrom({ tls } as never, { requester })).toMatchObject({
      strictSSL: isStrict,
      proxy: { mode: 'off' },
      protocolVersion: 'http1',
    })
  },
)
