import { expect, test } from 'vitest'
import { fittedAnswer, fittedRequest, type Habit, habitBehind } from './service-habits'

const request = {
  max_tokens: 100,
  response_format: { type: 'json_object' },
  messages: [
    { role: 'system', content: 'Rules' },
    { role: 'user', content: 'Hi' },
  ],
}

test('whatever a service says against a request, it is not sent the same again, and not for ever', () => {
  for (const refusal of [
    'Unknown member max_tokens, use max_completion_tokens',
    'max_tokens exceeds the context size',
    'response_format is not supported',
    'System role not supported',
  ]) {
    const habits = new Set<Habit>()
    const seen = new Set([JSON.stringify(fittedRequest(request, habits).body)])
    const next = () => habitBehind(400, refusal, habits, request)
    for (let habit = next(); habit; habit = next()) {
      habits.add(habit)
      const sent = JSON.stringify(fittedRequest(request, habits).body)
      expect(seen.has(sent), `${refusal}: ${habit}`).toBe(false)
      seen.add(sent)
    }
    expect(seen.size, refusal).toBeGreaterThan(1)
  }
  expect(habitBehind(401, 'max_tokens', new Set(), request)).toBeUndefined()
})

test('two tools that differ in a sign which a service does not take are still two', () => {
  const tools = ['spec.read', 'spec:read', 'spec_read'].map((name) => ({ function: { name } }))
  const { body, names } = fittedRequest({ ...request, tools }, new Set())
  const sent = (body.tools as typeof tools).map((tool) => tool.function.name)
  expect(new Set(sent).size).toBe(3)
  expect(sent.every((name) => /^[\w-]+$/.test(name))).toBe(true)
  const calls = sent.map((name) => ({ function: { name } }))
  const answer = JSON.stringify({ choices: [{ message: { tool_calls: calls } }] })
  expect(JSON.parse(fittedAnswer(answer, names)).choices[0].message.tool_calls).toEqual(tools)
})
