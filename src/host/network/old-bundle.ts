import forge from 'node-forge'
import type { OwnCertificate } from './certificates'

/** A bundle that is encrypted as twenty years ago, as the pair that is in it. */
export function openOldBundle({ pfx, passphrase }: { pfx: Buffer; passphrase?: string }) {
  const { asn1, pkcs12, pki } = forge
  const bundle = pkcs12.pkcs12FromAsn1(asn1.fromDer(pfx.toString('latin1')), passphrase ?? '')
  const bagsOf = (type: string) => bundle.getBags({ bagType: type })[type] ?? []
  const keys = [pki.oids.pkcs8ShroudedKeyBag!, pki.oids.keyBag!].flatMap(bagsOf)
  const key = keys.find((bag) => bag.key)?.key
  const certificates = bagsOf(pki.oids.certBag!).flatMap(({ cert }) => cert ?? [])
  if (!key || !certificates.length) return undefined
  return {
    key: Buffer.from(pki.privateKeyToPem(key)),
    // The key's own comes first, as the platform wants it.
    cert: Buffer.from(certificates.map((each) => pki.certificateToPem(each)).join('')),
  } satisfies OwnCertificate
}
