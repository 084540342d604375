/*
 * Holds checkAnswer to small documents built on the spot, whose operations all lie at `/a`, and
 * looks only at the verdict that verdictOf draws from the findings. The tables vary what an answer
 * consists of: its body, status, headers, media type or events. "unchecked" is expected where
 * nothing contradicts the document but some part could not be read, so it must not be mixed up
 * with "passed".
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { verdictOf } from '../../openapi/judge/verdict'
import { checkAnswer } from './check-answer'

/**
 * It names no `type`: `required` and `properties` are enough for namesParts to see that members
 * are wanted. That decides whether a body that is no JSON can be judged at all.
 */
const things = { required: ['id'], properties: { id: { type: 'integer' } } }

// The same `<a/>` is unchecked where the schema wants members and passes where it wants a string,
// since then the raw text is one of the readings. "up" with a line break passes because the text
// is also tried without its last line break. A text that parses to an object is held to the
// members only if the schema names some.
test.each<[string, string, unknown, string, string]>([
  ['XML whose members somebody would have to read', 'application/xml', things, '<a/>', 'unchecked'],
  ['a table', 'text/csv', { type: 'array', items: {} }, 'a,b', 'unchecked'],
  [
    'XML of which nothing is said but that it is a text',
    'application/xml',
    { type: 'string' },
    '<a/>',
    'passed',
  ],
  ['JSON that calls itself a text', 'text/plain', things, '{"id": "one"}', 'failed'],
  ['an error in JSON', 'application/problem+json', things, '{"id": "one"}', 'failed'],
  ['an error in JSON as it should be', 'application/problem+json', things, '{"id": 1}', 'passed'],
  ['JSON of a kind of their own', 'Application/vnd.shop.v2+JSON; charset=utf-8', things, '{}', 'failed'],
  ['such a kind that is no JSON', 'application/hal+json', things, '<a/>', 'failed'],
  ['a text that could be read as JSON', 'text/plain', { type: 'string' }, '{"id": 1}', 'passed'],
  ['a word at the end of its line', 'text/plain', { enum: ['up', 'down'] }, 'up\n', 'passed'],
  ['another word', 'text/plain', { enum: ['up', 'down'] }, 'sideways\n', 'failed'],
])('%s', (_, type, schema, body, verdict) => {
  // Document and answer spell the type alike, so a documented kind is found in each row and the
  // schema decides the rest.
  const responses = { 200: { content: { [type]: { schema } } } }
  const document = { openapi: '3.1.0', paths: { '/a': { get: { responses } } } } as OpenApiDocument
  const answer = { status: 200, headers: { 'Content-Type': type }, body }
  expect(verdictOf(checkAnswer(document, { path: '/a', method: 'get' }, answer))).toBe(verdict)
})

// The same empty body is judged twice. For GET it fails, as a body of a documented kind is
// missing; for HEAD checkAnswer returns before it looks for one.
test('an answer to HEAD has no body, whatever its document says of one', () => {
  const responses = { 200: { content: { 'application/json': { schema: things } } } }
  const document = { openapi: '3.1.0', paths: { '/a': { head: { responses }, get: { responses } } } }
  const answer = { status: 200, headers: { 'Content-Type': 'application/json' }, body: '' }
  const verdict = (method: string) =>
    verdictOf(checkAnswer(document as unknown as OpenApiDocument, { path: '/a', method }, answer))
  expect(['head', 'get'].map(verdict)).toEqual(['passed', 'failed'])
})

// Each entry demands another member, so the verdict tells which one was used: 404 falls to "4XX"
// and needs `code`, 409 has its own entry and needs `clash`, 500 is left to "default" and needs
// `message`.
test.each([
  [404, { code: 1 }, 'passed'],
  [404, { message: 'gone' }, 'failed'],
  [409, { clash: true }, 'passed'],
  [500, { message: 'broken' }, 'passed'],
  [500, { code: 1 }, 'failed'],
])('%i is held to what is said of it, of its kind, or of all others: %j', (status, body, verdict) => {
  const answer = (member: string) => ({
    content: { 'application/json': { schema: { type: 'object', required: [member] } } },
  })
  // That "default" is written first changes nothing: checkAnswer asks for the exact status, then
  // its class, then "default".
  const responses = { default: answer('message'), '4XX': answer('code'), 409: answer('clash') }
  const document = { openapi: '3.1.0', paths: { '/a': { get: { responses } } } } as unknown as OpenApiDocument
  const said = { status, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }
  expect(verdictOf(checkAnswer(document, { path: '/a', method: 'get' }, said))).toBe(verdict)
})

