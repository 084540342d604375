/*
 * Pins the exact text that is signed for an Agent Card, the messages with which malformed cards
 * are refused, and which keys and signatures the verifier accepts. One sample card feeds all
 * tests: it is canonicalized directly, or signed with a fresh key pair by `signed` and handed to
 * the verifier with a key set as JSON text. Signing and verifying share one canonicalizer, so a
 * change of format would go unseen there; only the literal string in the first test catches it.
 */
import { exportJWK, FlattenedSign, generateKeyPair, type JWK } from 'jose'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import { AgentCardFieldTable } from './agent-card-fields'
import { canonicalizeA2ACard } from './server/canonicalize.mjs'
import { verifyAgentCardSignature } from './verify-agent-card'

/**
 * Has members that the signed text treats differently: `mine`, `required: false` and the empty
 * `scopes` drop out, while `streaming: false`, the empty `documentationUrl` and the empty lists
 * stay.
 */
const card = {
  skills: [{ id: 'a', name: 'A', description: 'Does', tags: [], mine: 1 }],
  name: 'Büro 🐚',
  description: 'Answers',
  version: '1.0.0',
  supportedInterfaces: [],
  capabilities: {
    streaming: false,
    extensions: [{ uri: 'x:y', required: false, params: { b: 1e21, a: [null, { '': 0.1 }] } }],
  },
  securitySchemes: {
    login: {
      oauth2SecurityScheme: { flows: { clientCredentials: { tokenUrl: 'https://a.test', scopes: {} } } },
    },
  },
  defaultInputModes: ['text/plain'],
  defaultOutputModes: ['text/plain'],
  documentationUrl: '',
}
const canonical = (value: unknown) => canonicalizeA2ACard(value, AgentCardFieldTable)

test('the text that is signed', () => {
  // Keys are sorted at each level, also within `params`, where `b` was written before `a`. The
  // number 1e21 is spelled 1e+21, as JSON.stringify does it.
  expect(canonical(card)).toBe(
    '{"capabilities":{"extensions":[{"params":{"a":[null,{"":0.1}],"b":1e+21},"uri":"x:y"}],"streaming":false},' +
      '"defaultInputModes":["text/plain"],"defaultOutputModes":["text/plain"],"description":"Answers",' +
      '"documentationUrl":"","name":"Büro 🐚","securitySchemes":{"login":{"oauth2SecurityScheme":{"flows":' +
      '{"clientCredentials":{"tokenUrl":"https://a.test"}}}}},"skills":[{"description":"Does","id":"a","name":"A",' +
      '"tags":[]}],"supportedInterfaces":[],"version":"1.0.0"}',
  )
})

/**
 * `nested(2)` gives `{ in: { in: {} } }`, so 80 levels go well past the limit of 64.
 */
const nested = (depth: number): unknown => (depth === 0 ? {} : { in: nested(depth - 1) })
test.each([
  [{ version: undefined }, 'Missing required Agent Card field: version'],
  [{ description: 7 }, 'Invalid Agent Card field type.'],
  [{ name: 'half \ud83d' }, 'Invalid Unicode.'],
  [{ skills: {} }, 'Expected array: skills'],
  [{ securitySchemes: [] }, 'Expected map: securitySchemes'],
  [{ capabilities: { extensions: [{ params: nested(80) }] } }, 'Agent Card nesting exceeds 64.'],
])('a card with %j is refused', (change, message) => {
  expect(() => canonical({ ...card, ...change })).toThrow(message)
})

async function signed(algorithm: string, header: JsonObject = {}) {
  // Without `extractable`, the private key could not be exported for `secret` below.
  const { publicKey, privateKey } = await generateKeyPair(algorithm, { extractable: true })
  // The payload is dropped because the verifier rebuilds it from the card; an entry in
  // `signatures` carries just the protected header and the signature.
  const { payload: _, ...signature } = await new FlattenedSign(new TextEncoder().encode(canonical(card)))
    .setProtectedHeader({ alg: algorithm, kid: 'ours', ...header })
    .sign(privateKey)
  // An exported key has no `kid` of its own, and the verifier finds keys by it.
  const key: JWK = { ...(await exportJWK(publicKey)), kid: 'ours' }
  return { card: { ...card, signatures: [signature] }, key, secret: await exportJWK(privateKey) }
}
const keySet = (...keys: JWK[]) => JSON.stringify({ keys })

test.each(['ES256', 'ES384', 'ES512', 'RS256', 'PS256', 'EdDSA'])(
  'a card signed with %s is good, whatever its other members say, until its own words change',
  async (algorithm) => {
    const { card, key } = await signed(algorithm)
    // The first entry has no protected header and must be skipped, not end the search. `added` is
    // no part of the signed text.
    const more = { ...card, signatures: [{ signature: 'x' }, ...card.signatures], added: true }
    expect(await verifyAgentCardSignature(more, keySet(key))).toMatchObject({ kid: 'ours', algorithm })
    await expect(verifyAgentCardSignature({ ...card, description: 'Lies' }, keySet(key))).rejects.toThrow(
      'No signature matches',
    )
  },
)

test('keys that must not be trusted', async () => {
  const { card, key, secret } = await signed('ES256')
  // The first four and the last fail while the key set is read. The other four are well-formed
  // sets whose key doesn't fit this signature, so the search ends without a match.
  const refusals: [string, string][] = [
    [keySet(), 'Provide a trusted public JWKS (1–32 keys).'],
    [keySet(key, key), 'Trusted keys require unique kid values.'],
    [keySet({ ...secret, kid: 'ours' }), 'Only public asymmetric keys are allowed.'],
    [keySet({ kty: 'oct', kid: 'ours' }), 'Only public asymmetric keys are allowed.'],
    [keySet({ ...key, use: 'enc' }), 'No signature matches'],
    [keySet({ ...key, key_ops: ['sign'] }), 'No signature matches'],
    [keySet({ ...key, alg: 'ES384' }), 'No signature matches'],
    [keySet({ ...key, kid: 'another' }), 'No signature matches'],
    [' '.repeat(65_537), 'Trusted JWKS exceeds 64 KiB.'],
  ]
  for (const [keys, message] of refusals) {
    await expect(verifyAgentCardSignature(card, keys)).rejects.toThrow(message)
  }
  // One more than the 16 allowed. They are counted before the first is tried, so a good signature
  // among them doesn't help.
  const many = { ...card, signatures: Array.from({ length: 17 }, () => card.signatures[0]) }
  await expect(verifyAgentCardSignature(many, keySet(key))).rejects.toThrow('Too many')
  await expect(verifyAgentCardSignature({ ...card, signatures: [] }, keySet(key))).rejects.toThrow('unsigned')
})
