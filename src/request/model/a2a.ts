import { newId } from '../../base/id'
import { isRecord, type JsonObject, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'

export type A2AVersion = '1.0' | '0.3'
export type A2ABinding = 'JSONRPC' | 'HTTP+JSON' | 'GRPC'

/** An operation's "x-a2a" object, as far as a request reads it. It is typed by hand: anything may stand there. */
export interface A2AConfig extends JsonObject {
  version?: unknown
  binding?: unknown
  method?: unknown
  endpoint?: unknown
  agentCardUrl?: unknown
  /** The last body that was fit to be sent. */
  example?: unknown
}

/** The first method of a version is its default. */
export const A2A_METHODS = {
  '1.0': [
    'SendMessage',
    'SendStreamingMessage',
    'GetTask',
    'ListTasks',
    'CancelTask',
    'SubscribeToTask',
    'GetExtendedAgentCard',
    'CreateTaskPushNotificationConfig',
    'GetTaskPushNotificationConfig',
    'ListTaskPushNotificationConfigs',
    'DeleteTaskPushNotificationConfig',
  ],
  '0.3': [
    'message/send',
    'message/stream',
    'tasks/get',
    'tasks/cancel',
    'tasks/resubscribe',
    'agent/getAuthenticatedExtendedCard',
    'tasks/pushNotificationConfig/set',
    'tasks/pushNotificationConfig/get',
    'tasks/pushNotificationConfig/list',
    'tasks/pushNotificationConfig/delete',
  ],
} as const satisfies Record<A2AVersion, readonly string[]>

const bindings: readonly unknown[] = ['JSONRPC', 'HTTP+JSON', 'GRPC'] satisfies A2ABinding[]
const streamingMethods = ['SendStreamingMessage', 'SubscribeToTask', 'message/stream', 'tasks/resubscribe']

export const DefaultA2AConfig = {
  version: '1.0',
  binding: 'JSONRPC',
  endpoint: 'http://localhost:9999/',
  agentCardUrl: 'http://localhost:9999/.well-known/agent-card.json',
  method: 'SendMessage',
} as const satisfies A2AConfig

/** A request begins with the card beside its first address. Who types another address means the card there. */
export function withCardOfEndpoint(config: A2AConfig): A2AConfig {
  const { agentCardUrl, ...others } = config
  const { endpoint: first, agentCardUrl: card } = DefaultA2AConfig
  const endpoint = textOf(config.endpoint)
  if (agentCardUrl !== card || endpoint.startsWith(first)) return config
  if (!URL.canParse(endpoint)) return others
  const { origin } = new URL(endpoint)
  return { ...others, agentCardUrl: card.replace(new URL(first).origin, origin) }
}

const isMethodOf = (version: A2AVersion, method: unknown): method is string =>
  (A2A_METHODS[version] as readonly unknown[]).includes(method)

/** JSON-RPC wraps the parameters that the other bindings send as they are. */
const isEnveloped = ({ binding }: A2AConfig): boolean => (binding ?? 'JSONRPC') === 'JSONRPC'

/** The version as it is written: YAML reads one without quotes as a number. */
export const writtenA2AVersion = ({ version }: A2AConfig): unknown =>
  typeof version === 'number' ? version.toFixed(1) : (version ?? '1.0')

export function checkA2AVersion(config: A2AConfig): A2AVersion {
  const version = writtenA2AVersion(config)
  if (version !== '1.0' && version !== '0.3') throw new Error(`Unsupported A2A version: ${textOf(version)}`)
  if (!bindings.includes(config.binding ?? 'JSONRPC')) throw new Error('Unknown A2A binding.')
  if (version === '0.3' && !isEnveloped(config)) {
    throw new Error('A2A 0.3 supports JSON-RPC here. Select A2A 1.0 for REST/gRPC.')
  }
  return version
}

export const isA2AStreamingMethod = (method: unknown): boolean => streamingMethods.includes(textOf(method))

/** A body that the method accepts, ready to be filled in. */
export function defaultA2ARequestBody(config: A2AConfig = {}): JsonObject {
  const version = checkA2AVersion(config)
  const method = textOf(config.method) || A2A_METHODS[version][0]
  const params = defaultParams(version, method)
  return isEnveloped(config) ? { jsonrpc: '2.0', id: newId(), method, params } : params
}

function defaultParams(version: A2AVersion, method: string): JsonObject {
  switch (method) {
    case 'SendMessage':
    case 'SendStreamingMessage':
    case 'message/send':
    case 'message/stream':
      return {
        message:
          version === '1.0'
            ? { messageId: newId(), role: 'ROLE_USER', parts: [{ text: 'Hello' }] }
            : { kind: 'message', messageId: newId(), role: 'user', parts: [{ kind: 'text', text: 'Hello' }] },
      }
    case 'GetTask':
    case 'CancelTask':
    case 'SubscribeToTask':
    case 'tasks/get':
    case 'tasks/cancel':
    case 'tasks/resubscribe':
      return { id: '' }
    case 'CreateTaskPushNotificationConfig':
      return { taskId: '', id: '', url: 'https://client.example.com/notifications' }
    case 'ListTaskPushNotificationConfigs':
      return { taskId: '' }
    case 'GetTaskPushNotificationConfig':
    case 'DeleteTaskPushNotificationConfig':
      return { taskId: '', id: '' }
    default:
      return {}
  }
}

/** The method that goes out: a body with an envelope names its own. */
export function sentA2AMethod(config: A2AConfig, bodyText: string): unknown {
  const body = isEnveloped(config) ? tryJson(bodyText) : undefined
  return isRecord(body) && typeof body.method === 'string' ? body.method : config.method
}

/** The same but for what is made up anew each time. */
const plain = (body: unknown): string => JSON.stringify(body).replace(/"(?:id|messageId)":"[^"]*",?/g, '')

/** The body once another method was chosen for it. What somebody has written stays; a template makes way for the next. */
export function bodyForA2AMethod(before: A2AConfig, config: A2AConfig, bodyText: string): string {
  const body = tryJson(bodyText)
  if (!isEnveloped(config) || !isRecord(body)) return bodyText
  const template = defaultA2ARequestBody({ ...before, method: body.method })
  if (plain(body) === plain(template)) return JSON.stringify(defaultA2ARequestBody(config), null, 2)
  const renamed = bodyText.replace(
    /("method"\s*:\s*)"[^"]*"/,
    (_, name: string) => name + JSON.stringify(config.method),
  )
  const read = tryJson(renamed)
  return isRecord(read) && read.method === config.method
    ? renamed
    : JSON.stringify({ ...body, method: config.method }, null, 2)
}

