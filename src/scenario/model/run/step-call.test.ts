import { expect, test } from 'vitest'
import { stepCall } from './step-call'

test.each<[querystring: Record<string, unknown>, sent: string]>([
  // A parameter that is the query as a whole, as a text or in its members.
  [{ search: 'state=open&sort={{sort}}' }, 'state=open&sort=-date'],
  [{ search: { state: 'open', sort: '{{sort}}' } }, 'state=open&sort=-date'],
  // Or the members themselves.
  [{ state: 'open', page: 2, q: 'big red' }, 'state=open&page=2&q=big+red'],
  [{ search: 'filter={"a":1}' }, 'filter=%7B"a":1%7D'],
])('a step asks with the query %j', (querystring, sent) => {
  const { call } = stepCall({
    step: { ref: 'GET /orders', name: 'Search', request: { values: { querystring } } },
    document: { paths: { '/orders': { get: { parameters: [{ name: 'search', in: 'querystring' }] } } } },
    config: { timeout: 1000, requester: {} },
    variables: { sort: '-date' },
  })
  expect(call.values?.querystring).toBe(sent)
})

function callOf(values: object, operation: object = {}, variables: Record<string, string> = {}) {
  const { call } = stepCall({
    step: { ref: 'GET /orders/{id}', name: 'Read', request: { values } },
    document: { paths: { '/orders/{id}': { get: operation } } },
    config: { timeout: 1000, requester: {}, serverUrl: 'https://a.test' },
    variables,
  })
  return call
}

test('an order may have the number 0, but never none', () => {
  expect(callOf({ path: { id: 0 } }).values?.path).toEqual({ id: 0 })
  expect(() => callOf({ path: { id: '{{id}}' } }, {}, { id: '' })).toThrow('"id" is empty')
})

test('the server that was chosen is what {{baseUrl}} says, unless somebody has given that a value', () => {
  const values = { path: { id: 1 }, header: { Origin: '{{baseUrl}}' } }
  expect(callOf(values).values?.header).toMatchObject({ Origin: 'https://a.test' })
  expect(callOf(values, {}, { baseUrl: 'https://b.test' }).values?.header).toMatchObject({
    Origin: 'https://b.test',
  })
})

test.each([
  ['200', undefined],
  ['302', false],
  ['3XX', false],
  ['307', false],
])('where %s is documented, redirects are followed: %s', (code, follows) => {
  const { settings } = callOf({ path: { id: 1 } }, { responses: { [code]: { description: '' } } })
  expect(settings?.followRedirects).toBe(follows)
})

test('an empty cell is a text, and no number; where a number is needed somebody has to give one', () => {
  const query = { page: '{{page}}', word: '{{word}}', any: '{{any}}' }
  const parameters = [
    { name: 'page', in: 'query', schema: { type: 'integer' } },
    { name: 'word', in: 'query', schema: { type: 'string' } },
    { name: 'any', in: 'query' },
  ]
  const cells = { page: '', word: '', any: '' }
  const sent = (more: object = {}) =>
    callOf(
      { path: { id: 1 }, query },
      { parameters: [{ ...parameters[0], ...more }, ...parameters.slice(1)] },
      cells,
    )
  expect(sent().values?.query).toEqual({ word: '', any: '' })
  expect(() => sent({ required: true })).toThrow('"page" is empty')
})

test('a kind of answer that the plan names is asked for alone, however it is written', () => {
  const header = { accept: 'text/csv' }
  expect(callOf({ path: { id: 1 }, header }).values?.header).toEqual(header)
})
