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
