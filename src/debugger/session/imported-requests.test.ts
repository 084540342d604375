// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import { importEnvironment } from '../../documents/environment/change-variables'
import { choseEnvironment } from '../../documents/environment/choose-environment'
import { readyBeside } from '../../documents/import/keep-beside'
import { useVariablesStore } from '../../documents/variables/variables-store'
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
/**
 * Variables, headers, query parameters, form fields and auth entries of a collection share this
 * shape; `more` adds marks such as `disabled`.
 */
const field = (key: string, value: string, more = {}) => ({ key, value, ...more })
const raw = (text: string) => ({ mode: 'raw', raw: text, options: { raw: { language: 'json' } } })

// Runs a converted collection against a local server and compares what arrives there. The requests
// depend on each other through collection variables, so they must be sent in order, each finished
// before the next.
test('requests of a collection go out as it says', async () => {
  const heard: string[] = []
  const url = await serve(async (request, response) => {
    const chunks = await request.toArray()
    const { accept, authorization, signature, cookie } = request.headers
    // Headers that were not sent drop out, so an expected line lists just those that arrived.
    const headers = [accept, authorization, signature, cookie].filter(Boolean).join(', ')
    heard.push(`${request.method} ${request.url} (${headers}) ${Buffer.concat(chunks)}`)
    // The script of "Add" reads this id and stores it as `order`, which turns the path of "Show"
    // from `/orders/1` into `/orders/7`.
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
  // `order` starts at 1 and `step` is set by the script that runs before a request. In the body of
  // "Add", the first two closing braces end the variable and two are left, so `{"n": 1}}` goes out
  // although it is not valid JSON.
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
            raw: '{{api}}/orders/{{order}}/{{step}}?at={{step}}&wsdl&signature={{step}}',
            query: [
              field('at', '{{step}}'),
              field('wsdl', null as never),
              field('signature', '{{step}}'),
              field('off', '1', { disabled: true }),
            ],
          },
          header: [field('Accept', 'text/x')],
          body: { ...raw('{"off": 1}'), disabled: true },
        },
      },
      {
        name: 'Look in',
        request: { url: '{{api}}/admin', auth: { type: 'bearer', bearer: [field('token', 'of-admin-1')] } },
      },
    ],
  }
  const { document, beside } = convertSource('postman', JSON.stringify(collection))
  // What the document itself does not hold is kept under an id, and the sessions below must be
  // opened with that same id to find it.
  const keepBeside = await readyBeside(document, beside)
  keepBeside('d')
  for (const { label, path, method } of beside.requests) {
    const session = openDebugSession({ documentId: 'd', path, method }, document)!
    onTestFinished(session.end)
    // The three POST requests to `/orders` share one path and method, hence one operation. Their
    // name is what tells them apart, and choosing it loads the right body and headers.
    const named = session.namedRequests().find(({ name }) => name === label)
    if (named) session.choose(named)
    await session.start()
    expect(session.store.getState().error).toBe('')
  }
  // The request without auth carries no token, and "Look in" has its own instead of the
  // collection's. In "Show", `wsdl` has a null value and keeps no equals sign, while the disabled
  // parameter and the disabled body are left out.
  expect(heard).toEqual([
    'POST /v1/orders (*/*, Bearer abc-123) {"n": 1}}',
    'POST /v1/orders (*/*, Bearer abc-123, s1, a=b) {"n": [1]}',
    'POST /v1/orders (*/*) {"password": "hunter2-x"}',
    'GET /v1/orders/7/a%20b?at=a%20b&wsdl&signature=a%20b (text/x, Bearer abc-123) ',
    'GET /v1/admin (*/*, Bearer of-admin-1) ',
  ])
})

