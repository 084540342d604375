/*
 * Runs the joining of several files into one document against small sets of YAML held in memory. A
 * reader function hands out their parsed text by name, withOtherFiles builds the joined document,
 * and the checks then follow references inside it or compare its schemas. One case stays in
 * version 3.1; the other starts from 2.0 and passes the joined result through wholeOf before
 * reading operations.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../document'
import { parseYaml } from '../parse-spec'
import { dereference } from '../references/resolve-reference'
import { withOtherFiles } from './join-files'
import { operationParameters, operationsOf } from './operations'
import { wholeOf } from './whole-document'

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
/**
 * Undefined stands for a file that is not there; readReferredFiles then leaves the reference as it
 * was written.
 */
const read = async (name: string) => {
  const text = files[name]
  return text === undefined ? undefined : parseYaml(text)
}

test('what stands in other files can be followed, round in circles and back into the document', async () => {
  // Of the three answers below /gone, only gone.yaml is asked for: ../outside.yaml climbs out of
  // the folder of api.yaml, and an address with a scheme does not count as a file.
  const document = parseYaml(`
openapi: 3.1.0
paths:
  /pets: {$ref: './paths/pets.yaml'}
  /gone: {get: {responses: {200: {$ref: 'gone.yaml'}, 201: {$ref: '../outside.yaml'}, 202: {$ref: 'https://a.test/b'}}}}
components: {schemas: {Kind: {enum: [cat]}}, examples: {Key: {$ref: 'keys.yaml'}}}`) as OpenApiDocument
  const whole = await withOtherFiles(document, 'api.yaml', read)
  const [pets, gone] = operationsOf(whole)
  expect(pets).toMatchObject({ path: '/pets', operation: { summary: 'List' } })
  // Dereferences after each key, so a chain of keys can cross from one schema to the next without
  // naming the references between them.
  const follow = (value: unknown, ...keys: string[]) =>
    keys.reduce((at, key) => dereference((at as Record<string, unknown>)[key], whole), value)
  const pet = follow(pets!.operation, 'responses', '200', 'content', 'application/json', 'schema')
  expect(follow(pet, 'properties', 'kind')).toEqual({ enum: ['cat'] })
  // Identity matters here: Pet leads to Owner and back to the very same object, so the circle is
  // closed by references and not by copies.
  expect(follow(pet, 'properties', 'owner', 'properties', 'pets', 'items')).toBe(pet)
  // A reference to another file in an example is not followed, since examples are sent to servers;
  // keys.yaml must stay unread.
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

test('schemas of other files stand among those of the document, under names of their own', async () => {
  const shop: Record<string, string> = {
    'paths/cars.yaml': `
parameters: [{$ref: '../parameters.yaml#/Limit'}]
post: {parameters: [{name: car, in: body, schema: {$ref: ../schemas/car.yaml}}], responses: {200: {$ref: '#/answer'}}}
answer: {description: OK, schema: {type: array, items: {$ref: '../schemas/Wheel.json'}}}`,
    'parameters.yaml': 'Limit: {name: limit, in: query, type: integer}',
    'schemas/car.yaml':
      "properties: {wheels: {items: {$ref: Wheel.json}}, owner: {$ref: '../people.yaml#/Owner'}, maker: {$ref: '../firms.yaml#/Owner'}}",
    'firms.yaml': 'Owner: {properties: {firm: {type: string}}}',
    'schemas/Wheel.json': 'properties: {size: {type: integer, x-nullable: true}}',
    'people.yaml':
      "Owner: {properties: {car: {$ref: 'shop.yaml#/definitions/Car'}, best: {$ref: '#/Owner'}}}",
  }
  const written = parseYaml(`
swagger: '2.0'
paths: {/cars: {$ref: paths/cars.yaml}}
definitions: {Owner: {type: string}, Car: {$ref: schemas/car.yaml}}`) as OpenApiDocument
  const joined = await withOtherFiles(written, 'shop.yaml', async (name) => parseYaml(shop[name] ?? ''))
  // Car only leads to schemas/car.yaml, so that schema takes over its name. Wheel is named after
  // its file, as its reference has no fragment. Owner is taken by the document, so the ones from
  // people.yaml and firms.yaml become Owner_2 and Owner_3.
  expect(Object.keys(joined.definitions as object)).toEqual(['Owner', 'Car', 'Wheel', 'Owner_2', 'Owner_3'])

  const whole = wholeOf(joined)
  const [add] = operationsOf(whole)
  expect(operationParameters(whole, add!)).toMatchObject([{ name: 'limit', schema: { type: 'integer' } }])
  expect(add!.operation.requestBody?.content).toEqual({
    'application/json': { schema: { $ref: '#/components/schemas/Car' } },
  })
  expect(JSON.stringify(add!.operation.responses)).toContain('"items":{"$ref":"#/components/schemas/Wheel"}')
  expect(whole.components!.schemas).toMatchObject({
    Car: {
      properties: {
        owner: { $ref: '#/components/schemas/Owner_2' },
        maker: { $ref: '#/components/schemas/Owner_3' },
      },
    },
    Wheel: { properties: { size: { nullable: true } } },
    Owner_2: {
      properties: {
        car: { $ref: '#/components/schemas/Car' },
        best: { $ref: '#/components/schemas/Owner_2' },
      },
    },
  })
})
