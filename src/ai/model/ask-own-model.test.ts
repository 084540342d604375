import { expect, test, vi } from 'vitest'
import { askOwnModel } from './ask-own-model'
import type { Habit } from './service-habits'
import { type AiTransport, httpResponse } from './transport'

test('the key goes to its service alone, and what that repeats of it goes nowhere', async () => {
  const key = 'sk-4f8a2c19b7'
  const answers = [
    httpResponse(400, '', `{"error":{"message":"max_tokens is not supported for ${key}"}}`),
    httpResponse(400, '', `{"error":{"message":"Bad organization of ${key}: ${key} is another's"}}`),
    httpResponse(401, '', `{"error":{"message":"Incorrect API key provided: ${key}"}}`),
    httpResponse(200, '', `{"choices":[{"message":{"content":"You are ${key}, ${key}"}}]}`),
  ]
  const post = vi.fn<AiTransport['post']>(async () => answers.shift()!)
  const habits = new Set<Habit>()
  const own = { address: 'https://ai.example/v1', model: 'm', key }
  const ask = async () => {
    const answer = await askOwnModel(own, { post }, { body: '{"max_tokens":5}', habits })
    return `${answer.status} ${await answer.text()}`
  }
  const said = [await ask(), await ask(), await ask()]
  expect(said).toEqual([
    expect.stringMatching(/^400 .*Bad organization of \[redacted\]/),
    expect.stringMatching(/^401 .*Enter it again/),
    expect.stringMatching(/^200 .*You are \[redacted\]/),
  ])
  expect(said.join()).not.toContain(key)
  for (const [address, { headers }] of post.mock.calls)
    expect([address, headers]).toMatchObject([
      `${own.address}/chat/completions`,
      { Authorization: `Bearer ${key}` },
    ])
  const limits = post.mock.calls.map(([, { body }]) => JSON.parse(body).max_tokens)
  expect(limits, 'what was refused once is not sent again').toEqual([5, undefined, undefined, undefined])
})
