/*
 * Sends A2A calls from a host window to gRPC agents on this machine and checks answers, streamed
 * events, cancelling, time limits and size limits. `callingAgent` starts an agent and a host and
 * returns `say`, which asks over the `a2a:send` channel, and `states`, which reads the events
 * heard so far. Most cases use the shared example agent; `agentOf` builds one with a single method
 * where a test must control how the agent behaves.
 */
import { A2AService } from '@a2a-js/sdk/server/grpc'
import {
  type Client,
  connectivityState,
  type MethodDefinition,
  Server,
  ServerCredentials,
  status,
  type UntypedHandleCall,
} from '@grpc/grpc-js'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startAgent } from '../../../e2e/servers/a2a'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { openGrpcClient } from './grpc/grpc-client'
import { serveLiveProtocols } from './serve-live-protocols'

// With `spy` the real client is still opened, and its calls and results are recorded so that a
// test can look at the connection.
vi.mock('./grpc/grpc-client', { spy: true })

async function callingAgent(start: () => Promise<{ grpc: string; close(): void }> = startAgent) {
  const agent = await start()
  const { host } = hostForTests()
  serveLiveProtocols(host)
  // The host settles while the agent is still up; closing the agent first could make open calls
  // fail during the clean-up.
  onTestFinished(async () => {
    await host.settle()
    agent.close()
  })
  const { ask, heard } = windowOf(host)
  // Each call has the id 'one', which is what `a2a:cancel` names below, so a test has one call
  // open at a time.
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
  // An event carries its state in a task or in a status update; one with neither, such as a plain
  // message, gives undefined.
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
  // The spy's last result is the promise of the most recently opened client.
  const line: Client = await vi.mocked(openGrpcClient).mock.results.at(-1)!.value
  // Passing false asks for the state without starting a connection. SHUTDOWN means the client was
  // closed, so no connection stays open after a call.
  expect(line.getChannel().getConnectivityState(false)).toBe(connectivityState.SHUTDOWN)
})

test('a stream is told as it comes, until it ends or is called off', async () => {
  const { say, ask, states } = await callingAgent()
  const { result } = await say('SendStreamingMessage', 'work')
  expect(states()).toEqual(['TASK_STATE_SUBMITTED', 'TASK_STATE_WORKING', 'TASK_STATE_COMPLETED'])
  // What a stream finally answers is its last event.
  expect(stateIn(result)).toBe('TASK_STATE_COMPLETED')

  const waiting = say('SendStreamingMessage', 'wait')
  // The window keeps the three states of the first stream, so five means that two of this one have
  // arrived and it is under way when it is cancelled.
  await expect.poll(() => states()).toHaveLength(5)
  await ask('a2a:cancel', { callId: 'one' })
  expect(await waiting).toEqual({ success: false, error: 'Request cancelled.' })

  // The agent does not finish 'wait' by itself, so the limit of 300 ms is what ends this call.
  expect((await say('SendStreamingMessage', 'wait', 300)).error).toContain('DEADLINE_EXCEEDED')
})

/** One that knows a single method. */
async function agentOf(method: { path: string }, handle: UntypedHandleCall) {
  const server = new Server()
  // The key `method` merely joins the definition to its handler; calls find it by the path in the
  // definition.
  server.addService({ method: method as MethodDefinition<unknown, unknown> }, { method: handle })
  // Port 0 lets the system pick a free one, which is known only once the server is bound.
  const port = await new Promise<number>((resolve, reject) =>
    server.bindAsync('127.0.0.1:0', ServerCredentials.createInsecure(), (error, port) =>
      error ? reject(error) : resolve(port),
    ),
  )
  // Ends open calls too; a graceful shutdown would wait for a handler that never answers.
  return { grpc: `http://127.0.0.1:${port}`, close: () => server.forceShutdown() }
}

test('an agent of the first days has the last word, and none says more than was wanted', async () => {
  const { sendMessage } = A2AService
  // The same method under a path without the `lf.` prefix. A gRPC server answers paths it does not
  // know with UNIMPLEMENTED, so the handler's own words can come back only if this older path is
  // called.
  const former = { ...sendMessage, path: sendMessage.path.replace('/lf.', '/') }
  const old = await callingAgent(() =>
    agentOf(former, (_: unknown, answer: (error: object) => void) =>
      answer({ code: status.NOT_FOUND, details: 'There is no such task.' }),
    ),
  )
  expect((await old.say('SendMessage', 'hi')).error).toContain('There is no such task.')

  const { say } = await callingAgent()
  // An answer built like 'hi too' would be 100,004 letters long, over the `maxResponseSize` of
  // 100,000.
  expect((await say('SendMessage', 'x'.repeat(100_000))).error).toContain('RESOURCE_EXHAUSTED')
})

test('an agent hears that its answer is no longer wanted', async () => {
  const [began, calledOff] = [vi.fn(), vi.fn()]
  const { say, ask } = await callingAgent(() =>
    agentOf(A2AService.sendStreamingMessage, (call: { on(event: string, listener: () => void): void }) => {
      // The listener is set before `began` reports the call, so a cancel that follows cannot be
      // missed.
      call.on('cancelled', calledOff)
      began()
    }),
  )
  const waiting = say('SendStreamingMessage', 'wait')
  // Cancelling before the call has reached the agent would leave the agent nothing to hear.
  await expect.poll(() => began.mock.calls).toHaveLength(1)
  await ask('a2a:cancel', { callId: 'one' })
  await waiting
  // The cancellation travels over the connection and may arrive after the window has its answer,
  // hence the polling.
  await expect.poll(() => calledOff.mock.calls).toHaveLength(1)
})
