/*
 * Checks what `inferred` makes of a known schema and a second one that says something about it,
 * and that `saysAll` copes with types that refer to each other in circles. The first test feeds it
 * generated schemas, the others small handwritten ones. Results are compared without the member
 * under `inferredMark`, so the expectations speak of the schema alone. All but the last test share
 * one `ProposedSchemas` that knows `Pet`, the only name that the generated references use.
 */
import { expect, test } from 'vitest'
import { isRecord, type JsonObject } from '../../base/record'
import { inferredMark, ProposedSchemas } from './proposed-schema'

/** The same schemas each time, of all the forms that scans write. */
function* schemas(count: number): Generator<JsonObject> {
  let seed = 11
  // The seed starts at 11 in each run, so a failure comes back with the same schema. The first
  // draw makes it 530981, and `random(3)` gives 2, which keeps the field "a". Another draw put in
  // between changes all schemas after it.
  const random = (most: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % most
  }
  const plain = [{ type: 'string' }, { type: 'integer', format: 'int64' }, { type: ['string', 'null'] }]
  const object = (depth: number, kind?: string): JsonObject => {
    const names = ['a', 'b', 'c', 'd'].filter(() => random(3) > 0)
    const properties = Object.fromEntries(names.map((name) => [name, one(depth + 1)]))
    return {
      type: 'object',
      properties: { ...(kind && { kind: { const: kind } }), ...properties, last: { type: 'boolean' } },
      required: ['last'],
    }
  }
  const one = (depth: number): JsonObject => {
    // Ends the recursion: below depth 2 there are only plain strings, and no number is drawn for
    // the form.
    const form = depth > 2 ? 0 : random(8)
    if (form < 3) return { ...plain[form], ...(random(4) === 0 && { readOnly: true }) }
    if (form === 3) return { type: 'array', items: one(depth + 1) }
    if (form === 4) return { anyOf: [object(depth, 'cat'), object(depth, 'dog')] }
    if (form === 5) return { anyOf: [{ $ref: '#/components/schemas/Pet' }, { type: 'null' }] }
    if (form === 6) return { type: 'object', additionalProperties: one(depth + 1) }
    return object(depth)
  }
  for (let at = 0; at < count; at++) yield object(0)
}

/**
 * Takes the mark off the top level only; one left further down would fail the comparison.
 */
const withoutMark = ({ [inferredMark]: _, ...schema }: JsonObject) => schema
const known = new ProposedSchemas({ Pet: { type: 'object', properties: { name: { type: 'string' } } } })

test('who repeats a schema, or one of its fields, changes nothing', () => {
  for (const schema of schemas(300)) {
    expect(withoutMark(known.inferred(schema, schema))).toEqual(schema)
    for (const [name, field] of Object.entries(schema.properties as JsonObject)) {
      const said = { type: 'object', properties: { [name]: field } }
      expect(withoutMark(known.inferred(schema, said)), name).toEqual(schema)
      // Lists, unions and references have no `properties` of their own, so they add no deeper
      // cases.
      const deeper = isRecord(field) && isRecord(field.properties) ? Object.entries(field.properties) : []
      for (const [inner, part] of deeper) {
        const within = { properties: { [name]: { properties: { [inner]: part } } } }
        expect(withoutMark(known.inferred(schema, within)), `${name}.${inner}`).toEqual(schema)
      }
    }
  }
})

test('who names only the kind of a list or an object says that it is never null', () => {
  const list = { type: 'array', items: { type: 'string' } }
  const pet = { $ref: '#/components/schemas/Pet' }
  for (const [schema, whole] of [
    [{ ...list, type: ['array', 'null'] }, list],
    [
      { anyOf: [list, { type: 'null' }], description: 'Names' },
      { ...list, description: 'Names' },
    ],
    [{ oneOf: [pet, { type: 'null' }] }, pet],
    [pet, pet],
  ] as [JsonObject, JsonObject][]) {
    // A bare reference has no `items`, so `pet` is called an object.
    const said = { type: 'items' in whole ? 'array' : 'object' }
    expect(withoutMark(known.inferred(schema, said))).toEqual(whole)
  }
})

test('who says that there are no other fields does not say that others are refused', () => {
  const [name, old] = [{ type: 'string' }, { type: 'integer' }]
  const said = { properties: { name }, additionalProperties: false }
  const all = { type: 'object', properties: { name, old } }
  expect(withoutMark(known.inferred(all, said))).toEqual({ type: 'object', properties: { name } })
})

test('what turns out to be of another type has no examples of the old one', () => {
  const number = { type: 'integer', examples: [1], description: 'Its number' }
  const { examples: _, ...others } = number
  expect(withoutMark(known.inferred(number, { type: 'string' }))).toEqual({ ...others, type: 'string' })
  // Still allows integers, so the example 1 stays valid and is kept.
  const orNull = { type: ['integer', 'null'] }
  expect(withoutMark(known.inferred(number, orNull))).toEqual({ ...number, ...orNull })
})

test('types that all speak of each other are looked at once', () => {
  const names = Array.from('abcdefgh')
  const properties = Object.fromEntries(names.map((name) => [name, { $ref: `#/components/schemas/${name}` }]))
  let looks = 0
  const typeOf = () => ({
    get type() {
      looks++
      return 'object'
    },
    properties,
  })
  const types = new ProposedSchemas(Object.fromEntries(names.map((name) => [name, typeOf()])))
  expect(types.saysAll(properties.a)).toBe(true)
  // Leaves about twelve looks for each of the eight types. Following every path without repeats
  // would take thousands.
  expect(looks).toBeLessThan(100)
})
