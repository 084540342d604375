/*
 * Runs small plans against local servers and checks three accounts of each run against one
 * another: the requests a server heard, the events that were told and the report at the end.
 * Several tests share `startShop` and the steps `login`, `order` and `read`, which form a chain:
 * the token from the first and the order id from the second travel on as variables. The other
 * tests that need an answer start a server of their own that gives one special reply. A log has
 * only what really went out, so a missing line proves that a step sent nothing.
 */
import type { RequestListener } from 'node:http'
import { expect, test } from 'vitest'
import type { Operation } from '../../openapi/document'
import type { ScenarioStep } from '../../scenario/model/plan/scenario-plan'
import type { RunConfig } from '../../scenario/model/run/run-config'
import { useEngine } from '../protocol/test/engine-for-tests'
import { bodyOf, serve, serveSecurely } from '../protocol/test/servers'
import { openScenarios } from './test/open-scenarios'

const engine = useEngine()

/** A shop that asks for a token. `log` has a line for each request. */
async function startShop() {
  const log: string[] = []
  const answer: RequestListener = async (request, response) => {
    const { method, url, headers } = request
    const body = String(await bodyOf(request))
    // `filter(Boolean)` drops a missing header and an empty body, so a GET without a body logs as
    // `GET /orders/7 Bearer abc`, with no space at its end.
    log.push([method, url, headers.authorization, body].filter(Boolean).join(' '))
    response.setHeader('Content-Type', 'application/json')
    // Answered before the token is looked at, as nobody has one yet when logging in.
    if (url === '/login') return response.end('{"data":{"token":"abc"}}')
    // Only the status changes. The JSON below goes out with a 401 as well, so a step without a
    // token still has a body to extract from.
    if (headers.authorization !== 'Bearer abc') response.statusCode = 401
    // Without a `sku` in the body, the last part of the path takes its place: `/orders/1-a` is
    // answered with the sku `1-a`. A `quantity` that is undefined is left out of the answer by
    // `JSON.stringify`.
    const { quantity, sku = url?.split('/').at(-1) } = body ? JSON.parse(body) : {}
    response.end(JSON.stringify({ id: 7, sku, quantity }))
  }
  return { url: await serve(answer), log }
}

/**
 * The schema decides how a filled-in text goes out: `quantity` is an integer, so the variable
 * `'3'` is sent as the number 3, while `sku` stays a string.
 */
const shop = {
  'POST /login': {},
  'POST /orders': {
    requestBody: {
      content: {
        'application/json': {
          schema: { properties: { sku: { type: 'string' }, quantity: { type: 'integer' } } },
        },
      },
    },
  },
  'GET /orders/{id}': { parameters: [{ name: 'id', in: 'path', required: true }] },
}
/**
 * Needs the variable `user` and leaves `token` behind, which has the value `abc` when `startShop`
 * answers.
 */
const login: ScenarioStep = {
  ref: 'POST /login',
  name: 'Log in',
  request: {
    values: { body: { user: '{{ user }}' } },
    extract: [{ name: 'token', from: 'body', path: '$.data.token' }],
    assertions: [{ name: 'Status is 200', assert: 'status', value: 200 }],
  },
}
/**
 * Works only where `token` is known, either from `login` or from the variables of the plan itself.
 */
const header = { Authorization: 'Bearer {{token}}' }
/**
 * The id comes back as the number 7 and is kept as the text `'7'`, which `read` then puts into its
 * path.
 */
const order: ScenarioStep = {
  ref: 'POST /orders',
  name: 'Order',
  request: {
    values: { header, body: { sku: '{{sku}}', quantity: '{{quantity}}' } },
    extract: [{ name: 'orderId', from: 'body', path: '$.id' }],
  },
}
/**
 * The assertion compares the number 7 of the answer with the text `'7'` of the variable, and
 * passes.
 */
const read: ScenarioStep = {
  ref: 'GET /orders/{id}',
  name: 'Read it back',
  request: {
    values: { header, path: { id: '{{orderId}}' } },
    assertions: [{ name: 'It is the order', assert: 'jsonPath', path: '$.id', equals: '{{orderId}}' }],
  },
}

