import { expect, onTestFinished, test } from 'vitest'
import { startAgent } from '../../../e2e/servers/a2a'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveLiveProtocols } from './serve-live-protocols'

async function callingAgent() {
  const agent = await startAgent()
  const { host } = hostForTests()
  serveLiveProtocols(host)
  onTestFinished(async () => {
    await host.settle()
    agent.close()
  })
  const { ask, heard } = windowOf(host)
  const say = (method: string, text: string, timeoutMs = 0) =>
    ask('a2a:send', {
      callId: 'one',
      endpoint: agent.grpc,
      method,
      params: { message: { messageId: '1', role: 'ROLE_USER', parts: [{ text }] } },
      headers: {},
      timeoutMs,
      maxResponseSize: 100_000,
      maxEvents: 500,
    })
  return { say, ask, states: () => heard('a2a:event').map(({ data }) => stateIn(data)) }
}

const stateIn = (event: unknown): unknown => {
  const { task, statusUpdate } = event as Record<string, { status: { state: string } } | undefined>
  return (task ?? statusUpdate)?.status.state
}

test('an agent answers over gRPC', async () => {
  const { say } = await callingAgent()
  expect(await say('SendMessage', 'hi')).toMatchObject({
    success: true,
    result: { message: { role: 'ROLE_AGENT', parts: [{ text: 'hi too' }] } },
  })
  expect((await say('FeedPet', 'hi')).error).toContain('FeedPet')
})

test('a stream is told as it comes, until it ends or is called off', async () => {
  const { say, ask, states } = await callingAgent()
  const { result } = await say('SendStreamingMessage', 'work')
  expect(states()).toEqual(['TASK_STATE_SUBMITTED', 'TASK_STATE_WORKING', 'TASK_STATE_COMPLETED'])
  expect(stateIn(result)).toBe('TASK_STATE_COMPLETED')

  const waiting = say('SendStreamingMessage', 'wait')
  await expect.poll(() => states()).toHaveLength(5)
  await ask('a2a:cancel', { callId: 'one' })
  expect(await waiting).toEqual({ success: false, error: 'Request cancelled.' })

  expect((await say('SendStreamingMessage', 'wait', 300)).error).toContain('DEADLINE_EXCEEDED')
})
