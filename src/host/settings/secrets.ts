import { isRecord, type JsonObject, textOf } from '../../base/record'
import { passwordInProxy } from '../../request/model/proxy-address'
import type { Vault } from '../vault'

type Sealed = { sealed: string }
const isSealed = (value: unknown): value is Sealed => isRecord(value) && typeof value.sealed === 'string'

/** Where the settings record holds what nobody may read on the disk. */
function secretPlaces({ proxy, tls }: JsonObject): [holder: JsonObject, field: string][] {
  const certificates = isRecord(tls) && Array.isArray(tls.clientCertificates) ? tls.clientCertificates : []
  const places: [unknown, string][] = [
    [proxy, 'password'],
    [proxy, 'url'],
    ...certificates.map((entry) => [entry, 'passphrase'] as [unknown, string]),
  ]
  return places.filter((place): place is [JsonObject, string] => isRecord(place[0]))
}

export function sealSecrets(settings: JsonObject, vault: Vault): JsonObject {
  const copy = structuredClone(settings)
  for (const [holder, field] of secretPlaces(copy)) {
    const secret = holder[field]
    if (typeof secret !== 'string' || !secret) continue
    // An address is one for what stands before its "@".
    if (field !== 'url' || secret.includes('@'))
      holder[field] = { sealed: vault.seal(secret) } satisfies Sealed
  }
  return copy
}

/** Of an address only the password. */
export const secretsOfSettings = (settings: JsonObject): string[] =>
  secretPlaces(settings).map(([holder, field]) => {
    const text = textOf(holder[field])
    return field === 'url' ? passwordInProxy(text) : text
  })

export const holdsSealed = (stored: JsonObject): boolean =>
  secretPlaces(stored).some(([holder, field]) => isSealed(holder[field]))

export function unsealSecrets(stored: JsonObject, vault: Vault): JsonObject {
  const copy = structuredClone(stored)
  for (const [holder, field] of secretPlaces(copy)) {
    const secret = holder[field]
    if (isSealed(secret)) holder[field] = unseal(secret.sealed, vault)
  }
  return copy
}

/** A secret sealed with a key that is gone is lost; the other settings are not. */
function unseal(sealed: string, vault: Vault): string {
  try {
    return vault.unseal(sealed)
  } catch {
    console.warn('[settings] A stored password can no longer be read and has to be entered again.')
    return ''
  }
}
