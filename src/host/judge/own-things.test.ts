/*
 * Checks which things on a server a test run counts as its own, so that it changes and deletes
 * those and leaves the others alone. Some tests run whole documents through testDocument against
 * small servers that write down the requests they get, and compare those visits. Others feed
 * made-up answers to Records.learn and then ask own, any and cleaners what it remembers. The last
 * one is about a report in which no answer could be judged.
 */
import type { RequestListener, ServerResponse } from 'node:http'
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { serve } from '../protocol/test/servers'
import { testDocument } from '../specprobe/test-document'
import { Records } from './records'

const answers = (status: string) => ({ [status]: { description: '' } })
/**
 * The deletions stand before the POSTs here, so the order of visits that the test expects cannot
 * come from the order of the paths.
 */
const document = {
  openapi: '3.1.0',
  paths: {
    '/shops/{shopId}': { delete: { responses: answers('204') }, get: {} },
    '/shops/{shopId}/pets/{petId}': { delete: { responses: answers('204') } },
    '/shops/{shopId}/pets': { post: { responses: answers('201') } },
    '/shops': { post: { responses: answers('201') } },
  },
} as unknown as OpenApiDocument

test('what a test has made it finds again, and deletes the inner things before those that hold them', async () => {
  const visits: string[] = []
  let pets = 0
  const server = await serve(({ method, url }, response) => {
    visits.push(`${method} ${url}`)
    response.setHeader('Content-Type', 'application/json')
    if (method === 'POST') {
      // It gets its number later; where it is the server knows at once.
      const isPet = url!.endsWith('/pets')
      // The count lets the server object to a wrong order: it goes to 1 here and back to 0 when
      // rex is deleted, and a shop deleted in between would get 409.
      if (isPet) pets++
      // As the id in the body is null, the names ours and rex have to come from the Location
      // header.
      response.writeHead(201, { location: `${url}/${isPet ? 'rex' : 'ours'}` })
      return response.end('{"id": null, "name": "new"}')
    }
    if (method === 'GET') return response.end('{"id": null}')
    if (url!.endsWith('/rex')) pets--
    response.writeHead(pets > 0 ? 409 : 204).end()
  })
  const { steps } = await testDocument(document, { server, wallet: { environment: {} } })
  expect(visits).toEqual([
    ...['POST /shops', 'POST /shops/ours/pets', 'GET /shops/ours'],
    ...['DELETE /shops/ours/pets/rex', 'DELETE /shops/ours'],
  ])
  expect(
    steps.map(({ ref, status }) => `${ref} ${status}`).filter((each) => !each.endsWith('passed')),
  ).toEqual([])
})

test('what a server refuses to make, or had before, is not the test’s own: it is neither changed nor deleted', async () => {
  const visits: string[] = []
  let list: unknown
  const listener = (answer: (response: ServerResponse) => void): RequestListener => {
    return ({ method, url }, response) => {
      if (method !== 'GET') visits.push(`${method} ${url}`)
      response.setHeader('Content-Type', 'application/json')
      if (method === 'POST') answer(response)
      else response.end(JSON.stringify(list))
    }
  }
  const things = {
    openapi: '3.1.0',
    paths: {
      '/things': { post: { responses: { 201: {}, 409: {} } }, get: { responses: answers('200') } },
      '/things/{id}': { put: {}, patch: {}, delete: {} },
    },
  } as unknown as OpenApiDocument
  const named = '{"id": 7}'
  // There are three ways to have no claim: 409 makes learn return at once, 200 counts as old
  // because the document also names 201, and after 201 the identifier 7 turns out to be among what
  // the collection held before. That search goes into nested objects and compares as text, so 7
  // and '7' are the same.
  for (const [status, there, body] of [
    [200, [{ id: 7 }], named],
    // A long list may not show what was there.
    [200, [{ id: 1 }], named],
    [409, [{ id: 7 }], named],
    [201, { data: [{ id: 1 }, { id: 7 }] }, named],
    [201, { _embedded: { things: [{ id: 7 }] } }, named],
    [201, [{ id: '7' }], named],
    // Its address alone tells which one it is.
    [201, [{ id: 7 }], ''],
  ] as const) {
    // The listener reads this variable at each request, so it has to be set before the run.
    list = there
    const server = await serve(
      listener((response) => response.writeHead(status, { location: '/things/7' }).end(body)),
    )
    const { steps } = await testDocument(things, { server, wallet: { environment: {} } })
    const skipped = steps.filter(({ notRun }) => notRun).map(({ method }) => method)
    const story = `after ${status} ${body}, with ${JSON.stringify(list)} there`
    expect(skipped, story).toEqual(['PUT', 'DELETE', 'PATCH'])
    expect(visits.splice(0), story).toEqual(['POST /things'])
  }
})