test('names of any letters, values that hold names, and values that are made up', async () => {
  const { url, log } = await startShop()
  const { run } = openScenarios(engine)
  const body = { user: '{{First name}} {{ größe }}', id: '{{$guid}}', at: '{{$timestamp}}' }
  // Names are followed through values: `baseUrl` leads to `root` and on to the address, and `First
  // name` becomes `xl!` by way of `größe`. Spaces inside the braces don't count, but the one
  // within `First name` belongs to the name.
  const { steps } = await run(shop, {
    variables: { baseUrl: '{{root}}', root: url, 'First name': '{{größe}}!', größe: 'xl' },
    steps: [
      { ref: 'POST /login', request: { values: { body } } },
      { ref: 'POST /login', request: { values: { body: { user: '{{nobody}}' } } } },
    ],
  })
  // One line for two steps: the second one fails on its unknown variable before anything is sent.
  // Ten digits mean that the timestamp counts seconds, not milliseconds.
  expect(log).toEqual([expect.stringMatching(/"user":"xl! xl","id":"[\da-f-]{36}","at":"\d{10}"/)])
  expect(steps[1]!.error).toBe('Variable nobody is not defined.')
})

test('what a server answers means what it says, braces included', async () => {
  const heard: string[] = []
  const url = await serve(async (request, response) => {
    heard.push(String(await bodyOf(request)))
    // `secret` is a variable of the plan too, so a token that was filled in a second time would
    // reach the next request as `s3`. The answer has no content type, and the token is found in it
    // nevertheless.
    response.end('{"data":{"token":"{{secret}}"}}')
  })
  const { run } = openScenarios(engine)
  await run(shop, {
    variables: { baseUrl: url, secret: 's3', user: 'ana' },
    steps: [login, { ref: 'POST /login', request: { values: { body: { again: '{{token}}' } } } }].map(
      (step) => ({ ...step, request: { ...step.request, assertions: [] } }),
    ),
  })
  // The last body is that of the second step. The first one was `{"user":"ana"}`.
  expect(heard.at(-1)).toBe('{"again":"{{secret}}"}')
})

test('what one step gets, the next ones use; events come in order and before the report', async () => {
  const { url, log } = await startShop()
  const { run, story } = openScenarios(engine)
  // The quotes in `user` must be escaped after the value is filled in. Put into finished JSON text
  // as they are, they would break the body.
  const report = await run(shop, {
    variables: { baseUrl: url, user: 'ana "a"', sku: 'x1', quantity: '3' },
    steps: [login, order, read],
  })
  expect(log).toEqual([
    'POST /login {"user":"ana \\"a\\""}',
    'POST /orders Bearer abc {"sku":"x1","quantity":3}',
    'GET /orders/7 Bearer abc',
  ])
  // The number is the index of the step, counted from 0. `story` is read as soon as the run has
  // returned, so `scenario:finish` must have been told by then.
  expect(story()).toEqual([
    'scenario:start',
    'step:start 0',
    'step:finish 0 passed',
    'step:start 1',
    'step:finish 1 passed',
    'step:start 2',
    'step:finish 2 passed',
    'scenario:finish passed',
  ])
  // `passRate` is a percentage. Both variables were extracted on the way, and the number 7 appears
  // here as text.
  expect(report).toMatchObject({
    status: 'passed',
    summary: { total: 3, passed: 3, failed: 0, errors: 0, skipped: 0, passRate: 100 },
    variables: { token: 'abc', orderId: '7' },
  })
  // The report shows the request with its variables filled in, and `target` is what follows the
  // base URL.
  expect(report.steps[1]).toMatchObject({
    index: 1,
    ref: 'POST /orders',
    method: 'POST',
    request: {
      method: 'POST',
      url: `${url}/orders`,
      target: '/orders',
      headers: { Authorization: 'Bearer abc' },
    },
    response: { status: 200, contentType: 'application/json', body: { id: 7, quantity: 3 } },
    extracted: { orderId: '7' },
  })
})

