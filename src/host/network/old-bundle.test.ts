/*
 * Packs a fresh key and certificates into a 3DES-encrypted PKCS#12 bundle, and checks that
 * openOldBundle turns it into a pair that TLS accepts.
 */
import { generateKeyPairSync, X509Certificate } from 'node:crypto'
import { createSecureContext } from 'node:tls'
import forge from 'node-forge'
import { expect, test } from 'vitest'
import { openOldBundle } from './old-bundle'

const { pki, pkcs12, asn1 } = forge

function bundle(passphrase: string, names: string[]): Buffer {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
  const key = pki.privateKeyFromPem(privateKey)
  // One certificate for each name, all with the same public key and signed by the same private
  // key.
  const certificates = names.map((value) => {
    const certificate = pki.createCertificate()
    certificate.publicKey = pki.publicKeyFromPem(publicKey)
    certificate.setSubject([{ name: 'commonName', value }])
    certificate.sign(key, forge.md.sha256.create())
    return certificate
  })
  const packed = pkcs12.toPkcs12Asn1(key, certificates, passphrase, { algorithm: '3des' })
  // forge returns a string with one character for each byte. Latin-1 keeps it so, where UTF-8
  // would turn each byte above 127 into two.
  return Buffer.from(asn1.toDer(packed).getBytes(), 'latin1')
}

test('an old bundle signs in with its key and all of its certificates, and opens to its passphrase alone', () => {
  const pfx = bundle('sesame', ['ann', 'authority'])
  const own = openOldBundle({ pfx, passphrase: 'sesame' })!
  expect(() => createSecureContext(own)).not.toThrow()
  // X509Certificate reads the first PEM block, so this also checks the order.
  expect(new X509Certificate(own.cert).subject).toBe('CN=ann')
  expect(own.cert.toString().match(/BEGIN CERTIFICATE/g)).toHaveLength(2)
  expect(() => openOldBundle({ pfx, passphrase: 'guess' })).toThrow()
  expect(() => openOldBundle({ pfx })).toThrow()
})
