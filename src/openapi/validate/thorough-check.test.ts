import { expect, test } from 'vitest'
import { thoroughCheck } from './thorough-check'

const book = `
info: {title: Books, version: '1'}
paths:
  /books:
    get: {responses: {200: {description: OK, content: {application/json: {schema: {$ref: '#/components/schemas/Bok'}}}}}}
components:
  schemas:
    Book: {type: interger, minimum: one, required: isbn, properties: {isbn: {type: [string, nil]}, $ref: {type: string}}}
`
const schema = 'components schemas Book'
const types = 'array, boolean, integer, null, number, object, string'

test.each(['3.1.0', '3.2.0'])('faults in schemas of %s are found, and where each stands', async (version) => {
  const { issues } = await thoroughCheck(`openapi: ${version}${book}`)
  expect(issues.map(({ keys, message }) => `${keys?.join(' ')}: ${message}`)).toEqual([
    `${schema} type: enum must be equal to one of the allowed values: ${types}`,
    `${schema} minimum: type must be number`,
    `${schema} required: type must be array`,
    `${schema} properties isbn type 1: enum must be equal to one of the allowed values: ${types}`,
    "paths /books get responses 200 content application/json schema $ref: Can't resolve reference: #/components/schemas/Bok",
  ])
})

test('a text that is no document has no place', async () => {
  expect(await thoroughCheck('a: b\n c: d')).toEqual({ issues: [{ message: expect.any(String) }] })
})
