/*
 * Checks how an operation comes to ask for the credentials that a request shows. Each case hands a
 * document and some proofs to withSignIn, then looks at both results: the requirement written into
 * the operation, and the schemes that the document has afterwards. A scheme that already covers
 * the proof is to be reused by name, a new one added under a free name. The last cases cover the
 * older notation of version 2.0.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import type { OpenApiDocument } from '../document'
import { withSignIn } from './sign-in'

const key = { type: 'apiKey', in: 'header', name: 'X-Key' }
const token = { type: 'http', scheme: 'bearer' }
const flows = { clientCredentials: { tokenUrl: 'https://a.test/token', scopes: {} } }
/**
 * Leaves the scopes member out altogether when none are given, as for a source that knows nothing
 * of scopes.
 */
const proof = (name: string, scheme: JsonObject, scopes?: string[]) => ({
  name,
  scheme,
  ...(scopes && { scopes }),
})

const documentWith = (securitySchemes: JsonObject, more: object = {}) =>
  ({ openapi: '3.1.0', paths: {}, components: { securitySchemes }, ...more }) as unknown as OpenApiDocument

// Each row holds a label, the scheme in the document, the scheme that the request shows, and the
// requirement expected. A known scheme is named with an empty list; the scope "read" turns up just
// where a new scheme is added.
test.each<[string, JsonObject, JsonObject, JsonObject]>([
  ['the same key, written otherwise', { ...key, name: 'x-key' }, key, { known: [] }],
  ['a key of another name', { ...key, name: 'X-Other' }, key, { ours_too: ['read'] }],
  [
    'a key in another place',
    { ...key, in: 'query', name: 'key' },
    { ...key, name: 'key' },
    { ours_too: ['read'] },
  ],
  [
    'a key in the query, where letter case counts',
    { ...key, in: 'query', name: 'x-key' },
    { ...key, in: 'query' },
    { ours_too: ['read'] },
  ],
  ['a token that OAuth hands out', { type: 'oauth2', flows }, token, { known: [] }],
  ['a password, for a token', { type: 'http', scheme: 'basic' }, token, { ours_too: ['read'] }],
  ['a password', { type: 'http', scheme: 'Basic' }, { type: 'http', scheme: 'basic' }, { known: [] }],
])('a document that knows %s names what a request shows', (_, known, shown, named) => {
  const document = documentWith({ known })
  // The name has a comma and a space on purpose: that run of characters becomes a single
  // underscore, which gives "ours_too".
  const answer = withSignIn(document, { summary: 'A' }, [proof('ours, too', shown, ['read'])])
  expect(answer.operation).toEqual({ summary: 'A', security: [named] })
  const isNew = !('known' in named)
  expect(answer.document).toEqual(documentWith({ known, ...(isNew && { ours_too: shown }) }))
})

test('two proofs are asked for together, under names that nothing else has', () => {
  const document = documentWith({ auth: { type: 'http', scheme: 'digest' } })
  const { operation, document: after } = withSignIn(document, {}, [proof('auth', key), proof('auth', token)])
  const [requirement] = operation.security!
  const names = Object.keys(requirement!)
  // Both proofs want the name "auth", which the document has taken for something else. Three
  // different names show that neither the old scheme nor the first new one was overwritten.
  expect(new Set(['auth', ...names]).size).toBe(3)
  const schemes = after.components!.securitySchemes as JsonObject
  expect(names.map((name) => schemes[name])).toEqual([key, token])
  expect(schemes.auth).toEqual({ type: 'http', scheme: 'digest' })
})

test('nothing is said where all callers are asked for it, or none shows anything', () => {
  const document = documentWith({ known: key }, { security: [{ known: [] }] })
  const operation = { summary: 'A' }
  for (const proofs of [[], [proof('k', key)]])
    expect(withSignIn(document, operation, proofs)).toEqual({ document, operation })
  // The document asks for a key, which a token does not satisfy, so the operation gets a
  // requirement of its own. Without scopes its list is empty.
  expect(withSignIn(document, operation, [proof('t', token)]).operation).toHaveProperty('security', [
    { t: [] },
  ])
})

// Pairs a scheme in the terms of version 3 with what version 2.0 is to have. A flow loses its
// nesting and clientCredentials becomes "application"; bearer tokens and cookies, which 2.0 has no
// type for, turn into keys in the header that carries them.
test.each<[JsonObject, JsonObject]>([
  [{ type: 'http', scheme: 'basic' }, { type: 'basic' }],
  [key, key],
  [
    { type: 'oauth2', flows },
    { type: 'oauth2', flow: 'application', ...flows.clientCredentials },
  ],
  [token, { type: 'apiKey', in: 'header', name: 'Authorization' }],
  [
    { type: 'apiKey', in: 'cookie', name: 'sid' },
    { type: 'apiKey', in: 'header', name: 'Cookie' },
  ],
])('version 2.0 writes %j as %j', (scheme, written) => {
  const old = { swagger: '2.0', paths: {}, securityDefinitions: { other: { type: 'basic' } } }
  const { document } = withSignIn(old as unknown as OpenApiDocument, {}, [proof('new', scheme)])
  // The document has a basic scheme under "other" already, so that row expects no second one.
  const isKnown = written.type === 'basic'
  expect(document.securityDefinitions).toEqual({
    other: { type: 'basic' },
    ...(!isKnown && { new: written }),
  })
})