test('rows repeat the whole run or one step, each time with their own values', async () => {
  const { url, log } = await startShop()
  const { run, events } = openScenarios(engine)
  const many: ScenarioStep = {
    ...order,
    request: { ...order.request, data: [{ quantity: '1' }, { quantity: 'two' }] },
  }
  // The longer of the two counts wins, so 2 rows and 3 iterations make 3 runs. The last row serves
  // again when the rows run out: the third run takes row `min(2, 1)` = 1, which is `b`.
  const report = await run(shop, {
    variables: { baseUrl: url, token: 'abc' },
    data: [{ sku: 'a' }, { sku: 'b' }],
    iterations: 3,
    steps: [many, read],
  })
  const runOf = (sku: string) => [
    `POST /orders Bearer abc {"sku":"${sku}","quantity":1}`,
    // No number, and yet somebody wants to see what the server says to it.
    `POST /orders Bearer abc {"sku":"${sku}","quantity":"two"}`,
    'GET /orders/7 Bearer abc',
  ]
  // Each run sends three requests: one for each row of `many`, then a single `read`, which uses
  // the order id of the last row.
  expect(log).toEqual(['a', 'b', 'b'].flatMap(runOf))
  // Each place reads as run, step and row, all counted from 0: `2 0 1` is the third run, first
  // step, second row.
  const places = events()
    .filter(({ type }) => type === 'step:finish')
    .map(({ step, scenarioIteration, stepIteration }) =>
      [scenarioIteration, step!.index, stepIteration].join(' '),
    )
  expect(places).toEqual(['0 0 0', '0 0 1', '0 1 0', '1 0 0', '1 0 1', '1 1 0', '2 0 0', '2 0 1', '2 1 0'])
  // One entry for each execution and not for each step: 3 runs × (2 rows + 1) = 9.
  expect(report.steps).toHaveLength(9)
  expect(report.iterations).toEqual({ scenarioCount: 3 })
  // A cell is gone after its row.
  expect(report.variables).not.toHaveProperty('quantity')
})

test('each row of a step begins with what was known before the step; the last one has the word after it', async () => {
  const { url, log } = await startShop()
  const { run } = openScenarios(engine)
  const report = await run(
    { 'GET /orders/{id}': shop['GET /orders/{id}'] },
    {
      variables: { baseUrl: url, token: 'abc', id: '1' },
      steps: [
        {
          ref: read.ref,
          request: {
            values: { header, path: { id: '{{id}}-{{row}}' } },
            data: [{ row: 'a' }, { row: 'b' }],
            extract: [{ name: 'id', from: 'body', path: '$.sku' }],
            assertions: [{ name: 'its own', assert: 'jsonPath', path: '$.sku', equals: '{{id}}-{{row}}' }],
          },
        },
      ],
    },
  )
  // Row `a` turns `id` into `1-a`, yet row `b` begins with `1` again. Had it gone on from the
  // first row, its path would be `/orders/1-a-b`.
  expect(log).toEqual(['GET /orders/1-a Bearer abc', 'GET /orders/1-b Bearer abc'])
  // The assertions are filled in with the values from before the extraction. With the new `id`,
  // row `a` would expect `1-a-a` and fail. What the last row extracted is what stays.
  expect(report).toMatchObject({ status: 'passed', variables: { id: '1-b' } })
})

test('a cell is gone after its row, also where nothing could be sent', async () => {
  const { run } = openScenarios(engine)
  // The shop has no such operation, so the step ends as an error without a request. The cell has
  // to be taken out of the variables on this path as well.
  const steps = [{ ref: 'GET /gone', request: { data: [{ cell: '1' }] } }]
  const report = await run(shop, { variables: { kept: '2' }, steps })
  expect(report).toMatchObject({ status: 'failed', steps: [{ status: 'error' }] })
  expect(report.variables).toEqual({ kept: '2' })
})

