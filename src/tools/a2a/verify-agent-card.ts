/*
 * Verifies the signatures of an Agent Card against a JWK Set given as text. The key set is checked
 * as a whole first, then the signed text is rebuilt from the card, and the signature entries are
 * tried in order until one matches. Bad input throws at once, whereas an entry that fails only
 * hands over to the next.
 */
import type { JWK } from 'jose'
import { isRecord, type JsonObject } from '../../base/record'
import { AgentCardFieldTable } from './agent-card-fields'
import { canonicalizeA2ACard } from './server/canonicalize.mjs'

const algorithms = ['ES256', 'ES384', 'ES512', 'RS256', 'PS256', 'EdDSA']
/**
 * The JWK members that hold private or symmetric key material. Their mere presence refuses a key,
 * whatever their value.
 */
const secretMembers = ['d', 'p', 'q', 'dp', 'dq', 'qi', 'oth', 'k']

type TrustedKey = JWK & { kid: string }

/**
 * Checks a card against keys that the user trusts, never against what the card itself names.
 *
 * @param trustedKeys a JWK Set as text
 */
export async function verifyAgentCardSignature(
  card: JsonObject,
  trustedKeys: string,
): Promise<{ kid: string; algorithm: string; canonical: string }> {
  const { signatures } = card
  if (!Array.isArray(signatures) || signatures.length === 0) throw new Error('Agent Card is unsigned.')
  if (signatures.length > 16) throw new Error('Too many Agent Card signatures.')
  const keys = readTrustedKeys(trustedKeys)
  const canonical = canonicalizeA2ACard(card, AgentCardFieldTable)
  const jose = await import('jose')
  const payload = jose.base64url.encode(canonical)

  for (const entry of signatures as unknown[]) {
    if (!isRecord(entry)) continue
    const { protected: head, signature } = entry
    if (typeof head !== 'string' || typeof signature !== 'string') continue
    try {
      const { alg, kid, b64 } = jose.decodeProtectedHeader({ protected: head })
      const jwk = keys.find((key) => key.kid === kid)
      // `b64: false` would mean a payload signed without base64url, but the one built above is
      // encoded.
      if (!jwk || !alg || !algorithms.includes(alg) || b64 === false || !mayVerify(jwk, alg)) continue
      const key = await jose.importJWK(jwk, alg)
      // `payload` comes after the spread, so one that the entry brings along can't replace the
      // text rebuilt from the card.
      await jose.flattenedVerify({ ...entry, protected: head, signature, payload }, key, { algorithms })
      return { kid: jwk.kid, algorithm: alg, canonical }
    } catch {
      // Another signature may be good.
    }
  }
  throw new Error('No signature matches the trusted keys, or the Agent Card has been modified.')
}

/**
 * What a key leaves out doesn't restrict it: without `alg` it fits any listed algorithm, with
 * `alg: 'ES384'` it can't verify an ES256 signature.
 */
const mayVerify = ({ alg, use, key_ops }: JWK, algorithm: string) =>
  (alg ?? algorithm) === algorithm && (use ?? 'sig') === 'sig' && (!key_ops || key_ops.includes('verify'))

function readTrustedKeys(text: string): TrustedKey[] {
  if (text.length > 65_536) throw new Error('Trusted JWKS exceeds 64 KiB.')
  const set: unknown = JSON.parse(text)
  const keys = isRecord(set) && Array.isArray(set.keys) ? (set.keys as unknown[]) : []
  if (keys.length < 1 || keys.length > 32) throw new Error('Provide a trusted public JWKS (1–32 keys).')
  const known = new Set<unknown>()
  for (const key of keys) {
    // Becomes `false` for a key that isn't an object, so the next check refuses that too and the
    // casts below hold.
    const kid = isRecord(key) && key.kid
    if (typeof kid !== 'string' || !kid || known.has(kid)) {
      throw new Error('Trusted keys require unique kid values.')
    }
    known.add(kid)
    if ((key as JWK).kty === 'oct' || secretMembers.some((member) => member in (key as JWK))) {
      throw new Error('Only public asymmetric keys are allowed.')
    }
  }
  return keys as TrustedKey[]
}
