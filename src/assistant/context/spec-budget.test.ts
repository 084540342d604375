import { expect, test } from 'vitest'
import { budgetSpecForPrompt } from './spec-budget'
import { buildTargetContext } from './target-context'

const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
const document = (schemas: object) =>
  JSON.stringify({
    paths: {
      '/pets': {
        parameters: [{ name: 'id' }],
        get: { schema: ref('A') },
        additionalOperations: { LINK: {} },
      },
    },
    components: { schemas },
  })
const contextOf = (schemas: object, target = 'get /pets/') =>
  JSON.parse(buildTargetContext(document(schemas), target) ?? 'null')

test('an operation comes with all that it refers to, each once', () => {
  expect(contextOf({ A: { items: ref('B') }, B: { items: [ref('A'), ref('gone')] }, C: {} })).toEqual({
    target: 'GET /pets',
    operation: { schema: ref('A') },
    pathParameters: [{ name: 'id' }],
    referencedComponents: {
      '#/components/schemas/A': { items: ref('B') },
      '#/components/schemas/B': { items: [ref('A'), ref('gone')] },
    },
  })
  expect(contextOf({}, 'link /pets')).toMatchObject({ target: 'LINK /pets' })
  expect(contextOf({}, 'DELETE /pets')).toBe(null)
  expect([buildTargetContext('a: [', 'GET /pets'), buildTargetContext('', 'pets')]).toEqual([
    undefined,
    undefined,
  ])
})

test('an operation comes with how its caller signs in', () => {
  const bearer = { type: 'http', scheme: 'bearer' }
  const security = [{ bearer: [] }]
  const text = JSON.stringify({
    paths: { '/me': { get: {} }, '/open': { get: { security: [] } } },
    security,
    components: { securitySchemes: { bearer, other: {} } },
  })
  const of = (target: string) => JSON.parse(buildTargetContext(text, target)!)
  expect(of('GET /me')).toMatchObject({ security, securitySchemes: { bearer } })
  expect(of('GET /open')).toEqual({ target: 'GET /open', operation: { security: [] } })
})

test('what has no room is counted', () => {
  const long = 'x'.repeat(36_000)
  expect(contextOf({ A: { long, items: ref('B') }, B: {} })).toMatchObject({
    contextNote: expect.stringMatching(/^2 referenced/),
  })
  const some = contextOf({ A: { items: ref('B') }, B: { long, items: ref('C') }, C: {} })
  expect(Object.keys(some.referencedComponents)).toEqual(['#/components/schemas/A'])
  expect(some.contextNote).toMatch(/^2 referenced/)
})

test('ids keep all their digits', () => {
  const text = 'paths: { /a: { get: { example: 12345678901234567891 } } }'
  expect(buildTargetContext(text, 'GET /a')).toContain('"example": 12345678901234567891')
})

test.each([
  [60_000, undefined, 60_000, undefined],
  [60_001, ' ', 60_000, /truncated/],
  [60_001, 'digest', 6, /inventory/],
  [300_000, 'digest', 6, /inventory/],
])('of %i characters with the digest %j go %i', (length, digest, sent, note) => {
  const budget = budgetSpecForPrompt('x'.repeat(length), digest)
  expect(budget.spec.length).toBe(sent)
  if (note) expect(budget.note).toMatch(note)
  else expect(budget).not.toHaveProperty('note')
})

test('a document that is too large even for a part of it is refused', () => {
  expect(() => budgetSpecForPrompt('x'.repeat(200_001))).toThrow(/^The document is too large/)
})
