// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import { readyBeside } from '../../documents/import/keep-beside'
import { serveProtocol } from '../../host/protocol/serve-protocol'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { serve } from '../../host/protocol/test/servers'
import { serveSettings } from '../../host/settings/serve-settings'
import { hostForTests } from '../../host/test/host-for-tests'
import { convertSource } from '../../openapi/import/convert-source'
import { openDebugSession } from './open-debug-session'
import { connectPage } from './test/connect-page'

const engine = useEngine()

const script = (listen: string, exec: string) => ({ listen, script: { exec: [exec] } })
const field = (key: string, value: string, more = {}) => ({ key, value, ...more })
const raw = (text: string) => ({ mode: 'raw', raw: text, options: { raw: { language: 'json' } } })

test('requests of a collection go out as it says', async () => {
  const heard: string[] = []
  const url = await serve(async (request, response) => {
    const chunks = await request.toArray()
    const { accept, authorization, signature, cookie } = request.headers
    const headers = [accept, authorization, signature, cookie].filter(Boolean).join(', ')
    heard.push(`${request.method} ${request.url} (${headers}) ${Buffer.concat(chunks)}`)
    response.end('{"id": 7}')
  })
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveSettings(host)
  connectPage(host)

  const order = (name: string, body: string, more = {}) => ({
    name,
    request: { method: 'POST', url: '{{api}}/orders', header: [], body: raw(body), ...more },
  })
  const collection = {
    info: { name: 'Shop' },
    auth: { type: 'bearer', bearer: [field('token', 'abc-123')] },
    variable: [
      field('api', `${url}/v1`),
      field('payload', '{"n": [1]}'),
      field('order', '1'),
      field('sig', 's1'),
    ],
    event: [script('prerequest', 'const step = 1; pm.collectionVariables.set("step", "a b")')],
    item: [
      {
        ...order('Add', '{"n": {{order}}}}'),
        event: [script('test', 'const { id } = pm.response.json(); pm.collectionVariables.set("order", id)')],
      },
      order('Add what is kept', '{{payload}}', {
        header: [field('Signature', '{{sig}}'), field('Cookie', 'a=b')],
      }),
      order('Log in', '{"password": "hunter2-x"}', { auth: { type: 'noauth' } }),
      {
        name: 'Show',
        request: {
          url: {
            raw: '{{api}}/orders/{{order}}/{{step}}?at={{step}}&wsdl',
            query: [
              field('at', '{{step}}'),
              field('wsdl', null as never),
              field('off', '1', { disabled: true }),
            ],
          },
          header: [field('Accept', 'text/x')],
        },
      },
    ],
  }
  const { document, beside } = convertSource('postman', JSON.stringify(collection))
  const keepBeside = await readyBeside(document, beside)
  keepBeside('d')
  for (const { label, path, method } of beside.requests) {
    const session = openDebugSession({ documentId: 'd', path, method }, document)!
    onTestFinished(session.end)
    const named = session.namedRequests().find(({ name }) => name === label)
    if (named) session.choose(named)
    await session.start()
    expect(session.store.getState().error).toBe('')
  }
  expect(heard).toEqual([
    'POST /v1/orders (*/*, Bearer abc-123) {"n": 1}}',
    'POST /v1/orders (*/*, Bearer abc-123, s1, a=b) {"n": [1]}',
    'POST /v1/orders (*/*) {"password": "hunter2-x"}',
    'GET /v1/orders/7/a%20b?at=a%20b&wsdl (text/x, Bearer abc-123) ',
  ])
})

test('path values of version 2.0 and a request that follows no redirect stay what they are', async () => {
  const heard: string[] = []
  const url = await serve((request, response) => {
    heard.push(`${request.method} ${request.url} ${request.headers['content-type']}`)
    response.writeHead(302, { Location: '/elsewhere' }).end()
  })
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveSettings(host)
  connectPage(host)
  const collection = {
    info: { name: 'Old', schema: 'https://schema.getpostman.com/json/collection/v2.0.0/collection.json' },
    protocolProfileBehavior: { followRedirects: false },
    item: [
      {
        name: 'Show',
        request: {
          method: 'GET',
          url: { raw: `${url}/pets/:petId/photos`, variable: [{ id: 'petId', value: 'rex 7' }] },
          header: 'Content-Type: application/json',
        },
      },
      {
        name: 'Follow',
        protocolProfileBehavior: { followRedirects: true, maxRedirects: 1 },
        request: `${url}/start`,
      },
    ],
  }
  const { document, beside } = convertSource('postman', JSON.stringify(collection))
  const keepBeside = await readyBeside(document, beside)
  keepBeside('old')
  for (const { path, method } of beside.requests) {
    const session = openDebugSession({ documentId: 'old', path, method }, document)!
    onTestFinished(session.end)
    await session.start()
  }
  expect(heard).toEqual([
    'GET /pets/rex%207/photos application/json',
    'GET /start undefined',
    'GET /elsewhere undefined',
  ])
})