test('each execution ends in one finish or skip, whatever failed before', async () => {
  const { url, log } = await startShop()
  const { run, events } = openScenarios(engine)
  // The shop answers a login with 200, so expecting 404 fails on the first row and leaves the
  // second one to be stopped.
  const wrong: ScenarioStep = {
    ref: 'POST /login',
    request: {
      data: [{ a: '1' }, { a: '2' }],
      assertions: [{ name: 'is 404', assert: 'status', value: 404 }],
    },
  }
  const plan = { variables: { baseUrl: url }, data: [{ b: '1' }, { b: '2' }] }
  // Each run promises 4 executions: the skipped login, two rows of `wrong` and one `read`. With
  // two rows of data that makes 8.
  const report = await run(shop, { ...plan, steps: [{ ...login, skip: true }, wrong, read] })
  const reasons = report.steps.map(({ index, status, notRunReason }) =>
    [index, notRunReason ?? status].join(' '),
  )
  // The number in front counts from 0, those in the sentences from 1. The reason names the largest
  // thing that has ended: the iteration for the next row, the step for the next step, the run for
  // all that follows. A step that the plan skips keeps that reason even after a failure.
  expect(reasons).toEqual([
    '0 Skipped by plan',
    '1 failed',
    '1 Stopped after failed iteration 1',
    '2 Stopped after failed step 2',
    '0 Skipped by plan',
    '1 Stopped after failed run 1',
    '1 Stopped after failed run 1',
    '2 Stopped after failed run 1',
  ])
  expect(report).toMatchObject({
    status: 'failed',
    summary: { total: 8, passed: 0, failed: 1, errors: 0, skipped: 7, passRate: 0 },
  })
  // The first row of `wrong` is all that went out. It has neither a token nor a body, so the line
  // ends after the path.
  expect(log).toEqual(['POST /login'])
  // `halted` is added only when an execution was left out because of a failure, so the run further
  // down that goes on to its end has no message.
  expect(events().at(-1)).toEqual({ type: 'scenario:finish', status: 'failed', message: 'halted' })
  // `step:start` carries only an index, so this counts the finishes and skips: 8, one for each
  // execution.
  expect(events().filter(({ step }) => step)).toHaveLength(8)

  const whole = await run(shop, { ...plan, stopOnFailure: false, steps: [wrong, read] })
  // Without the stop, `read` is tried in both runs and fails for lack of an order id, since no
  // step here extracts one.
  expect(whole.steps.map(({ status }) => status).join(' ')).toBe('failed failed error failed failed error')
  expect(whole.steps[2]!.error).toBe('Variable orderId is not defined.')
  // The log goes on from before: 1 line, then 2 logins in each of 2 runs. `read` adds none.
  expect(log).toHaveLength(5)
  expect(events().at(-1)).toEqual({ type: 'scenario:finish', status: 'failed' })

  // A run in which nothing was executed doesn't count as passed, although nothing went wrong in
  // it.
  const idle = await run(shop, { steps: [{ ...login, skip: true }] })
  expect(idle).toMatchObject({ status: 'failed', summary: { passed: 0, skipped: 1 } })
})

test('a wrong expectation says what was expected and what came', async () => {
  const { url } = await startShop()
  const { run } = openScenarios(engine)
  // `stopOnFailure` is off because the first step is meant to fail and the second one must be sent
  // all the same.
  const { steps } = await run(shop, {
    variables: { baseUrl: url },
    stopOnFailure: false,
    steps: [
      {
        ref: 'POST /login',
        request: {
          extract: [{ name: 'id', from: 'body', path: '$.id' }],
          assertions: [
            { name: 'status', assert: 'status', value: 201 },
            { name: 'field', assert: 'jsonPath', path: '$.data.token', equals: 'xyz' },
            { name: 'time', assert: 'responseTime', max: 0.0001 },
            { name: 'right', assert: 'status', value: 200 },
          ],
        },
      },
      {
        ref: 'GET /orders/{id}',
        request: { values: { path: { id: 7 } }, extract: [{ name: 'price', from: 'body', path: '$.price' }] },
      },
    ],
  })
  // No token was sent, so the shop answered 401, with a body that has no price. The status comes
  // first in the sentence here, but not in the one below, where the answer was a 200.
  expect(steps[1]!.error).toBe('HTTP 401: The answer has no $.price for the variable "price".')
  const { assertions, status, error, durationMs } = steps[0]!
  // A variable that can't be extracted fails the step, but the assertions are still checked and
  // reported beside the error.
  expect([status, error]).toEqual(['failed', 'The answer has no $.id for the variable "id".'])
  // The results keep the order of the plan, and one that passed has no evidence. No answer arrives
  // within 0.0001 ms, so `time` must fail, and the time it names is the duration of the step
  // itself.
  expect(assertions).toEqual([
    {
      name: 'status',
      passed: false,
      error: 'Expected 201, got 200',
      evidence: { kind: 'status', expected: 201, actual: 200 },
    },
    {
      name: 'field',
      passed: false,
      error: 'Expected "xyz", got "abc"',
      evidence: { kind: 'jsonPath', path: '$.data.token', expected: 'xyz', actual: 'abc' },
    },
    expect.objectContaining({
      name: 'time',
      passed: false,
      evidence: expect.objectContaining({ actual: durationMs }),
    }),
    { name: 'right', passed: true },
  ])
})

