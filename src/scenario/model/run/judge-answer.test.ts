/*
 * Runs judgeAnswer on made-up answers and checks the status their step gets. The judged helper
 * takes the refusal from refusalOf and leaves the document's findings empty, so its cases turn on
 * whether the plan or its script wants that refusal. The last two tests bring a judgement of their
 * own, to look at findings and at extracted values.
 */
import { expect, test } from 'vitest'
import { refusalOf } from '../../../openapi/judge/refusal'
import { finding, statusFinding } from '../../../openapi/judge/verdict'
import type { Protocol } from '../../../openapi/operation-protocol'
import type { Check } from '../checks/check-kinds'
import type { ScenarioRequest } from '../plan/scenario-plan'
import { judgeAnswer } from './judge-answer'
import type { ReportResponse } from './scenario-report'

const errors = { data: null, errors: [{ message: 'No money' }] }
/**
 * Time says nothing about what came, so this check can't make a refusal a wanted one.
 */
const soon: Check = { assert: 'responseTime', max: 5000 }
/**
 * Holds for a GraphQL answer with errors as well, since its status is 200 all the same; that alone
 * doesn't mean the errors were wanted.
 */
const ok: Check = { assert: 'status', value: 200 }

/**
 * Checks are named by their position, as an assertion needs a name. Leaving out tested means the
 * script has checked nothing; true or false is the result of its one check.
 */
const judged = (
  protocol: Protocol,
  response: ReportResponse,
  checks: Check[],
  { scripts, tested }: { scripts?: ScenarioRequest['scripts']; tested?: boolean } = {},
) =>
  judgeAnswer(
    { assertions: checks.map((check, index) => ({ name: String(index), ...check })), scripts },
    {
      response,
      judgement: { findings: [], refusal: refusalOf(protocol, response) },
      tested: tested === undefined ? [] : [{ name: 'script', passed: tested }],
    },
    () => undefined,
  ).status

// A refusal is wanted if some check holds for the answer and no longer holds once withoutRefusal
// has taken the refusal away. A check for 404 does so and the step passes; status 200 beside
// GraphQL errors holds both times, so the step is refused. Unwanted, a 404 ends as refused but a
// 500 as failed.
test.each<[string, Protocol, ReportResponse, Check[], string]>([
  ['an error of GraphQL', 'graphql', { status: 200, body: errors }, [ok], 'refused'],
  ['an error of a tool', 'mcp', { status: 200, body: { isError: true } }, [ok], 'refused'],
  ['an error of an agent', 'a2a', { status: 200, body: { error: { code: 1 } } }, [ok], 'refused'],
  ['an error of a procedure', 'http', { status: 200, body: { jsonrpc: '2.0', error: {} } }, [ok], 'refused'],
  [
    'a member of that name, which is no envelope',
    'http',
    { status: 200, body: { error: {} } },
    [ok],
    'passed',
  ],
  ['a failure of which only the time is checked', 'http', { status: 500 }, [soon], 'failed'],
  ['a refusal of which only the time is checked', 'http', { status: 404 }, [soon], 'refused'],
  ['a 404 that is wanted', 'http', { status: 404 }, [{ assert: 'status', value: 404 }], 'passed'],
  ['a 500 that is wanted', 'http', { status: 500 }, [{ assert: 'status', value: 500 }], 'passed'],
  [
    'an error that is wanted',
    'graphql',
    { status: 200, body: errors },
    [ok, { assert: 'jsonPath', path: '$.errors[0].message', equals: 'No money' }],
    'passed',
  ],
  [
    'words of an error that are wanted',
    'graphql',
    { status: 200, body: errors, text: JSON.stringify(errors) },
    [{ assert: 'bodyContains', contains: 'No money' }],
    'passed',
  ],
])('%s', (_, protocol, response, checks, status) => {
  expect(judged(protocol, response, checks)).toBe(status)
})

test('a script that names the refusal wants it', () => {
  // The script is only searched as text, never run here. This one contains the sign of the
  // refusal, but that counts only together with a passed check, which the last case lacks.
  const test = 'pm.test("gone", () => pm.response.to.have.status(404))'
  expect(judged('http', { status: 404 }, [], { scripts: { test }, tested: true })).toBe('passed')
  const other = 'pm.test("soon", () => pm.expect(pm.response.responseTime).below(500))'
  expect(judged('http', { status: 404 }, [], { scripts: { test: other }, tested: true })).toBe('refused')
  expect(judged('http', { status: 404 }, [], { scripts: { test } }), 'it has not come to that').toBe(
    'refused',
  )
})

test('what a plan wants on purpose need not be documented, but for its body', () => {
  // The plan's own check for 201 holds, so the finding about the status is dropped although the
  // document lists only 200. The finding about the body has no such exemption: it follows the
  // plan's checks in the list and fails the step.
  const judgement = {
    findings: [finding(statusFinding, ['201 is none of: 200']), finding('body', ['/id must be integer'])],
  }
  const step = { assertions: [{ name: 'made', assert: 'status' as const, value: 201 }] }
  const { status, assertions } = judgeAnswer(step, { response: { status: 201 }, judgement }, () => undefined)
  expect([status, assertions.map(({ name, passed }) => `${name} ${passed}`)]).toEqual([
    'failed',
    ['made true', 'body false'],
  ])
})

test('null in an answer is a value', () => {
  const judgement = { findings: [] }
  // Only undefined counts as missing when a variable is extracted, so a null at the path doesn't
  // throw but is written as text. A later step may compare that text with null again, so equals
  // has to hold between the two.
  const extract = [{ name: 'parent', from: 'body' as const, path: '$.parent' }]
  const assertions = [
    { name: 'has it', assert: 'jsonPath' as const, path: '$.parent', exists: true },
    { name: 'is the same', assert: 'jsonPath' as const, path: '$.parent', equals: '{{before}}' },
  ]
  const response = { status: 200, body: { parent: null } }
  expect(judgeAnswer({ extract, assertions }, { response, judgement }, () => '')).toMatchObject({
    status: 'passed',
    extracted: { parent: '' },
  })
})
