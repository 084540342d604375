/*
 * Checks how a tried request is turned into an operation of the document: what is picked goes in,
 * while tried values, secrets and other people's changes are treated by their own rules. Most
 * cases go through a helper that wraps updatedOperation with everything switched off, so each
 * names only what differs. The remaining ones cover a 2.0 document, numbers that lose digits and
 * the naming of secrets by withSettings.
 */
import { expect, test } from 'vitest'
import type { Operation } from '../../openapi/document'
import { wholeOf } from '../../openapi/reading/whole-document'
import { operationRequest } from '../../request/model/operation-request'
import { withSettings } from './sent-settings'
import { inexactNumber, type SpecUpdate, updatedOperation } from './updated-operation'

const limit = { name: 'limit', in: 'query', schema: { type: 'integer' } }
const doc = {
  paths: { '/pets': {} },
  components: {
    parameters: { limit },
    requestBodies: {
      Pet: { required: true, content: { 'application/json': { schema: { type: 'object' } } } },
    },
  },
}
/**
 * Puts the operation at POST /pets of a document with shared components. The request has the limit
 * parameter unless the third argument, which is spread last, overrides it.
 */
function update(op: Operation, choice: Partial<SpecUpdate>, request = {}, secrets: string[] = []) {
  const document = { ...doc, paths: { '/pets': { post: op } } }
  return updatedOperation(
    { doc: document, op },
    { path: '/pets', method: 'post' },
    { url: '', parameters: [limit], values: {}, body: '', bodyType: 'application/json', ...request },
    { summary: '', parameters: false, bodyExample: false, ...choice },
    secrets,
  )
}

test('only what is picked changes; the debugged request itself stays out', () => {
  const op = { 'x-korrindal-request': {}, summary: 'Add', operationId: 'add' }
  expect(update(op, { summary: 'Add' })).toEqual({ summary: 'Add', operationId: 'add' })
  // The helper's default summary is empty, which removes the member instead of writing an empty
  // one.
  expect(update(op, {})).toEqual({ operationId: 'add' })
})

test('parameters keep their references, and new ones come without the values that were tried', () => {
  const parameters = [{ $ref: '#/components/parameters/limit' }]
  const tried = { name: 'page', in: 'query', example: 3 }
  expect(update({ parameters }, { parameters: true }, { parameters: [limit, tried] })?.parameters).toEqual([
    ...parameters,
    { name: 'page', in: 'query' },
  ])
  // A request without parameters adds no empty list to an operation that had none, and the next
  // line shows that an existing empty list is kept.
  expect(update({}, { parameters: true }, { parameters: [] })).toEqual({})
  expect(update({ parameters: [] }, { parameters: true }, { parameters: [] })).toEqual({ parameters: [] })
})

test('parameters that others have added or changed since stay as they are', () => {
  const [mine, theirs, gone] = ['mine', 'theirs', 'gone'].map((name) => ({ name, in: 'query' }))
  // The state both sides started from: limit and gone. Since then the user has dropped gone and
  // added mine, while the document has changed limit and gained theirs. The merge keeps both sets
  // of changes.
  const documented = { summary: '', method: 'POST', body: '', bodyType: '', parameters: [limit, gone!] }
  const changed = { ...limit, required: true }
  const request = { parameters: [limit, mine], documented }
  expect(
    update({ parameters: [changed, theirs!, gone!] }, { parameters: true }, request)?.parameters,
  ).toEqual([changed, mine, theirs])
})