test('a POST that is not said to make anything may do anything, and stays at home', async () => {
  const visits: string[] = []
  const server = await serve(({ method, url }, response) => {
    visits.push(`${method} ${url}`)
    response.writeHead(201).end()
  })
  // What tells these two apart is the documented status: 201 says that something gets made, 200
  // does not.
  const document = {
    openapi: '3.1.0',
    paths: {
      '/reset': { post: { responses: answers('200') } },
      '/orders': { post: { responses: answers('201') } },
    },
  } as unknown as OpenApiDocument
  const wallet = { environment: {} }
  // The document's own server may be the one that customers use.
  await testDocument({ ...document, servers: [{ url: server }] }, { wallet })
  // Without a server given by the caller, not even the POST that documents 201 is sent.
  expect(visits).toEqual([])
  await testDocument(document, { server, wallet })
  expect(visits).toEqual(['POST /orders'])
})

test('what was made and deleted is not deleted again; what a server kept is', () => {
  const path = '/things/{id}'
  const [post, remove] = [
    { method: 'post', path: '/things', operation: { responses: answers('201') } },
    { method: 'delete', path, operation: { responses: answers('204') } },
  ] as const
  const records = new Records()
  const learn = (placed: typeof post | typeof remove, status: number, body = '') =>
    records.learn(placed as never, { parameters: [] } as never, { status, headers: {}, body } as never)
  const left = () => records.cleaners([post, remove] as never[]).length
  learn(post, 201, '{"id": 7}')
  // A refused deletion leaves the record, since learn returns for a status outside 200 to 299
  // before it forgets anything.
  learn(remove, 409)
  expect(left()).toBe(1)
  learn(remove, 204)
  expect(left()).toBe(0)
})

test.each([
  [201, ['DELETE']],
  [200, []],
])('what a PUT puts where nothing was (%i) is the test’s own, and nothing else', (status, expected) => {
  const records = new Records()
  const placed = (method: string) => ({ method, path: '/things/{id}', operation: {} }) as never
  // With neither body nor Location, the identifier comes from the path parameter that was sent:
  // 'mine'.
  const parameters = [{ in: 'path', name: 'id', value: 'mine' }]
  records.learn(placed('put'), { parameters } as never, { status, headers: {}, body: '' } as never)
  const cleaners = records.cleaners([placed('delete')] as { method: string }[] as never[])
  expect(cleaners.map(({ method }: { method: string }) => method.toUpperCase())).toEqual(expected)
})

// The answer is asked first, if what wraps up the identifier is data, a list index or the like;
// customer is not, so its 3 is passed over. Next comes the last part of the location, decoded and
// without query or fragment: a%20b becomes 'a b'. A list of two, a 303, and a 200 where 201 is
// documented leave no record.
test.each<[unknown, number, string | undefined, string]>([
  [7, 201, undefined, '{"id": 7, "customer": {"id": 3}}'],
  [7, 201, undefined, '{"data": {"id": 7}}'],
  [7, 201, undefined, '[{"id": 7}]'],
  [undefined, 201, undefined, '[{"id": 6}, {"id": 7}]'],
  ['a b', 201, 'https://a.test/things/a%20b/?of=7#top', ''],
  ['a b', 201, '/things/a%20b', '{"customer": {"id": 3}}'],
  [undefined, 201, undefined, '{"customer": {"id": 3}}'],
  [undefined, 303, '/things/7', ''],
  [undefined, 200, undefined, '{"id": 7}'],
])('the test’s own thing is %j after status %i, at %s, with %s', (id, status, location, body) => {
  const records = new Records()
  const headers = location ? { Location: location } : {}
  const post = { method: 'post', path: '/things', operation: { responses: answers('201') } }
  records.learn(post as never, { parameters: [] } as never, { status, headers, body } as never)
  expect(records.own('/things/{id}', 'id')).toEqual(id)
  // The longer path is cut before {id} and so leads to the same collection. No GET was learned, so
  // any has nothing to add to own.
  expect(records.any('/things/{id}/parts', 'id')).toEqual(id)
})

test('where nothing could be judged, nothing has passed', async () => {
  const server = await serve((_, response) => {
    response.writeHead(200, { 'Content-Type': 'application/xml' }).end('<pet/>')
  })
  const content = { 'application/xml': { schema: { type: 'object' } } }
  const pets = { get: { responses: { 200: { description: 'A pet', content } } } }
  const target = { server, wallet: { environment: {} } }
  const report = await testDocument({ openapi: '3.1.0', paths: { '/pets': pets } }, target)
  // The server answers with the documented status, yet the report fails because its one step
  // stayed unchecked.
  expect(report).toMatchObject({ status: 'failed', summary: { total: 1, unchecked: 1 } })
})
