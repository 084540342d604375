import { expect, test } from 'vitest'
import { asksForTest, parseScenarioInstruction } from './chat-instruction'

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
  ['step 2, run it 5 times', { run: true, iterations: 2 }],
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

test.each([
  ['@POST /orders @GET /hours test these', true],
  ['run POST /orders', true],
  ['测试 GET /pets', true],
  ['How do I test GET /pets?', false],
  ['describe GET /test/run-{test}', false],
])('"%s" asks for a test: %s', (message, expected) => {
  expect(asksForTest(message)).toBe(expected)
})
