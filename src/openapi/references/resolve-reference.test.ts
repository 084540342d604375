/*
 * A few schemas that refer to each other are read with `follow`, `dereference` and
 * `strictReaderOf`, which differ in what they do when a reference leads nowhere. The tests also
 * hold them to returning the same objects and leaving the document unchanged.
 */
import { expect, test } from 'vitest'
import { dereference, dereferencePath, follow, strictReaderOf } from './resolve-reference'

const schemas = {
  Pet: { type: 'object', required: ['id'], properties: { id: { type: 'integer' } } },
  Dog: { $ref: '#/components/schemas/Pet', required: ['bark'], properties: { bark: {} } },
  Circle: { $ref: '#/components/schemas/Round' },
  Round: { $ref: '#/components/schemas/Circle' },
}
/**
 * Each call makes a new document around the same schemas. Merged results are kept by document, so
 * those of 3.1 never show up in 3.0.
 */
const documentOf = (openapi: string) => ({ openapi, components: { schemas } })
const to = (name: string, more = {}) => ({ $ref: `#/components/schemas/${name}`, ...more })

test('what stands beside a reference holds as well, since 3.1', () => {
  // `required` grows from the target outwards: "id" of `Pet`, "bark" of `Dog`, then "name" from
  // here.
  const described = to('Dog', { description: 'Ours', required: ['name'] })
  const whole = follow(described, documentOf('3.1.0'))
  expect(whole).toEqual({
    type: 'object',
    description: 'Ours',
    required: ['id', 'bark', 'name'],
    properties: { id: { type: 'integer' }, bark: {} },
  })
  expect(follow(described, documentOf('3.0.3'))).toBe(schemas.Pet)
  expect(schemas.Pet.required, 'the document stays as it is').toEqual(['id'])
})

test('who follows a schema in circles finds the same object each time', () => {
  const document = documentOf('3.1.0')
  const described = to('Pet', { description: 'Ours' })
  // This holds only for the same `described` object in the same document; an equal copy would be
  // merged anew.
  expect(follow(described, document)).toBe(follow(described, document))
  expect(follow(to('Pet'), document)).toBe(schemas.Pet)
})

test.each([
  [to('Gone'), 'Broken reference: #/components/schemas/Gone'],
  [to('Circle'), 'Circular reference detected while resolving: #/components/schemas/Circle'],
  [{ $ref: 'pet.yaml#/Pet' }, 'Only in-document references are supported: pet.yaml#/Pet'],
])('%j leads nowhere, and stays for who can do without', (reference, problem) => {
  const document = documentOf('3.1.0')
  // `follow` gives undefined, `dereference` hands back the reference, and the strict reader
  // resolves again to learn the reason for its error.
  expect(follow(reference, document)).toBeUndefined()
  expect(dereference(reference, document)).toBe(reference)
  expect(() => strictReaderOf(document)(reference)).toThrow(problem)
})

test('a path may say more than the one that it refers to, in every version', () => {
  const shared = { get: { summary: 'List' }, summary: 'Shared' }
  const document = { openapi: '3.0.3', paths: { '/a': shared } }
  // In 3.0 `dereference` alone would drop "Own"; `dereferencePath` lays the item's own members
  // over the target afterwards.
  expect(dereferencePath({ $ref: '#/paths/~1a', summary: 'Own' }, document)).toEqual({
    ...shared,
    summary: 'Own',
  })
})
