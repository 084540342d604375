/*
 * Makes one call to an agent over gRPC and returns its last answer as JSON. The method's name
 * picks a table entry with the call's path, its serializers and the converters between JSON and
 * messages. A client is opened for this call alone, waits for its connection, sends the request
 * and is closed whatever the outcome. Each message that arrives overwrites the one before in a
 * shared variable, while those of a streaming method are also told at once.
 */
import {
  AgentCard,
  CancelTaskRequest,
  DeleteTaskPushNotificationConfigRequest,
  GetExtendedAgentCardRequest,
  GetTaskPushNotificationConfigRequest,
  GetTaskRequest,
  ListTaskPushNotificationConfigsRequest,
  ListTaskPushNotificationConfigsResponse,
  ListTasksRequest,
  ListTasksResponse,
  SendMessageRequest,
  SendMessageResponse,
  StreamResponse,
  SubscribeToTaskRequest,
  Task,
  TaskPushNotificationConfig,
} from '@a2a-js/sdk'
import { A2AService } from '@a2a-js/sdk/server/grpc'
import { type MethodDefinition, type StatusObject, status } from '@grpc/grpc-js'
import type { Ask } from '../../bridge/invoker'
import type { A2aRequests } from '../../bridge/services/a2a'
import type { Routed } from '../../request/model/transport-options'
import { onAbort } from '../abort-signals'
import { metadataFrom, openGrpcClient, untilConnected } from './grpc/grpc-client'

type A2aCall = Routed<Ask<A2aRequests, 'a2a:send'>>

/**
 * Takes the place of a message type where the answer has no content: whatever arrives becomes an
 * empty object.
 */
const nothing = { toJSON: () => ({}) }

/** Every method with what it takes and gives. */
const methods: Record<
  string,
  { call: unknown; takes: { fromJSON(json: unknown): unknown }; gives: { toJSON(message: never): unknown } }
> = {
  SendMessage: { call: A2AService.sendMessage, takes: SendMessageRequest, gives: SendMessageResponse },
  SendStreamingMessage: {
    call: A2AService.sendStreamingMessage,
    takes: SendMessageRequest,
    gives: StreamResponse,
  },
  GetTask: { call: A2AService.getTask, takes: GetTaskRequest, gives: Task },
  ListTasks: { call: A2AService.listTasks, takes: ListTasksRequest, gives: ListTasksResponse },
  CancelTask: { call: A2AService.cancelTask, takes: CancelTaskRequest, gives: Task },
  SubscribeToTask: { call: A2AService.subscribeToTask, takes: SubscribeToTaskRequest, gives: StreamResponse },
  GetExtendedAgentCard: {
    call: A2AService.getExtendedAgentCard,
    takes: GetExtendedAgentCardRequest,
    gives: AgentCard,
  },
  CreateTaskPushNotificationConfig: {
    call: A2AService.createTaskPushNotificationConfig,
    takes: TaskPushNotificationConfig,
    gives: TaskPushNotificationConfig,
  },
  GetTaskPushNotificationConfig: {
    call: A2AService.getTaskPushNotificationConfig,
    takes: GetTaskPushNotificationConfigRequest,
    gives: TaskPushNotificationConfig,
  },
  ListTaskPushNotificationConfigs: {
    call: A2AService.listTaskPushNotificationConfigs,
    takes: ListTaskPushNotificationConfigsRequest,
    gives: ListTaskPushNotificationConfigsResponse,
  },
  DeleteTaskPushNotificationConfig: {
    call: A2AService.deleteTaskPushNotificationConfig,
    takes: DeleteTaskPushNotificationConfigRequest,
    gives: nothing,
  },
}

/** One call of an agent over gRPC. Answers the last message; those of a stream are told as they come. */
export async function callAgent(
  { endpoint, method, params, headers, timeoutMs, maxResponseSize, network }: A2aCall,
  tell: (message: unknown) => void,
  stopped: AbortSignal,
): Promise<unknown> {
  // Looks at own entries only. A method named "toString" would otherwise find what objects inherit
  // and pass the check below.
  const known = Object.hasOwn(methods, method) ? methods[method] : undefined
  if (!known) throw new Error(`A2A has no method "${method}" over gRPC.`)
  const { takes, gives } = known
  const definition = known.call as MethodDefinition<unknown, never>
  const client = await openGrpcClient({
    address: endpoint,
    tls: /^https:/i.test(endpoint),
    maxResponseSize,
    network,
  })
  // A stop during the wait for a connection shuts the channel down, which ends that wait with an
  // error.
  onAbort(stopped, () => client.close())
  // One deadline serves both attempts: of 2000 ms, a first attempt that took 500 leaves 1500 for
  // the second. Zero or no timeout means no limit.
  const deadline = timeoutMs ? Date.now() + timeoutMs : Number.POSITIVE_INFINITY
  // Without a version an agent takes the call for one of the first protocol.
  const metadata = metadataFrom({ 'a2a-version': '1.0', ...headers })
  let result: unknown
  // Resolves with the status for failed calls too, so the code below can look at it before
  // anything is thrown.
  const exchange = (path: string) =>
    new Promise<StatusObject>((ended) => {
      // A unary call looks the same on the wire as a stream with one message each way, so one path
      // serves both kinds.
      const stream = client.makeBidiStreamRequest(
        path,
        definition.requestSerialize,
        definition.responseDeserialize,
        metadata,
        { deadline },
      )
      onAbort(stopped, () => stream.cancel())
      stream.on('data', (message) => {
        result = gives.toJSON(message as never)
        if (definition.responseStream) tell(result)
      })
      // The status tells it too.
      stream.on('error', () => {})
      stream.on('status', ended)
      // Params that do not convert throw inside the promise's executor, which rejects the
      // exchange.
      stream.end(takes.fromJSON(params ?? {}))
    })
  try {
    await untilConnected(client)
    let outcome = await exchange(definition.path)
    // Before its first release the protocol's service had another name.
    if (outcome.code === status.UNIMPLEMENTED) {
      // Turns a path that starts with "/lf.x" into "/x". If that is unimplemented too, the first
      // outcome is the one reported.
      const former = await exchange(definition.path.replace('/lf.', '/'))
      if (former.code !== status.UNIMPLEMENTED) outcome = former
    }
    // Messages told before a failure stay told, but the call as a whole throws, for example "5
    // NOT_FOUND: " and the details.
    if (outcome.code !== status.OK)
      throw new Error(`${outcome.code} ${status[outcome.code]}: ${outcome.details}`)
    return result
  } finally {
    client.close()
  }
}
