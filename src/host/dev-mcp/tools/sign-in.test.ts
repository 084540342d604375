/*
 * Runs agent tools against a small local server that turns away a request without the right
 * credentials. A shared list of sign-ins drives the first test, and its `verify` becomes the guard
 * of the server while its `auth` goes to the tools. The second test needs no server, because the
 * sign-in itself is refused.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../base/record'
import { useEngine } from '../../protocol/test/engine-for-tests'
import { serve } from '../../protocol/test/servers'
import { judgedSignIns } from '../../protocol/test/sign-ins'
import { guardedBy } from '../../protocol/test/verifiers'
import { agentTools, written } from '../test/agent-tools'

const engine = useEngine()

test.each(judgedSignIns)('an agent signs in with $type, in each tool that sends', async (auth, verify) => {
  const url = await serve(guardedBy(verify))
  const requestBody = { content: { 'application/json': { example: { name: 'Rex' } } } }
  const paths = { '/pets': { post: { requestBody, responses: { 200: { description: 'Welcome' } } } } }
  const document = { openapi: '3.1.0', info: { title: 'Pets', version: '1' }, servers: [{ url }], paths }
  const call = await agentTools(engine, written(document))
  const ask = async (name: string, args: JsonObject) => JSON.parse(await call(name, args))

  const ref = 'POST /pets'
  const request = { ref, values: { body: { name: 'Rex' } } }
  // The parameter shadows the outer `auth`, so the first request goes out without a sign-in and
  // expects 401. The other two use the same one at the same time, and neither may spoil the other.
  const answers = await Promise.all(
    [undefined, auth, auth].map((auth) => ask('send_request', { ...request, auth })),
  )
  expect(answers.map(({ status }) => status)).toEqual([401, 200, 200])
  expect(await ask('run_contract_tests', { mayChange: [ref], auth })).toMatchObject({ passed: 1 })
  const steps = [200, 401, 200].map((value) => ({
    ref,
    request: { values: request.values, assertions: [{ assert: 'status', value }] },
  }))
  const { status, failures } = await ask('run_scenario', { scenario: { name: 'Come in', steps }, auth })
  expect([status, failures]).toEqual(['passed', []])
})

test('an agent hears what its sign-in lacks', async () => {
  const document = { openapi: '3.1.0', servers: [{ url: 'http://127.0.0.1:1' }], paths: { '/': { get: {} } } }
  const call = await agentTools(engine, written(document))
  const send = (auth: JsonObject) => call('send_request', { ref: 'GET /', auth })
  // The pattern matters: a failed connection would reject as well, but would not name the secret
  // that is lacking.
  await expect(send({ type: 'aws4', accessKey: 'me' })).rejects.toThrow(/secret/i)
  await expect(send({ type: 'magic' })).rejects.toThrow(/auth/)
})
