import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../document'
import { parseYaml } from '../parse-spec'
import { dereference } from '../references/resolve-reference'
import { operationsOf } from './operations'
import { withOtherFiles } from './other-files'

const files: Record<string, string> = {
  'keys.yaml': 'value: swordfish',
  'paths/pets.yaml': `
get:
  summary: List
  responses:
    200: {description: OK, content: {application/json: {schema: {$ref: '../schemas/pet.yaml#/Pet'}}}}`,
  'schemas/pet.yaml': `
Pet: {properties: {owner: {$ref: '#/Owner'}, kind: {$ref: '../api.yaml#/components/schemas/Kind'}}}
Owner: {properties: {pets: {items: {$ref: 'pet.yaml#/Pet'}}}}`,
}
const read = async (name: string) => {
  const text = files[name]
  return text === undefined ? undefined : parseYaml(text)
}

test('what stands in other files can be followed, round in circles and back into the document', async () => {
  const document = parseYaml(`
openapi: 3.1.0
paths:
  /pets: {$ref: './paths/pets.yaml'}
  /gone: {get: {responses: {200: {$ref: 'gone.yaml'}, 201: {$ref: '../outside.yaml'}, 202: {$ref: 'https://a.test/b'}}}}
components: {schemas: {Kind: {enum: [cat]}}, examples: {Key: {$ref: 'keys.yaml'}}}`) as OpenApiDocument
  const whole = await withOtherFiles(document, 'api.yaml', read)
  const [pets, gone] = operationsOf(whole)
  expect(pets).toMatchObject({ path: '/pets', operation: { summary: 'List' } })
  const follow = (value: unknown, ...keys: string[]) =>
    keys.reduce((at, key) => dereference((at as Record<string, unknown>)[key], whole), value)
  const pet = follow(pets!.operation, 'responses', '200', 'content', 'application/json', 'schema')
  expect(follow(pet, 'properties', 'kind')).toEqual({ enum: ['cat'] })
  expect(follow(pet, 'properties', 'owner', 'properties', 'pets', 'items')).toBe(pet)
  expect(JSON.stringify(whole)).not.toContain('swordfish')
  // Nobody has these: whoever needs them says so.
  expect(JSON.stringify(gone!.operation)).toContain(
    '{"$ref":"gone.yaml"},"201":{"$ref":"../outside.yaml"},"202":{"$ref":"https://a.test/b"}',
  )
})

test('a document that needs no other file stays the same object', async () => {
  const document = { openapi: '3.1.0', paths: {}, components: { examples: { a: { value: { $ref: 'b' } } } } }
  expect(await withOtherFiles(document, 'api.yaml', read)).toBe(document)
})
