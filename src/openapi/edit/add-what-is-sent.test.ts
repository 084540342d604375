/*
 * Runs single operations through `addWhatIsSent` and compares the whole operation that comes out,
 * so that lost words show up as well as members too many. `after` builds a small document around
 * one operation at a fixed place and hands back only that operation. The tests go from plain
 * additions, through a body behind a reference, to protocol settings, where a new message replaces
 * the old one.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import type { OpenApiDocument, Operation } from '../document'
import { addWhatIsSent } from './add-what-is-sent'

const place = { path: '/pets', method: 'post' }
const json = { 'application/json': { schema: { type: 'object' } } }
const ok = { description: 'As seen' }

/**
 * `more` is spread over the top of the document, which is how a test supplies the `components`
 * that a reference leads to.
 */
function after(operation: object, sent: object, summary?: string, more: object = {}): Operation {
  const document = { openapi: '3.2.0', paths: { '/pets': { post: operation } }, ...more }
  const changed = addWhatIsSent(document as unknown as OpenApiDocument, place, {
    summary,
    sent: sent as Operation,
  })
  return changed.paths!['/pets']!.post as Operation
}

test('a request adds what its description lacks, and leaves the words of its author', () => {
  const id = { name: 'id', in: 'query', description: 'Ours' }
  const described = {
    summary: 'Make',
    parameters: [id],
    requestBody: { description: 'A pet', content: { 'application/xml': {} } },
    responses: { 201: { description: 'Made' }, '4XX': { description: 'Refused' } },
  }
  // The query `id` is known by name and place, so only the header one is new. 201 has an entry and
  // 404 falls under `4XX`, which leaves 200 as the one answer to add.
  const sent = {
    parameters: [
      { name: 'id', in: 'query' },
      { name: 'id', in: 'header' },
    ],
    requestBody: { content: json },
    responses: { 201: ok, 404: ok, 200: ok },
  }
  expect(after(described, sent)).toEqual({
    summary: 'Make',
    parameters: [id, { name: 'id', in: 'header' }],
    requestBody: { description: 'A pet', content: { 'application/xml': {}, ...json } },
    responses: { ...described.responses, 200: ok },
  })
  expect(after(described, {}, 'Make one')).toEqual({ ...described, summary: 'Make one' })
  expect(after({}, sent)).toEqual(sent)
  const gone = { path: '/gone', method: 'get' }
  expect(() => addWhatIsSent({ paths: {} } as OpenApiDocument, gone, { summary: '', sent: {} })).toThrow(
    'exists',
  )
})

test('a body that the document describes elsewhere stays there until there is more to say', () => {
  const requestBody = { $ref: '#/components/requestBodies/Pet' }
  const components = { requestBodies: { Pet: { description: 'A pet', content: json } } }
  const more = { components }
  // `Pet` has `application/json` already, so no media type is missing and the reference itself
  // comes back.
  expect(after({ requestBody }, { requestBody: { content: json } }, '', more).requestBody).toEqual(
    requestBody,
  )
  const content = { 'text/csv': {} }
  // `text/csv` is missing from `Pet`, so the operation gets a body of its own in place of the
  // reference: the members of `Pet` with the new type added.
  expect(after({ requestBody }, { requestBody: { content } }, '', more).requestBody).toEqual({
    description: 'A pet',
    content: { ...json, ...content },
  })
})

test('of a message that was sent there is one, not a mixture of two; settings of its protocol stay', () => {
  // `method` and `params` are parts of the message. Both go before the sent ones are put in, so
  // `params` disappears although the new message has none.
  const written = { endpoint: 'https://a.test', method: 'old', params: { a: 1 }, timeout: 5 }
  const changed = after(
    { 'x-mcp': written },
    { 'x-mcp': { method: 'new' } as JsonObject, 'x-protocol': 'mcp' },
  )
  expect(changed).toEqual({
    'x-mcp': { endpoint: 'https://a.test', timeout: 5, method: 'new' },
    'x-protocol': 'mcp',
  })
})