test('path values of version 2.0 and a request that follows no redirect stay what they are', async () => {
  const heard: string[] = []
  // Every path answers with a redirect, `/elsewhere` too, so the number of lines heard shows how
  // many redirects were followed.
  const url = await serve((request, response) => {
    heard.push(`${request.method} ${request.url} ${request.headers['content-type']}`)
    response.writeHead(302, { Location: '/elsewhere' }).end()
  })
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveSettings(host)
  connectPage(host)
  // Version 2.0 names a path variable by `id`, where the other collections here use `key`.
  const places = Object.entries({ petId: 'rex 7', no: '3' }).map(([id, value]) => ({ id, value }))
  // Also covers the short forms: headers as one string and a request that is just its address.
  // "Follow" overrides the collection's ban on redirects, for one step.
  const collection = {
    info: { name: 'Old', schema: 'https://schema.getpostman.com/json/collection/v2.0.0/collection.json' },
    protocolProfileBehavior: { followRedirects: false },
    item: [
      {
        name: 'Show',
        request: {
          method: 'GET',
          url: { raw: `${url}/pets/:petId/photos/:no.json`, variable: places },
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
  // Errors are not looked at here; what the server heard decides the test.
  for (const { path, method } of beside.requests) {
    const session = openDebugSession({ documentId: 'old', path, method }, document)!
    onTestFinished(session.end)
    await session.start()
  }
  // `:no.json` ends its variable before the dot and gives `3.json`. "Show" stops at its first
  // answer, whereas "Follow" goes on to `/elsewhere` and no further.
  expect(heard).toEqual([
    'GET /pets/rex%207/photos/3.json application/json',
    'GET /start undefined',
    'GET /elsewhere undefined',
  ])
})

/** Whatever a key may hold, in every place where collections have keys. */
const key = `a+b&c=d%41#e/f?g"h\\i'j<k>é`

// Sends one awkward key by nine ways, and the server decodes each by the rules of its place. A
// missing or doubled encoding would therefore change the recorded text.
test('secrets of a collection arrive as they are, whatever marks they hold', async () => {
  const heard: string[] = []
  const url = await serve(async (request, response) => {
    const { authorization, cookie, 'x-api-key': header, 'content-type': type = '' } = request.headers
    // A `Response` with the request's content type lets `formData()` parse both kinds of form, the
    // multipart boundary being part of that type.
    const body = await new Response(Buffer.concat(await request.toArray()), {
      headers: { 'content-type': type },
    })
    const read = /form/.test(type) ? String((await body.formData()).get('client_secret')) : await body.text()
    // `searchParams` reads a bare plus as a space, so the key comes back whole only if its plus
    // was sent as `%2B`.
    const query = new URL(String(request.url), url).searchParams.get('api_key')
    heard.push(
      [request.method, type.split(';')[0], query, header, authorization, cookie, read]
        .filter(Boolean)
        .join(' '),
    )
    response.end('{}')
  })
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveSettings(host)
  connectPage(host)
  // Used where the key stands in a header as it is. Basic keeps the `é`, since base64 leaves only
  // ASCII characters.
  const ascii = key.replace('é', '')
  const pairs = [field('client_secret', key), field('off', '1', { disabled: true })]
  // The query field, the JSON body and the raw pairs are already encoded in the collection and
  // must not be encoded again. The form fields and the API key hold the plain text, whose encoding
  // is left to the sending.
  const item = [
    ['query', { url: { raw: '{{api}}/a', query: [field('api_key', encodeURIComponent(key))] } }],
    [
      'header',
      { url: '{{api}}/b', header: [field('X-Api-Key', ascii), field('Content-Type', 'application/json')] },
    ],
    ['json', { method: 'POST', url: '{{api}}/c', body: raw(JSON.stringify({ password: key })) }],
    ['pairs', { method: 'POST', url: '{{api}}/d', body: { mode: 'urlencoded', urlencoded: pairs } }],
    ['parts', { method: 'POST', url: '{{api}}/e', body: { mode: 'formdata', formdata: pairs } }],
    [
      'raw pairs',
      {
        method: 'POST',
        url: '{{api}}/f',
        header: 'Content-Type: application/x-www-form-urlencoded',
        body: { mode: 'raw', raw: `${new URLSearchParams({ client_secret: key })}` },
      },
    ],
    [
      'basic',
      { url: '{{api}}/g', auth: { type: 'basic', basic: [field('username', 'me'), field('password', key)] } },
    ],
    ['bearer', { url: '{{api}}/h', auth: { type: 'bearer', bearer: [field('token', ascii)] } }],
    [
      'api key',
      {
        url: '{{api}}/i',
        auth: {
          type: 'apikey',
          apikey: [field('key', 'api_key'), field('value', key), field('in', 'query')],
        },
      },
    ],
  ].map(([name, request]) => ({ name, request }))
  const collection = { info: { name: 'Keys' }, variable: [field('api', url)], item }
  const { document, beside } = convertSource('postman', JSON.stringify(collection))
  // The plain key must not end up in the converted document; it travels in `beside` and reaches
  // the session through `keepBeside`.
  expect(JSON.stringify(document)).not.toContain('a+b')
  const keepBeside = await readyBeside(document, beside)
  keepBeside('keys')
  for (const { path, method, label } of beside.requests) {
    const session = openDebugSession({ documentId: 'keys', path, method }, document)!
    onTestFinished(session.end)
    await session.start()
    // A soft expectation lets the remaining requests run, and the label tells which of them
    // failed.
    expect.soft(session.store.getState().error, label).toBe('')
  }
  const form = 'application/x-www-form-urlencoded'
  expect(heard).toEqual([
    `GET ${key}`,
    `GET application/json ${ascii}`,
    `POST application/json ${JSON.stringify({ password: key })}`,
    `POST ${form} ${key}`,
    `POST multipart/form-data ${key}`,
    `POST ${form} ${key}`,
    `GET Basic ${Buffer.from(`me:${key}`).toString('base64')}`,
    `GET Bearer ${ascii}`,
    `GET ${key}`,
  ])
})

// The collection defines no variables of its own, so the host, path, query, header, body and token
// all have to be filled from the imported environment.
test('a collection goes where its environment says, with the values that it has there', async () => {
  const heard: string[] = []
  const url = await serve(async (request, response) => {
    const { authorization, 'x-shop': shop } = request.headers
    const body = String(Buffer.concat(await request.toArray()))
    heard.push([request.method, request.url, authorization, shop, body].filter(Boolean).join(' '))
    response.end('{}')
  })
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveSettings(host)
  connectPage(host)
  const item = [
    {
      name: 'Show',
      request: { url: '{{host}}/v1/pets/{{pet}}?q={{words}}&page=1', header: [field('X-Shop', '{{words}}')] },
    },
    {
      name: 'Add',
      request: {
        method: 'POST',
        url: '{{host}}/v1/pets',
        body: raw('{"name": "{{words}}", "n": {{count}}}'),
      },
    },
  ]
  const auth = { type: 'bearer', bearer: [field('token', '{{token}}')] }
  const { document, beside } = convertSource('postman', JSON.stringify({ info: { name: 'Env' }, auth, item }))
  const keepBeside = await readyBeside(document, beside)
  keepBeside('env')
  // The words contain a space, an ampersand and quotes, which each place has to treat in its own
  // way.
  const values = Object.entries({
    host: url,
    pet: 'rex 7',
    words: 'salt & "pepper"',
    count: '3',
    token: 'a+b=&c',
  })
  const environment = {
    name: 'Mine',
    _postman_variable_scope: 'environment',
    values: values.map(([name, value]) => field(name, value, { enabled: true })),
  }
  const { id } = importEnvironment(JSON.stringify(environment))
  useVariablesStore.setState({ activeServerId: id })
  // Notes the environment as the choice for this document, as `sendTo` does when a user picks one;
  // making it active in the store is a separate step.
  choseEnvironment('env', id)
  for (const { path, method } of beside.requests) {
    const session = openDebugSession({ documentId: 'env', path, method }, document)!
    onTestFinished(session.end)
    await session.start()
    expect.soft(session.store.getState().error).toBe('')
  }
  // The same words are percent-encoded in the query, unchanged in the header and escaped within
  // the JSON string. `{{count}}` has no quotes around it in the template, so the text "3" arrives
  // as a number.
  expect(heard).toEqual([
    'GET /v1/pets/rex%207?q=salt%20%26%20%22pepper%22&page=1 Bearer a+b=&c salt & "pepper"',
    'POST /v1/pets Bearer a+b=&c {"name": "salt & \\"pepper\\"", "n": 3}',
  ])
})
