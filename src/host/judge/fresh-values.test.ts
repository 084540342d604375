/*
 * Sends made-up requests through withFreshValues and looks at which values were replaced and in
 * what form. The helper checks the parameters itself on each call and returns only the body
 * members that changed, so the expectations also prove that the others were left alone.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { findOperation } from '../../openapi/reading/operations'
import type { SnippetRequest } from '../../snippets/request'
import { withFreshValues } from './fresh-values'

const document = {
  openapi: '3.1.0',
  paths: {
    '/customers': { post: {} },
    '/customers/{customerId}': { put: {} },
    '/customers/{customerId}/notes': {},
    '/tags/': { post: {} },
    '/tags/{name}': {},
  },
} as unknown as OpenApiDocument

function fresh(method: string, path: string, value: object) {
  const key = { name: 'Idempotency-Key', in: 'header', value: 'first' }
  const others = [
    { name: 'X-Id', in: 'header', value: 'x' },
    { name: 'customerId', in: 'path', value: 'c' },
  ]
  const request = {
    method,
    path,
    parameters: [key, ...others],
    headers: [key, others[0]],
    body: { mediaType: 'application/json', value },
  } as unknown as SnippetRequest
  const placed = findOperation(document, { path, method })!
  const after = withFreshValues(document, placed, request)
  expect(after.parameters.slice(1)).toEqual(others)
  // The headers are rebuilt from the parameters, so the new key has to appear in both.
  expect(after.headers).toEqual([after.parameters[0], others[0]])
  expect(after.parameters[0]!.value).toMatch(/^first-[\da-f]{8}$/)
  const members = Object.entries(after.body!.value as object)
  return Object.fromEntries(members.filter(([name, member]) => member !== (value as never)[name]))
}

test('whoever makes a thing chooses a name that none has, of the same kind, and changes nothing else', () => {
  // A text of this form is replaced by a new UUID as a whole, where "mine" only gets an ending.
  const guid = 'c0ffee00-0000-4000-8000-000000000000'
  const customer = { id: 1, customerId: 'mine', name: 'Ann', requestIdempotency: guid, note: '7' }
  expect(fresh('post', '/customers', customer)).toEqual({
    id: expect.any(Number),
    customerId: expect.stringMatching(/^mine-[\da-f]{8}$/),
    requestIdempotency: expect.stringMatching(/^[\da-f-]{36}$/),
  })
  // A number written as text stays one. It is drawn from 16777216 up to 2147483647, which gives 8
  // to 10 digits.
  expect(fresh('post', '/customers', { id: '1' })).toEqual({ id: expect.stringMatching(/^\d{8,10}$/) })
  // The slash at the end of `/tags/` does not hide `/tags/{name}`. As `name` does not end in "id",
  // the member `id` is kept here; the empty name becomes a UUID.
  expect(fresh('post', '/tags/', { id: 1, name: '' })).toEqual({
    name: expect.stringMatching(/^[\da-f-]{36}$/),
  })
  expect(fresh('put', '/customers/{customerId}', customer), 'it has its name').toEqual({
    requestIdempotency: expect.any(String),
  })
})
