/*
 * Fixes the verdict that judge reaches for an operation and its answer, read through verdictOf.
 * The tables go from tasks of agents, whose outcome stands in the body, over requests that were
 * led elsewhere, to plain statuses with empty bodies. Each document holds a single operation, so
 * the first that operationsOf finds is the one meant. Only the last table also gives the headers
 * sent and the names of guessed values.
 */
import { expect, test } from 'vitest'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import { verdictOf } from '../../openapi/judge/verdict'
import { operationsOf } from '../../openapi/reading/operations'
import { judge } from './judge'

const json = { 'Content-Type': 'application/json' }
const task = (state: string) => ({ task: { id: '1', status: { state } } })
const rpc = (result: unknown) => JSON.stringify({ jsonrpc: '2.0', id: 1, result })
/**
 * Each result becomes an event of its own, ended by a blank line, with the envelope repeated
 * inside it.
 */
const stream = (...results: unknown[]) => results.map((each) => `data: ${rpc(each)}\n\n`).join('')

// The HTTP status is 200 in all rows, so only the state inside the body can make the difference.
// In the stream the first event still says that the task is working, and the later failure
// decides.
test.each<[string, string, Partial<ProtocolResponse>]>([
  ['passed', 'a task that is done', { body: rpc(task('TASK_STATE_COMPLETED')) }],
  ['failed', 'a task that has failed', { body: rpc(task('TASK_STATE_FAILED')) }],
  ['refused', 'a task that was rejected', { body: rpc(task('TASK_STATE_REJECTED')) }],
  ['refused', 'the same in an older version', { body: rpc({ kind: 'task', status: { state: 'rejected' } }) }],
  ['failed', 'the same without an envelope', { body: JSON.stringify(task('TASK_STATE_FAILED')) }],
  [
    'failed',
    'a task that fails while it is heard',
    {
      headers: { 'Content-Type': 'text/event-stream' },
      body: stream(task('TASK_STATE_WORKING'), { statusUpdate: { status: { state: 'TASK_STATE_FAILED' } } }),
    },
  ],
])('an agent has %s with %s', (verdict, _, answer) => {
  const document = { openapi: '3.1.0', paths: { '/': { post: { 'x-a2a': { endpoint: 'http://a.test' } } } } }
  // What a row gives is spread over these defaults later, so the row with a stream replaces the
  // JSON header.
  const response = { status: 200, statusText: 'OK', headers: json, body: '', size: 0, url: '', durationMs: 1 }
  const [placed] = operationsOf(document)
  expect(verdictOf(judge(document, placed!, { ...response, ...answer }, {}))).toBe(verdict)
})

/**
 * HTML is documented here as well, so the page to sign in on is not turned down for its kind, and
 * yet it must not count as passed.
 */
const sayings = { 200: { description: '', content: { 'application/json': {}, 'text/html': {} } } }
const asked = 'https://a.test/pets'

// These answers all have status 200 after a redirect. Where the document knows only 204, the
// verdict is "refused" and not "failed": the answer came from another place than the one asked.
test.each<[string, string, object, Partial<ProtocolResponse>]>([
  [
    'unchecked',
    'a page to sign in on',
    sayings,
    { headers: { 'Content-Type': 'text/html' }, body: '<form>' },
  ],
  ['passed', 'the same thing at its new place', sayings, { headers: json, body: '{"id": 1}' }],
  ['refused', 'something else', { 204: { description: '' } }, { headers: json, body: '{"id": 1}' }],
  ['passed', 'an answer of which the document says nothing', {}, { headers: json, body: '{"id": 1}' }],
])('%s is whoever was led to %s', (verdict, _, responses, answer) => {
  const document = { openapi: '3.1.0', paths: { '/pets': { get: { responses } } } }
  const response = { status: 200, statusText: 'OK', headers: {}, body: '', size: 9, durationMs: 1, ...answer }
  // `redirectedFrom` holds the address first asked and `url` the one that answered; the two differ
  // in each row.
  const led = { ...response, url: 'https://a.test/elsewhere', redirectedFrom: asked }
  const [placed] = operationsOf(document)
  expect(verdictOf(judge(document, placed!, led, {}))).toBe(verdict)
})

/**
 * The responses get no content, so the empty bodies below contradict nothing and the status
 * decides.
 */
const only = (...codes: string[]) => Object.fromEntries(codes.map((code) => [code, { description: '' }]))

// The same status changes its verdict with what surrounds it. A 404 is refused if 200 is
// documented beside it, passes if only errors are documented, and is unchecked if it is
// undocumented and the id was guessed. A 302 passes under its own code but not under "default". A
// 304 beside a 200 passes only if the request carried `If-None-Match`; where 304 is all there is,
// it passes without.
test.each<[string, number, string[], object, string]>([
  ['refused', 401, ['200'], {}, 'who has no right learns nothing, documented or not'],
  ['refused', 403, ['200'], {}, 'nor whoever may not see it'],
  ['refused', 407, ['200'], {}, 'nor whom a proxy keeps out'],
  ['refused', 429, ['200'], {}, 'nor who asks too often'],
  ['failed', 400, ['200'], {}, 'any other status has to be documented'],
  ['failed', 500, ['200', '500'], {}, 'a fault of the server is one, though somebody has foreseen it'],
  ['refused', 404, ['200', '404'], {}, 'a documented error is still no success'],
  ['passed', 404, ['404'], {}, 'unless there is nothing else to get'],
  ['unchecked', 404, ['200'], { guesses: ['petId'] }, 'nobody knows whether there is such a thing'],
  ['unchecked', 410, ['200'], { guesses: ['petId'] }, 'or whether there still is'],
  ['failed', 418, ['200'], { guesses: ['petId'] }, 'but no thing makes such an answer right'],
  ['unchecked', 409, ['201'], { guesses: [] }, 'nor what is in the way'],
  ['refused', 404, ['200', '404'], { guesses: [] }, 'what was known to be there has gone'],
  ['refused', 302, ['200'], { headers: { Location: '/login' } }, 'it leads elsewhere'],
  ['passed', 302, ['302'], { headers: { Location: '/new' } }, 'as it says'],
  ['refused', 302, ['200', 'default'], { headers: { Location: '/login' } }, 'nobody means that by "default"'],
  ['failed', 304, ['200', '304'], {}, 'nobody has said that there is a copy'],
  ['passed', 304, ['304'], {}, 'there is never anything else to get'],
  ['passed', 404, ['4XX', '500'], {}, 'nor here'],
  ['passed', 304, ['200', '304'], { sent: { 'If-None-Match': '"1"' } }, 'somebody has'],
])('it has %s with status %i, of %j and with %j: %s', (verdict, status, codes, more, _) => {
  // Rows name only what matters to them. Without `guesses` judge gets undefined, while other rows
  // hand it an empty list on purpose to say that nothing was guessed. The cast to `never` fits any
  // parameter type, so the compiler does not notice a misspelt member in a row.
  const { guesses, sent = {}, headers = {} } = more as Record<string, never>
  const document = { openapi: '3.1.0', paths: { '/pets': { get: { responses: only(...codes) } } } }
  const response = { status, statusText: '', headers, body: '', size: 0, url: asked, durationMs: 1 }
  const [placed] = operationsOf(document)
  expect(verdictOf(judge(document, placed!, response, sent, guesses))).toBe(verdict)
})