// A header arrives as text and passes if one reading of it fits. "1, 2" is tried as it stands, as
// the items "1" and "2", and as the numbers 1 and 2, of which the last fits. "many" has no reading
// that is an integer. Names are compared in lower case, so `X-COUNT` meets `X-Count`.
test.each<[string, object, Record<string, string>, string]>([
  ['a missing header that has to be there', { required: true }, {}, 'failed'],
  ['a missing header that may be there', { schema: { type: 'integer' } }, {}, 'passed'],
  ['a number', { schema: { type: 'integer' } }, { 'X-COUNT': '12' }, 'passed'],
  ['a word for a number', { schema: { type: 'integer' } }, { 'x-count': 'many' }, 'failed'],
  ['a list', { schema: { type: 'array', items: { type: 'integer' } } }, { 'x-count': '1, 2' }, 'passed'],
  ['members, which nobody here reads', { schema: { type: 'object' } }, { 'x-count': 'a=1' }, 'unchecked'],
])('%s is judged in a header', (_, header, headers, verdict) => {
  // The response describes no content, so the empty body adds no finding and the header alone
  // decides.
  const responses = { 200: { headers: { 'X-Count': header } } }
  const document = { openapi: '3.1.0', paths: { '/a': { get: { responses } } } } as unknown as OpenApiDocument
  const said = { status: 200, headers, body: '' }
  expect(verdictOf(checkAnswer(document, { path: '/a', method: 'get' }, said))).toBe(verdict)
})

// Without any documented code, a status below 400 is accepted and 400 is the first that is not.
test.each([
  [200, 'passed'],
  [399, 'passed'],
  [400, 'failed'],
])('of an operation that names no answers, one with status %i has %s', (status, verdict) => {
  const document = { openapi: '3.1.0', paths: { '/a': { get: {} } } } as unknown as OpenApiDocument
  const said = { status, headers: {}, body: '' }
  expect(verdictOf(checkAnswer(document, { path: '/a', method: 'get' }, said))).toBe(verdict)
})

test.each([
  ['image/png', { 'image/*': {} }, 'passed'],
  ['image/png', { 'text/*': {}, 'application/png': {} }, 'failed'],
  ['application/pdf', { 'image/*': {}, '*/*': {} }, 'passed'],
  // What says most about an answer counts.
  ['text/plain; charset=utf-8', { '*/*': { schema: { enum: ['no'] } }, 'Text/Plain': {} }, 'passed'],
  ['text/plain', { '*/*': {}, 'text/*': { schema: { enum: ['no'] } } }, 'failed'],
])('a body of the kind %s among %j has %s', (type, content, verdict) => {
  const responses = { 200: { content } }
  const document = { openapi: '3.1.0', paths: { '/a': { get: { responses } } } } as unknown as OpenApiDocument
  const said = { status: 200, headers: { 'Content-Type': type }, body: 'yes' }
  expect(verdictOf(checkAnswer(document, { path: '/a', method: 'get' }, said))).toBe(verdict)
})

// "[DONE]" is no JSON and is skipped where the schema wants members. Where the schema has a
// property `data` or `event`, the event with its fields is checked instead of its data. One event
// that does not fit is enough to fail the whole stream.
test.each<[string, string[], object, string]>([
  ['all of which fit', ['{"id": 1}', '{"id": 2}', '[DONE]'], things, 'passed'],
  ['of which the last is wrong', ['{"id": 1}', '{"id": "two"}'], things, 'failed'],
  [
    'described with their fields',
    ['x'],
    { properties: { event: { const: 'tick' }, data: { const: 'x' } } },
    'passed',
  ],
  ['of another name', ['x'], { properties: { event: { const: 'tock' }, data: {} } }, 'failed'],
  ['that are texts', ['up', 'down'], { enum: ['up', 'down'] }, 'passed'],
  ['with a text too many', ['up', 'sideways'], { enum: ['up', 'down'] }, 'failed'],
])('events %s', (_, data, itemSchema, verdict) => {
  const responses = { 200: { content: { 'text/event-stream': { itemSchema } } } }
  const document = { openapi: '3.2.0', paths: { '/a': { get: { responses } } } } as unknown as OpenApiDocument
  // The blank line ends an event. The name "tick" counts only in the rows whose schema describes
  // the fields.
  const body = data.map((each) => `event: tick\ndata: ${each}\n\n`).join('')
  const said = { status: 200, headers: { 'Content-Type': 'text/event-stream' }, body }
  expect(verdictOf(checkAnswer(document, { path: '/a', method: 'get' }, said))).toBe(verdict)
})
