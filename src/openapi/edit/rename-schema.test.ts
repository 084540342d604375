/*
 * Checks that a renamed schema keeps its position and that references to it change along with it.
 * The first tests go through YAML: the text is parsed, the document changed, and the result
 * written back into the same text, so comments and quotes count too. The last one compares plain
 * objects, because it is about mappings that are added.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../document'
import { parseSpecCached } from '../parse-spec'
import { updateSpecText } from '../update-spec'
import { renameSchema } from './rename-schema'

const text = `openapi: 3.1.0
paths:
  /pets:
    get:
      responses:
        "200":
          description: All
          content:
            application/json:
              schema: { type: array, items: { $ref: "#/components/schemas/Pet" } }
              example: { $ref: "#/components/schemas/Pet" }
components:
  schemas:
    Owner: # pays
      type: object
      properties:
        pet:
          $ref: '#/components/schemas/Pet'
        petName:
          $ref: '#/components/schemas/Pet/properties/name'
        house:
          $ref: '#/components/schemas/PetHouse'
    Pet: # eats
      type: object
      discriminator:
        propertyName: kind
        mapping:
          dog: Pet
          cat: '#/components/schemas/Pet'
      properties:
        name: { type: string }
    PetHouse:
      type: string
`

const renamed = (from: string, to: string) =>
  updateSpecText(text, renameSchema(parseSpecCached(text) as OpenApiDocument, from, to))

test('a schema gets another name in its place, and all that refers to it follows', () => {
  const after = renamed('Pet', 'Animal')
  const lines = text.split('\n')
  // Lines are compared by their position, which works because a rename neither adds nor removes
  // one. PetHouse must not turn up here: its name merely starts with "Pet".
  const changes = after.split('\n').flatMap((line, at) => (line === lines[at] ? [] : [line.trim()]))
  expect(changes).toEqual([
    'schema: { type: array, items: { $ref: "#/components/schemas/Animal" } }',
    "$ref: '#/components/schemas/Animal'",
    "$ref: '#/components/schemas/Animal/properties/name'",
    'Animal: # eats',
    'dog: Animal',
    "cat: '#/components/schemas/Animal'",
  ])
})

test('a name is never taken from another schema', () => {
  expect(() => renamed('Pet', 'Owner')).toThrow('already exists')
  expect(() => renamed('Cat', 'Dog')).toThrow('does not exist')
})

test('what a discriminator sends stays when a schema gets another name', () => {
  const dog = { allOf: [{ $ref: '#/components/schemas/Pet' }] }
  const pet = { type: 'object', discriminator: { propertyName: 'kind' } }
  const choice = { oneOf: [{ $ref: '#/components/schemas/Dog' }], discriminator: { propertyName: 'kind' } }
  const document = {
    openapi: '3.1.0',
    components: { schemas: { Dog: dog, Pet: pet, Choice: choice, Car: pet } },
  }
  // The key stays "Dog", since that is the value in the data, while the target moves to Hound. Pet
  // gets this mapping because Dog lists it in allOf, and Choice because Dog is among its oneOf.
  const discriminator = { propertyName: 'kind', mapping: { Dog: '#/components/schemas/Hound' } }
  expect(renameSchema(document as OpenApiDocument, 'Dog', 'Hound').components!.schemas).toEqual({
    Hound: dog,
    Pet: { ...pet, discriminator },
    Choice: { oneOf: [{ $ref: '#/components/schemas/Hound' }], discriminator },
    // Nothing of it is a dog.
    Car: pet,
  })
})
