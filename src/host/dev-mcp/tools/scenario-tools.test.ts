/*
 * Uses the scenario tools as an agent does, by name and with JSON, against small servers that run
 * for the test. The first test follows one scenario from its first mistakes to its deletion, and
 * its steps depend on each other through the shared host and document path. The other two look at
 * secrets in rows of data and at the time limit. Tool calls give text or reject, so most
 * expectations parse the text first.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useEngine } from '../../protocol/test/engine-for-tests'
import { bodyOf, serve } from '../../protocol/test/servers'
import { hostForTests } from '../../test/host-for-tests'
import { agentTools, written } from '../test/agent-tools'

const engine = useEngine()

/**
 * Describes a 200 and nothing about its body, so what a scenario demands of an answer has to come
 * from its own assertions.
 */
const ok = { responses: { 200: { description: '' } } }
const document = {
  openapi: '3.1.0',
  paths: { '/login': { post: ok }, '/orders': { post: ok }, '/orders/{id}': { get: ok } },
}

/** Who knows the password may order; each order is open at first. */
const serveShop = () =>
  serve(async (request, response) => {
    const { method, url, headers } = request
    const body = (await bodyOf(request)).toString()
    const say = (status: number, value: object) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
    // The token is a fixed text, so that the tests can search answers for it.
    if (url === '/login') {
      const isRight = JSON.parse(body).password === 'swordfish'
      return isRight ? say(200, { token: 'h7Gf53kLmn0Q' }) : say(401, { error: 'Wrong password' })
    }
    // Without the token from the login there is a 403, so the later steps can pass only if the
    // extracted value was carried over.
    if (headers.authorization !== 'Bearer h7Gf53kLmn0Q') return say(403, {})
    // Whatever is ordered gets the id 7 and is open: a scenario that expects "paid" fails at its
    // last step, one that expects "open" passes.
    return say(method === 'POST' ? 201 : 200, { id: 7, state: 'open' })
  })

/**
 * The steps form a chain: the login gives the token for both later steps, and the order gives the
 * id for the path of the third. With the default password the scenario has one variable left that
 * a run must be given.
 */
const scenario = (state: string, password = '{{password}}') => ({
  name: 'A customer can order',
  steps: [
    {
      ref: 'POST /login',
      request: {
        values: { body: { user: 'ann', password } },
        extract: [{ name: 'token', from: 'body', path: '$.token' }],
      },
    },
    {
      ref: 'POST /orders',
      request: {
        values: { header: { Authorization: 'Bearer {{token}}' }, body: { item: 'tea' } },
        extract: [{ name: 'orderId', from: 'body', path: '$.id' }],
        assertions: [{ assert: 'status', value: 201 }],
      },
    },
    {
      ref: 'GET /orders/{id}',
      request: {
        values: { header: { Authorization: 'Bearer {{token}}' }, path: { id: '{{orderId}}' } },
        assertions: [{ assert: 'jsonPath', path: '$.state', equals: state }],
      },
    },
  ],
})

