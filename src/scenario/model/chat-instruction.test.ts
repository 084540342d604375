/*
 * Runs tables of messages through parseScenarioInstruction and asksForTest. The first table holds
 * what people say about a plan, the second holds wishes for the API that use the same words and
 * must yield nothing, and the third is about messages that name endpoints. A pattern that is
 * widened for one table may break another, so they belong together. No servers are passed, so the
 * choice of a server plays no part.
 */
import { expect, test } from 'vitest'
import { asksForTest, parseScenarioInstruction } from './chat-instruction'

// Each object names only what differs from no run and no refinement. "repeat 40 times" comes out
// as 25 because the count is capped at planLimits.iterations, and in "step 2, run it 5 times" the
// 2 must not be taken for the count.
test.each([
  [' ', {}],
  ['run it 3 times', { run: true, iterations: 3 }],
  ['run 3 times', { run: true, iterations: 3 }],
  ['3 iterations', { iterations: 3 }],
  ['3 runs', { run: true, iterations: 3 }],
  ['repeat 40 times', { run: true, iterations: 25 }],
  ['跑5次', { run: true, iterations: 5 }],
  ['循环二十次', { iterations: 20 }],
  ['循环一十五次', { iterations: 15 }],
  ['跑一下三次', { run: true, iterations: 1 }],
  ['跑一下，循环3次', { run: true, iterations: 3 }],
  ['step 2, run it 5 times', { run: true, iterations: 5 }],
  ['Yes, please run the scenario again.', { run: true }],
  ['Can you run it twice?', { run: true }],
  ['OK, run them and stop on errors', { run: true, stopOnFailure: true }],
  ['Remove the second step', { refine: true }],
  ["don't run it yet, loop 5 times", { iterations: 5 }],
  ['continue on failure', { stopOnFailure: false }],
  ["don't stop when it fails", { stopOnFailure: false }],
  // As keyboards write it that mean it well.
  ['don’t run it yet', {}],
  ['Don’t stop on errors', { stopOnFailure: false }],
  ["When a step fails, don't stop", { stopOnFailure: false }],
  ['When can I run it?', {}],
  ['stop on first error', { stopOnFailure: true }],
  ['遇到错误不要停', { stopOnFailure: false }],
  ['遇到错误就停', { stopOnFailure: true }],
  ['there is an issue, run the test again', {}],
  ['为什么只跑了3次', {}],
  ['How do I run this in CI?', {}],
  ['如何在 CI 里运行测试？', {}],
  ['add 2 more assertions', { refine: true }],
  ['再加两条测试数据', { refine: true }],
  ['refine the current plan and run it', { run: true, refine: true }],
  ['Run the API', {}],
  ['执行这个API', { run: true }],
  ['what does GET /pets return?', {}],
])('"%s"', (message, expected) => {
  expect(parseScenarioInstruction(message)).toEqual({ run: false, refine: false, ...expected })
})

// "Add the steps to Recipe" would fit a vague refinement, but "to Recipe" looks like a schema name
// to the designed pattern, which holds it back.
test.each([
  'Make the start date required, it is missing in Booking',
  'Can you run a mock server for this?',
  'Start the ids at 100, this is what the old system does',
  'Users can retry a payment 3 times, then it is locked',
  'Limit logins to 5 times per hour',
  'Add a health check endpoint',
  'Add the steps to Recipe',
  'Remove the steps property',
  'Update the plan schema to hold a price',
  'Set a flag that says whether to stop the import when errors come',
  'Ignore errors of the address service in POST /orders and answer 202',
  'The import should continue after a row fails',
  'Begin each name in this enum with a capital',
  'Create a dataset resource',
  'Execute permissions belong to Role, add it there',
  'Add an endpoint to start a test drive',
  'Run time of a film in minutes, add this to Film',
])('"%s" is a wish for the API', (message) => {
  expect(parseScenarioInstruction(message)).toEqual({ run: false, refine: false })
})

// In the last row "test" and "run" follow a slash or a brace, so they are part of a path and do
// not count. The question before it is turned down by its first word.
test.each([
  ['@POST /orders @GET /hours test these', true],
  ['run POST /orders', true],
  ['测试 GET /pets', true],
  ['How do I test GET /pets?', false],
  ['describe GET /test/run-{test}', false],
])('"%s" asks for a test: %s', (message, expected) => {
  expect(asksForTest(message)).toBe(expected)
})
