/*
 * Runs contract tests through the agent's tools against small local servers. Most of these note
 * the requests they get, so that the notes show what was sent, in which order and to whom. The
 * tests cover the cleaning up after a run, operations with a server of their own, and results that
 * need more than one call.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { useEngine } from '../protocol/test/engine-for-tests'
import { serve } from '../protocol/test/servers'
import { agentTools, written } from './test/agent-tools'
import { usualSeconds } from './tool'

const engine = useEngine()

test('what a contract test has made goes again, also when its time was over before', async () => {
  const over = new AbortController()
  const { timeout } = AbortSignal
  const clock = vi.spyOn(AbortSignal, 'timeout')
  // Only the timeout of usualSeconds is replaced, by a signal that the server below can abort.
  // Others keep their real clock, and the test need not wait for the time to run out.
  clock.mockImplementation((ms) => (ms === usualSeconds * 1000 ? over.signal : timeout(ms)))
  onTestFinished(() => clock.mockRestore())
  const heard: string[] = []
  const url = await serve(({ method, url }, response) => {
    heard.push(`${method} ${url}`)
    // Nobody gets an answer to this.
    if (method === 'GET') over.abort()
    // The id of this answer fills the path of the GET and of the DELETE, which is why both go to
    // /pets/7.
    if (method === 'POST') response.writeHead(201, { 'Content-Type': 'application/json' }).end('{"id":7}')
    if (method === 'DELETE') response.writeHead(204).end()
  })
  const responses = (status: number) => ({ responses: { [status]: { description: '' } } })
  const document = {
    openapi: '3.1.0',
    info: { title: 'Shop', version: '1' },
    paths: {
      '/pets': { post: responses(201) },
      '/pets/{id}': {
        parameters: [{ name: 'id', in: 'path', required: true, schema: { type: 'integer' } }],
        get: responses(200),
        delete: responses(204),
      },
    },
  }
  const call = await agentTools(engine, written(document), url)
  const refs = ['POST /pets', 'GET /pets/{id}']
  const told = JSON.parse(await call('run_contract_tests', { refs }))
  // The POST passed, and the GET during which the time ran out counts as failed. The DELETE was in
  // neither refs nor these counts, yet it was sent after the abort.
  expect(told).toMatchObject({ passed: 1, failed: 1, stopped: expect.any(String) })
  expect(heard).toEqual(['POST /pets', 'GET /pets/7', 'DELETE /pets/7'])
})

test('what belongs to something else goes before that', async () => {
  const heard: string[] = []
  const url = await serve(({ method, url }, response) => {
    heard.push(`${method} ${url}`)
    response.setHeader('Content-Type', 'application/json')
    // Shop and pet get the same id, a string this time, so /shops/x7/pets/x7 has both of its
    // parameters from earlier answers.
    if (method === 'POST') response.writeHead(201).end('{"id":"x7"}')
    else response.writeHead(204).end()
  })
  const made = { post: { responses: { 201: { description: '' } } } }
  const gone = { delete: { responses: { 204: { description: '' } } } }
  // No path declares its parameters: their names stand in the braces alone.
  const paths = {
    '/shops': made,
    '/shops/{shopId}': gone,
    '/shops/{shopId}/pets': made,
    '/shops/{shopId}/pets/{petId}': gone,
  }
  const call = await agentTools(
    engine,
    written({ openapi: '3.1.0', info: { title: '', version: '1' }, paths }),
    url,
  )
  await call('run_contract_tests', { refs: ['POST /shops', 'POST /shops/{shopId}/pets'] })
  // The deletions run in the reverse order of the creations, because a pet's address needs its
  // shop to be there still.
  expect(heard).toEqual([
    'POST /shops',
    'POST /shops/x7/pets',
    'DELETE /shops/x7/pets/x7',
    'DELETE /shops/x7',
  ])
})

test('an operation that has a server of its own is tested there', async () => {
  const heard: string[] = []
  const hears = (name: string) =>
    serve(({ url }, response) => {
      // The name before the path tells which server was asked, as in "shop/orders".
      heard.push(`${name}${url}`)
      response.end()
    })
  const [url, files] = [await hears('shop'), await hears('files')]
  const responses = { 200: { description: '' } }
  const paths = {
    '/orders': { get: { responses } },
    '/pictures': { get: { responses, servers: [{ url: files }] } },
  }
  const document = { openapi: '3.1.0', info: { title: '', version: '1' }, servers: [{ url }], paths }
  const call = await agentTools(engine, written(document), url)
  await call('run_contract_tests')
  await call('detect_drift')
  // Each operation is there twice, once from the contract tests and once from detect_drift.
  // Sorting leaves the order of the requests out of the comparison.
  expect(heard.sort()).toEqual(['files/pictures', 'files/pictures', 'shop/orders', 'shop/orders'])
})

test('an agent that tests more than there is room for is told where to go on', async () => {
  const url = await serve((_, response) => response.end())
  // Of 55 operations the first call tests 50 and answers where to go on. A call from 50 tests the
  // other five, and the missing next tells that nothing is left.
  const paths = Object.fromEntries(
    Array.from({ length: 55 }, (_, index) => [
      `/p${index}`,
      { get: { responses: { 200: { description: '' } } } },
    ]),
  )
  const call = await agentTools(
    engine,
    written({ openapi: '3.1.0', info: { title: '', version: '1' }, paths }),
    url,
  )
  const first = JSON.parse(await call('run_contract_tests'))
  expect(first).toMatchObject({ total: 55, passed: 50, next: 50 })
  const last = JSON.parse(await call('run_contract_tests', { from: first.next }))
  expect([last.passed, last.next]).toEqual([5, undefined])
})