test('a request without an answer says why, and what was to go out', async () => {
  const secure = await serveSecurely((_, response) => response.end())
  const { run, route } = openScenarios(engine)
  const only = { steps: [{ ref: 'GET /a' }] }
  // Gives status, error and URL of the only step. The URL is undefined where the run didn't get as
  // far as having a request to send.
  const outcome = async (
    config: Partial<RunConfig>,
    operations: Record<string, Operation> = { 'GET /a': {} },
  ) => {
    const [step] = (await run(operations, only, config)).steps
    return [step!.status, step!.error, step!.request?.url]
  }
  // Takes the request and never answers, so only the timeout can end it.
  const slow = await serve(() => {})
  // Sends one event and leaves the stream open. Read as `sse`, that is a passed step and not a
  // timeout.
  const endless = await serve((_, response) => {
    response.setHeader('Content-Type', 'text/event-stream')
    response.write('data: a\n\n')
  })
  // Redirects to its own path, so following it would go on forever without a limit.
  const round = await serve((_, response) => response.writeHead(302, { Location: '/a' }).end())
  const large = await serve((_, response) => response.end('x'.repeat(21_000_000)))
  expect(await outcome({ serverUrl: secure })).toEqual([
    'error',
    expect.stringContaining('certificate'),
    `${secure}/a`,
  ])
  // Changes the settings for the runs that follow, so the refused certificate has to be checked
  // before this line.
  route({ tls: { strictSSL: false } })
  expect(await outcome({ serverUrl: secure })).toEqual(['passed', undefined, `${secure}/a`])
  expect(await outcome({ serverUrl: slow, timeout: 100 })).toEqual([
    'error',
    'Request timed out after 100 ms',
    `${slow}/a`,
  ])
  expect(await outcome({ serverUrl: endless, timeout: 2000 }, { 'GET /a': { 'x-protocol': 'sse' } })).toEqual(
    ['passed', undefined, `${endless}/a`],
  )
  expect(await outcome({ serverUrl: round })).toEqual(['error', 'Exceeded maxRedirects (10)', `${round}/a`])
  expect(await outcome({ serverUrl: large })).toEqual([
    'error',
    'Maximum response size reached',
    `${large}/a`,
  ])
  // Neither the config nor the operation names a server here, so there is no URL to report.
  expect(await outcome({})).toEqual(['error', 'The document names no absolute server.', undefined])
  expect(await outcome({ serverUrl: slow }, {})).toEqual([
    'error',
    'The document has no operation GET /a.',
    undefined,
  ])
})

test('a server named without its scheme gets the request, and no other one for a name that is none', async () => {
  // The operation names this server as its own, and any request that reaches it fails the test. A
  // bad name must end in an error and not fall back to this one.
  const real = await serve(() => expect.unreachable())
  const mine = await serve((_, response) => response.end())
  const { run } = openScenarios(engine)
  const outcome = async (baseUrl: string, serverUrl?: string) => {
    const operation: Operation = { servers: [{ url: real }] }
    const steps = [{ ref: 'DELETE /a', request: { serverUrl } }]
    const report = await run({ 'DELETE /a': operation }, { variables: { baseUrl }, steps })
    return report.steps[0]!.request?.url ?? report.steps[0]!.error
  }
  const bare = mine.replace('http://', '')
  expect(await outcome(bare)).toBe(`${mine}/a`)
  // The server of the step goes before `baseUrl`, and a name that begins with `//` gets `http:` in
  // front.
  expect(await outcome(real, `//${bare}`)).toBe(`${mine}/a`)
  expect(await outcome('my server')).toContain('"my server" is no base URL.')
  expect(await outcome(real, 'ftp://a.test')).toContain('"ftp://a.test" is no base URL.')
})

