/*
 * Starts an agent for tests that can be reached by JSON-RPC over HTTP and by gRPC. Both ways lead
 * to one request handler and so share its task store and the executor `agent`. The card is made
 * once the HTTP port is known, and its gRPC address is put in after that server is bound as well.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { AgentCard, formatSSEEvent, Message, SSE_HEADERS, Task, TaskStatusUpdateEvent } from '@a2a-js/sdk'
import {
  AgentEvent,
  type AgentExecutor,
  DefaultRequestHandler,
  InMemoryTaskStore,
  JsonRpcTransportHandler,
  ServerCallContext,
} from '@a2a-js/sdk/server'
import { A2AService, grpcService, UserBuilder } from '@a2a-js/sdk/server/grpc'
import { Server, ServerCredentials } from '@grpc/grpc-js'

/** Says "work" takes a task through its states; "wait" begins one that never ends; anything else is said back. */
const agent: AgentExecutor = {
  async execute({ userMessage, taskId, contextId }, bus) {
    const content = userMessage.parts[0]?.content
    // Only the first part is read. Without text in it the answer is just ` too`; `hi` becomes `hi
    // too`.
    const text = content?.$case === 'text' ? content.value : ''
    const move = (state: string) =>
      bus.publish(
        AgentEvent.statusUpdate(TaskStatusUpdateEvent.fromJSON({ taskId, contextId, status: { state } })),
      )
    if (text !== 'work' && text !== 'wait') {
      const answer = { messageId: 'answer', contextId, role: 'ROLE_AGENT', parts: [{ text: `${text} too` }] }
      bus.publish(AgentEvent.message(Message.fromJSON(answer)))
    } else {
      // The task itself is announced first, since the updates that follow refer to it by its id.
      bus.publish(
        AgentEvent.task(Task.fromJSON({ id: taskId, contextId, status: { state: 'TASK_STATE_SUBMITTED' } })),
      )
      move('TASK_STATE_WORKING')
      // This promise never settles, so `bus.finished()` is not reached and the task stays in its
      // working state.
      if (text === 'wait') return new Promise(() => {})
      move('TASK_STATE_COMPLETED')
    }
    bus.finished()
  },
  cancelTask: async () => {},
}

/** An agent that answers over gRPC at `grpc`, and with JSON-RPC over HTTP at `endpoint`, where its card lies too. */
export async function startAgent() {
  const http = createServer()
  await new Promise<void>((listening) => http.listen(0, '127.0.0.1', listening))
  const endpoint = `http://127.0.0.1:${(http.address() as AddressInfo).port}/`
  const card = AgentCard.fromJSON({
    name: 'Echo',
    description: 'Says it again.',
    version: '1.0.0',
    supportedInterfaces: ['JSONRPC', 'GRPC'].map((protocolBinding) => ({
      url: endpoint,
      protocolBinding,
      protocolVersion: '1.0',
    })),
    capabilities: { streaming: true },
    defaultInputModes: ['text/plain'],
    defaultOutputModes: ['text/plain'],
    skills: [{ id: 'echo', name: 'Echo', description: 'Says it again.', tags: ['text'] }],
  })
  const requestHandler = new DefaultRequestHandler(card, new InMemoryTaskStore(), agent)

  const rpc = new JsonRpcTransportHandler(requestHandler)
  http.on('request', async (request, response) => {
    response.setHeader('Content-Type', 'application/json')
    // Any GET gets the card, whatever its path. It is serialised for each request and so includes
    // the gRPC address set below.
    if (request.method === 'GET') return response.end(JSON.stringify(AgentCard.toJSON(card)))
    let text = ''
    for await (const chunk of request) text += chunk
    const answer = await rpc.handle(JSON.parse(text), new ServerCallContext({ requestedVersion: '1.0' }))
    // A streaming method gives an async iterable, which goes out as server-sent events; any other
    // answer is a single JSON object.
    if (!(Symbol.asyncIterator in answer)) return response.end(JSON.stringify(answer))
    // Headers given to `writeHead` win over those set before, so the JSON content type does not
    // apply to the stream.
    response.writeHead(200, SSE_HEADERS)
    for await (const event of answer) response.write(formatSSEEvent(event))
    response.end()
  })

  const grpc = new Server()
  grpc.addService(A2AService, grpcService({ requestHandler, userBuilder: UserBuilder.noAuthentication }))
  const port = await new Promise<number>((resolve, reject) =>
    grpc.bindAsync('127.0.0.1:0', ServerCredentials.createInsecure(), (error, port) =>
      error ? reject(error) : resolve(port),
    ),
  )
  const grpcEndpoint = `http://127.0.0.1:${port}`
  // Index 1 is the GRPC entry, by the order of the list in the card. Until here it held the HTTP
  // address as a stopgap.
  card.supportedInterfaces[1]!.url = grpcEndpoint
  return {
    endpoint,
    grpc: grpcEndpoint,
    // A stream opened with "wait" does not end by itself, so calls and connections are cut off and
    // not waited for.
    close() {
      grpc.forceShutdown()
      http.closeAllConnections()
      http.close()
    },
  }
}