/** Fails unless the parsed body may be sent as it stands. */
export function validateA2ARequest(
  body: unknown,
  config: A2AConfig,
): { version: A2AVersion; streaming: boolean } {
  const version = checkA2AVersion(config)
  if (!isEnveloped(config)) {
    if (!isRecord(body) || 'jsonrpc' in body) {
      throw new Error(
        'REST/gRPC requires a request object, without a JSON-RPC envelope. Generate a request body template when switching bindings.',
      )
    }
    if (!isMethodOf(version, config.method)) throw new Error(`Unknown A2A method: ${textOf(config.method)}`)
    return { version, streaming: isA2AStreamingMethod(config.method) }
  }
  const enveloped =
    isRecord(body) &&
    body.jsonrpc === '2.0' &&
    (typeof body.id === 'string' || typeof body.id === 'number') &&
    isRecord(body.params)
  if (!enveloped) throw new Error('A2A requires a JSON-RPC 2.0 object with an id and object params.')
  if (!isMethodOf(version, body.method))
    throw new Error(`Unknown A2A ${version} method: ${textOf(body.method)}`)
  return { version, streaming: isA2AStreamingMethod(body.method) }
}

/** The "x-a2a" object of an edited request. A body that could not be sent leaves method and example as they were. */
export function a2aConfigFromBody(config: A2AConfig, endpoint: string, bodyText: string): A2AConfig {
  const changed = withCardOfEndpoint({ ...config, endpoint })
  try {
    const example = JSON.parse(bodyText)
    validateA2ARequest(example, config)
    return { ...changed, method: isEnveloped(config) ? example.method : config.method, example }
  } catch {
    return changed
  }
}
