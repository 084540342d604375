/*
 * Checks that a list of parameters can be read, changed and written back without disturbing what
 * nobody touched. A helper plays the part of the editor: it resolves the operation's parameters,
 * applies a change, and asks what the operation itself must list afterwards.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument, Parameter } from '../document'
import { findOperation, operationParameters } from '../reading/operations'
import { dereference } from '../references/resolve-reference'
import { writtenParameters } from './written-parameters'

const place = { path: '/pets/{id}', method: 'get' }
const written = (document: object, change: (parameters: Parameter[]) => Parameter[]) => {
  const found = findOperation(document as OpenApiDocument, place)!
  const read = operationParameters(document as OpenApiDocument, found).map(
    (each) => dereference(each, document as OpenApiDocument) as Parameter,
  )
  return writtenParameters(change(read), document as OpenApiDocument, found)
}

const page = { name: 'page', in: 'query', schema: { type: 'integer' } }
const id = { name: 'id', in: 'path', required: true, schema: { type: 'string' } }
const reference = { $ref: '#/components/parameters/Page' }

test('parameters that nobody changed stay as they are written: as a reference, at their path, half done', () => {
  const unfinished = { in: 'query', description: 'to be named' }
  const own = { name: 'sort', in: 'query', schema: { type: 'string' } }
  const document = {
    openapi: '3.1.0',
    components: { parameters: { Page: page } },
    paths: { [place.path]: { parameters: [id], get: { parameters: [unfinished, reference, own] } } },
  }
  const named = (each: Parameter) => Boolean(each.name)
  // The reference comes back as a reference although the editor saw its content, and the path's
  // own parameter is not repeated in the operation.
  expect(written(document, (all) => all.filter(named))).toEqual([unfinished, reference, own])
  // Edits everything but "sort". A changed reference becomes a full copy, and the parameter of the
  // path moves into the operation, which overrides it there.
  const changed = (all: Parameter[]) =>
    all.filter(named).map((each) => (each.name === 'sort' ? each : { ...each, description: 'New' }))
  const after = written(document, changed)
  expect(after[0]).toEqual(unfinished)
  expect(after.slice(1)).toHaveLength(3)
  expect(after).toEqual(
    expect.arrayContaining([own, { ...page, description: 'New' }, { ...id, description: 'New' }]),
  )
  // Even with all parameters removed the unnamed one stays, as the editor never got to see it.
  expect(written(document, () => [])).toEqual([unfinished])
})

test('version 2.0 keeps its body among the parameters, in its place', () => {
  const body = { name: 'pet', in: 'body', schema: { type: 'object' } }
  const old = { name: 'page', in: 'query', type: 'integer' }
  const document = { swagger: '2.0', paths: { [place.path]: { get: { parameters: [old, body] } } } }
  expect(written(document, () => [page])).toEqual([old, body])
  // The change arrives with a schema, as in version 3, and is written with the type directly on
  // the parameter. The body keeps its index, 1.
  expect(written(document, () => [{ ...page, required: true }])).toEqual([{ ...old, required: true }, body])
})