test('an id keeps all its digits on the way from one request to the next', async () => {
  const log: string[] = []
  const url = await serve(async (request, response) => {
    log.push(`${request.url} ${await bodyOf(request)}`)
    // This id is 2^53 + 1, which a JavaScript number can't hold: parsed the usual way, it becomes
    // 9007199254740992.
    response.end('{"id":9007199254740993,"name":"12345678901234567890"}')
  })
  const { run } = openScenarios(engine)
  // As an integer the id goes out without quotes, so its digits have to get into the body without
  // passing through a number.
  const schema = { properties: { id: { type: 'integer' } } }
  const operations = {
    'GET /a': {},
    'POST /a/{id}': { requestBody: { content: { 'application/json': { schema } } } },
  }
  const report = await run(operations, {
    variables: { baseUrl: url },
    steps: [
      { ref: 'GET /a', request: { extract: [{ name: 'id', from: 'body', path: '$.id' }] } },
      {
        ref: 'POST /a/{id}',
        request: {
          values: { path: { id: '{{id}}' }, body: { id: '{{id}}' } },
          assertions: [{ name: 'same', assert: 'jsonPath', path: '$.id', equals: '{{id}}' }],
        },
      },
    ],
  })
  expect(report.status).toBe('passed')
  // The first line ends in a space because the GET has no body.
  expect(log).toEqual(['/a ', '/a/9007199254740993 {"id":9007199254740993}'])
})

test('a run that fails halfway deletes what it has made, and nothing else', async () => {
  const log: string[] = []
  // Only PUT fails. The other answers carry both numbers, so the path of a later DELETE shows
  // which variable it used.
  const url = await serve((request, response) => {
    log.push(`${request.method} ${request.url}`)
    response.setHeader('Content-Type', 'application/json')
    response.statusCode = request.method === 'PUT' ? 500 : 200
    response.end('{"id":7,"first":3}')
  })
  const { run } = openScenarios(engine)
  const parameters = [{ name: 'id', in: 'path', required: true }]
  // `name` is the variable that a path with braces uses, and the one that `extract` fills. For
  // `pet` the path value becomes `{{pet}}`.
  const step = (ref: string, name: string, extract?: string): ScenarioStep => ({
    ref,
    request: {
      ...(ref.includes('{') && { values: { path: { id: `{{${name}}}` } } }),
      ...(extract && { extract: [{ name, from: 'body', path: extract }] }),
    },
  })
  const report = await run(
    {
      'GET /pets': {},
      'POST /pets': {},
      'PUT /pets/{id}': { parameters },
      'DELETE /pets/{id}': { parameters },
    },
    {
      variables: { baseUrl: url },
      steps: [
        ...[step('GET /pets', 'other', '$.first'), step('POST /pets', 'pet', '$.id')],
        ...[
          step('PUT /pets/{id}', 'pet'),
          step('DELETE /pets/{id}', 'other'),
          step('DELETE /pets/{id}', 'pet'),
        ],
      ],
    },
  )
  // `pet` is 7 and came from a POST, so its DELETE is sent even after the PUT has failed. `other`
  // is 3 and was only read by a GET, so `DELETE /pets/3` is held back. The clean-up doesn't turn
  // the failed run into a passed one.
  expect(log).toEqual(['GET /pets', 'POST /pets', 'PUT /pets/7', 'DELETE /pets/7'])
  expect(report.status).toBe('failed')
  expect(report.steps.map(({ notRunReason }) => notRunReason).filter(Boolean)).toEqual([
    'Stopped after failed step 3',
  ])
})
