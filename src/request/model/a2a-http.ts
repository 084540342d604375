import { isRecord, type JsonObject, textOf } from '../../base/record'

/** An A2A request as HTTP carries it. */
export interface A2aHttpRequest {
  url: string
  method: 'POST' | 'GET' | 'DELETE'
  /** The request itself; absent where the address says everything. */
  body?: JsonObject
}

interface Route {
  method: A2aHttpRequest['method']
  /** Members of the request stand in braces. */
  path: string
  query?: string[]
  /** Of a POST that sends none. */
  withoutBody?: true
}

const configs = '/tasks/{taskId}/pushNotificationConfigs'

const routes: Record<string, Route> = {
  SendMessage: { method: 'POST', path: '/message:send' },
  SendStreamingMessage: { method: 'POST', path: '/message:stream' },
  GetTask: { method: 'GET', path: '/tasks/{id}', query: ['historyLength'] },
  ListTasks: {
    method: 'GET',
    path: '/tasks',
    query: [
      'contextId',
      'status',
      'pageSize',
      'pageToken',
      'historyLength',
      'statusTimestampAfter',
      'includeArtifacts',
    ],
  },
  CancelTask: { method: 'POST', path: '/tasks/{id}:cancel', withoutBody: true },
  SubscribeToTask: { method: 'POST', path: '/tasks/{id}:subscribe', withoutBody: true },
  GetExtendedAgentCard: { method: 'GET', path: '/extendedAgentCard' },
  CreateTaskPushNotificationConfig: { method: 'POST', path: configs },
  ListTaskPushNotificationConfigs: { method: 'GET', path: configs, query: ['pageSize', 'pageToken'] },
  GetTaskPushNotificationConfig: { method: 'GET', path: `${configs}/{id}` },
  DeleteTaskPushNotificationConfig: { method: 'DELETE', path: `${configs}/{id}` },
}

/** Fails with a message for the user when the binding has no such request, or the request lacks a member. */
export function mapA2aRestRequest(
  endpoint: string,
  request: unknown,
  { binding, method }: { binding?: unknown; method?: unknown },
): A2aHttpRequest {
  if (!isRecord(request)) throw new Error('Invalid A2A request.')
  const url = new URL(endpoint)
  const isHttp = url.protocol === 'http:' || url.protocol === 'https:'
  if (!isHttp || url.username || url.password) {
    throw new Error('Use an HTTP(S) endpoint without embedded credentials.')
  }
  if (!binding || binding === 'JSONRPC') return { url: url.href, method: 'POST', body: request }
  if (binding !== 'HTTP+JSON') throw new Error('gRPC requires the desktop transport.')
  if (url.search || url.hash) throw new Error('REST base endpoint must not contain a query or fragment.')
  const name = textOf(method)
  const route = Object.hasOwn(routes, name) ? routes[name] : undefined
  if (!route) throw new Error('Unsupported A2A REST method.')

  const path = route.path.replace(/\{(\w+)\}/g, (_, member: string) => {
    const value = request[member]
    if (typeof value !== 'string' || !value.trim()) throw new Error(`A2A ${name} requires ${member}.`)
    return encodeURIComponent(value)
  })
  const tenant = request.tenant ? `/${encodeURIComponent(String(request.tenant))}` : ''
  url.pathname = url.pathname.replace(/\/+$/, '') + tenant + path
  for (const member of route.query ?? []) {
    const value = request[member]
    if (value === undefined) continue
    if (!['string', 'number', 'boolean'].includes(typeof value)) {
      throw new Error(`Invalid query parameter: ${member}`)
    }
    url.searchParams.set(member, String(value))
  }
  const hasBody = route.method === 'POST' && !route.withoutBody
  return { url: url.href, method: route.method, ...(hasBody && { body: request }) }
}
