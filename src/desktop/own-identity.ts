import { createHash, generateKeyPairSync, sign } from 'node:crypto'

/** What servers of ours show the window's browser, which knows their key from the start. It lives as long as we do. */
export interface OwnIdentity {
  key: string
  cert: string
  /** Of the key, as browsers want it. */
  fingerprint: string
}

export function newIdentity(): OwnIdentity {
  const { publicKey, privateKey } = generateKeyPairSync('ec', {
    namedCurve: 'prime256v1',
    publicKeyEncoding: { type: 'spki', format: 'der' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
  const name = der(0x30, der(0x31, der(0x30, commonName, der(0x0c, Buffer.from('Korrindal')))))
  const validity = der(
    0x30,
    ...['000101000000Z', '491231235959Z'].map((time) => der(0x17, Buffer.from(time))),
  )
  const content = der(0x30, der(0x02, Buffer.of(1)), ecdsaWithSha256, name, validity, name, publicKey)
  const signature = der(0x03, Buffer.of(0), sign('sha256', content, privateKey))
  const certificate = der(0x30, content, ecdsaWithSha256, signature).toString('base64')
  return {
    key: privateKey,
    cert: `-----BEGIN CERTIFICATE-----\n${certificate.replace(/.{64}/g, '$&\n')}\n-----END CERTIFICATE-----\n`,
    fingerprint: createHash('sha256').update(publicKey).digest('base64'),
  }
}

/** A value as certificates are written: what it is, its length, its parts. */
function der(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts)
  const { length } = content
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.of(tag, ...size), content])
}

const commonName = Buffer.from('0603550403', 'hex')
const ecdsaWithSha256 = der(0x30, Buffer.from('06082a8648ce3d040302', 'hex'))