test('a body becomes an example without secrets, beside what its media type says already or the body itself tells', () => {
  // Secrets are recognised by member name at any depth shown here: apiKey goes from the top,
  // access_token from inside a, which remains as an empty object.
  const body = '{"name":1,"apiKey":2,"a":{"access_token":3}}'
  const shared = { requestBody: { $ref: '#/components/requestBodies/Pet' } }
  expect(update(shared, { bodyExample: true }, { body })?.requestBody).toEqual({
    required: true,
    content: { 'application/json': { schema: { type: 'object' }, example: { name: 1, a: {} } } },
  })
  // Here no name gives the secret away. It is found by its value and replaced within the text,
  // which otherwise stays.
  const typed = { body: '{"note": "ask for violet harbour"}' }
  expect(update({}, { bodyExample: true }, typed, ['violet harbour'])?.requestBody).toMatchObject({
    content: { 'application/json': { example: { note: 'ask for [redacted]' } } },
  })
  // The trailing space lets one object literal hold two tag entries. Trimming makes them rows with
  // the same key but different ids, which must come out as a list.
  const fields = Object.entries({ name: 'Rex', tag: 'a', 'tag ': 'b' })
  const form = JSON.stringify(
    fields.map(([key, value]) => ({ id: key, key: key.trim(), value, enabled: true })),
  )
  const type = 'application/x-www-form-urlencoded'
  expect(update({}, { bodyExample: true }, { body: form, bodyType: type })?.requestBody).toEqual({
    content: {
      [type]: {
        schema: {
          type: 'object',
          properties: { name: { type: 'string' }, tag: { type: 'array', items: { type: 'string' } } },
        },
        example: { name: 'Rex', tag: ['a', 'b'] },
      },
    },
  })
  // A row for a file adds a binary property to the schema but no value, so a form of files alone
  // gets no example at all.
  const upload = JSON.stringify([{ id: '1', key: 'cover', value: '', enabled: true, file: true }])
  const ofFiles = { body: upload, bodyType: 'multipart/form-data' }
  expect(update({}, { bodyExample: true }, ofFiles)?.requestBody).toEqual({
    content: {
      'multipart/form-data': {
        schema: { type: 'object', properties: { cover: { type: 'string', format: 'binary' } } },
      },
    },
  })
  expect(update({}, { bodyExample: true }, { body: '{' })).toBeUndefined()
})

test('an example of a body stays valid in a 2.0 document, and comes back', () => {
  const op = { parameters: [{ name: 'pet', in: 'body', schema: { type: 'object' } }] }
  const document = (post: Operation) => ({ swagger: '2.0', paths: { '/pets': { post } } })
  const place = { path: '/pets', method: 'post' }
  const request = {
    url: '',
    parameters: [],
    values: {},
    body: '{"name": "Rex"}',
    bodyType: 'application/json',
  }
  const choice = { summary: '', parameters: false, bodyExample: true }
  const updated = updatedOperation({ doc: document(op), op }, place, request, choice)!
  // The example has to land in the body parameter: a requestBody would not be valid in 2.0.
  // Reading the request back then proves that it is found there.
  expect(Object.keys(updated)).toEqual(['parameters'])
  expect(JSON.parse(operationRequest(wholeOf(document(updated)), place)!.body)).toEqual({
    name: 'Rex',
  })
})

// The first number is 2^53 + 1, which JavaScript reads as 9007199254740992. In the last row the
// long digits stand in strings, even after an escaped quote, or are exact, and 1.50 is too short
// to count although it prints as 1.5.
test.each([
  ['{"id": 9007199254740993, "name": "x"}', '9007199254740993'],
  ['[0.1234567890123456789]', '0.1234567890123456789'],
  ['{"id": "9007199254740993", "\\"9007199254740993": [1e3, 1.50, -9007199254740991]}', undefined],
])('%s would lose digits: %s', (json, number) => {
  expect(inexactNumber(json)).toBe(number)
})

test('a new password keeps the name of its variable, unless the old one is still sent elsewhere', () => {
  const message = (password: string) => ({ messages: [{ name: 'A', body: JSON.stringify({ password }) }] })
  const shared = (written: object, edited: object) => {
    const writer = {
      secrets: new Map([['old-one', 'password']]),
      // The name counts as taken, so the new password can get it only by inheriting it from the
      // written message.
      isTaken: (name: string) => name === 'password',
    }
    return withSettings({ 'x-websocket': written }, 'x-websocket', { ...edited }, writer)['x-websocket']
  }
  const written = message('{{password}}')
  expect(shared(written, message('new-one'))).toEqual({
    messages: [{ name: 'A', body: '{\n  "password": "{{password}}"\n}' }],
  })
  // The header still sends the old password under that name, so the message must not reuse it. A
  // body is JSON text within JSON, hence the escaped quote in the pattern, which the header's own
  // value does not match.
  const headers = { 'X-Say': '{{password}}' }
  expect(JSON.stringify(shared({ ...written, headers }, message('new-one')))).not.toContain('\\"{{password}}')
})