test('an agent writes a scenario, learns why it fails, mends it, and runs it again by its name', async () => {
  // Kept in a variable because the agents further down have to share its folder.
  const host = hostForTests()
  const path = written(document)
  const call = await agentTools(engine, path, await serveShop(), host)
  const ask = async (name: string, args?: object) => JSON.parse(await call(name, { ...args }))

  // A wildcard stands for any number of values, while an extract fills one variable.
  const star = { name: 'id', from: 'body', path: '$.items[*].id' }
  // The first step has a misspelt path. The second names a real address, which is matched to
  // "/orders/{id}" but leaves the id without a value.
  const wrong = {
    steps: [{ ref: 'GET /order/{id}' }, { ref: 'GET /orders/7', request: { extract: [star] } }],
  }
  expect(await ask('validate_scenario', { scenario: wrong })).toMatchObject({
    valid: false,
    problems: [
      expect.stringContaining(
        'Step 1: There is no operation "GET /order/{id}". Did you mean: GET /orders/{id}',
      ),
      'Step 2: values.path has no "id".',
      expect.stringContaining("Step 2: $.items[*].id can't be read"),
    ],
  })
  // The second assertion has no path. This is a mistake of form, and its message counts from 0 as
  // in the JSON, while the problems above count steps from 1.
  const half = {
    assertions: [
      { assert: 'status', value: 200 },
      { assert: 'jsonPath', equals: 1 },
    ],
  }
  await expect(
    call('run_scenario', { scenario: { steps: [{ ref: 'POST /login', request: half }] } }),
  ).rejects.toThrow('steps/0/request/assertions/1 needs "path"')
  await expect(call('run_scenario', { scenario: wrong })).rejects.toThrow('has to be mended first')
  // The schema of run_scenario says only that a scenario is an object, so the missing ref must be
  // found by the check that both tools share.
  for (const tool of ['validate_scenario', 'run_scenario']) {
    await expect(call(tool, { scenario: { steps: [{ url: '/a' }] } })).rejects.toThrow(
      "steps/0 must have required property 'ref'",
    )
  }

  // It is valid although it will fail, since validating sends nothing. Of its three variables only
  // the password is needed: token and orderId come from earlier steps.
  const paid = scenario('paid')
  expect(await ask('validate_scenario', { scenario: paid })).toMatchObject({
    valid: true,
    needs: ['password'],
  })
  // Variables that don't include the password are no better than none.
  for (const variables of [undefined, { user: 'ann' }])
    await expect(call('run_scenario', { scenario: paid, variables })).rejects.toThrow('a value for password')
  const variables = { password: 'swordfish' }
  expect(await ask('run_scenario', { scenario: paid, variables })).toMatchObject({
    status: 'failed',
    summary: { passed: 2, failed: 1 },
    failures: [
      {
        step: 3,
        ref: 'GET /orders/{id}',
        problems: ['$.state = "paid": Expected "paid", got "open"'],
        response: { status: 200, body: '{"id":7,"state":"open"}' },
      },
    ],
  })

  const name = 'Order'
  // This one has the password written out. Saving takes it out again, which is why "needs" names
  // it in the answer.
  const mended = scenario('open', 'swordfish')
  expect(await ask('save_scenario', { name, scenario: mended })).toEqual({
    saved: name,
    steps: 3,
    needs: ['password'],
  })
  expect(await ask('list_scenarios')).toMatchObject({ total: 1, items: [{ name, steps: 3 }] })
  expect(await ask('run_scenario', { name, variables })).toMatchObject({ status: 'passed', failures: [] })
  // The saved scenario takes the password of each run, so a wrong one fails at the login, and the
  // server's own words stay readable.
  const refused = await call('run_scenario', { name, variables: { password: 'sesame' } })
  expect(JSON.parse(refused).failures[0].response.body).toContain('Wrong password')
  // What a server hands out to let somebody in is no agent's to read.
  const [login] = mended.steps
  // The login answers with nothing but a token, so this assertion is bound to fail. It has to:
  // only failures show the body of an answer, and that is where the token could appear.
  const assertions = [{ assert: 'jsonPath', path: '$.user', equals: 'ann' }]
  const named = { steps: [{ ...login, request: { ...login!.request, assertions } }] }
  const failed = await call('run_scenario', { scenario: named })
  expect(failed).toContain('$.user')
  expect(failed).not.toContain('h7Gf53kLmn0Q')

  // The same content written to another path, with the same host: saved scenarios belong to the
  // path of a document.
  const elsewhere = await agentTools(engine, written(document), '', host)
  expect(JSON.parse(await elsewhere('list_scenarios')), 'of another document').toMatchObject({ total: 0 })

  // Another agent of the same user, with what the first one has read.
  const other = await agentTools(engine, path, '', host)
  // What is read has to be valid input again, without any change.
  const read = JSON.parse(await other('get_scenario', { name }))
  expect(JSON.parse(await other('validate_scenario', { scenario: read }))).toMatchObject({ valid: true })
  const folder = join(host.folder, 'scenarios')
  // Subfolders are searched too, and then dropped from the list because they can't be read as
  // files.
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  )
  for (const file of files) {
    expect(readFileSync(join(file.parentPath, file.name), 'utf8')).not.toContain('swordfish')
  }
  // One agent deletes and the other finds nothing, so neither goes on with a copy of its own.
  await other('delete_scenario', { name })
  await expect(call('get_scenario', { name })).rejects.toThrow('There is no scenario "Order"')
  expect(await ask('list_scenarios')).toEqual({ total: 0, items: [] })
})

test('the rows of a saved scenario keep what anybody may read, and no password or token', async () => {
  const call = await agentTools(engine, written(document), '', hostForTests())
  // Three kinds of secret: one with a telling name, one that is used in the Authorization header,
  // and the same value once more under a name that says nothing.
  const row = { item: 'tea', password: 'swordfish', pass: 'h7Gf53kLmn0Q', copy: 'h7Gf53kLmn0Q' }
  const values = { header: { Authorization: 'Bearer {{pass}}' }, body: { item: '{{item}}' } }
  // The row is given both to the scenario and to its step, as each place has to be cleared.
  const steps = [{ ref: 'POST /orders', request: { values, data: [row] } }]
  await call('save_scenario', { name: 'Rows', scenario: { data: [row], steps } })
  const saved = JSON.parse(await call('get_scenario', { name: 'Rows' }))
  // The values keep their placeholder {{pass}}, though the row no longer has anything for it.
  const open = [{ item: 'tea' }]
  expect([saved.data, saved.steps[0].request]).toEqual([open, { values, data: open }])
})

test('a run that lasts too long tells what it knows by then', async () => {
  // One address never gets an answer, so its request hangs until the run is stopped.
  const silent = await serve(({ url }, response) => void (url === '/orders/1' || response.end('{}')))
  const call = await agentTools(engine, written(document), silent)
  // One step before the silent one and one after it, to see all three outcomes.
  const steps = [
    { ref: 'POST /login' },
    { ref: 'GET /orders/{id}', request: { values: { path: { id: 1 } } } },
    { ref: 'POST /orders' },
  ]
  // The call still resolves when the second is over: the finished step keeps its result, the
  // hanging one is an error, and the last was never sent.
  expect(JSON.parse(await call('run_scenario', { scenario: { steps }, seconds: 1 }))).toMatchObject({
    stopped: 'The time for one run was over.',
    status: 'cancelled',
    steps: [{ status: 'passed' }, { status: 'error' }, { status: 'skipped' }],
  })
})
