import { isRecord, type JsonObject } from '../../base/record'
import type { Protocol } from '../../openapi/operation-protocol'
import { a2aConfigFromBody, DefaultA2AConfig, defaultA2ARequestBody } from './a2a'
import type { MessageGroup } from './message-group'

/** What the protocols have of their own in a request. */
export interface RequestProtocol {
  /** Of a new quick request, with the path that it gets when it joins a document. */
  method: 'GET' | 'POST'
  suggestedPath: string
  url: string
  /** The operation's "x-<protocol>" object: what a new one holds, and how an edited request changes it. */
  config?: JsonObject
  configure?: (config: JsonObject, request: EditedRequest) => JsonObject
  /** The body that a request starts with, unless its operation documents one. */
  body?: (config: JsonObject) => string
  /** For protocols that send named messages. */
  messageType?: MessageGroup['type']
}

export interface EditedRequest {
  url: string
  body: string
  messages: MessageGroup[]
}

const jsonText = (value: unknown): string => JSON.stringify(value, null, 2)

const anyQuery = 'query { __typename }'

export const requestProtocols: Record<Protocol, RequestProtocol> = {
  http: {
    method: 'GET',
    suggestedPath: '/resource',
    url: 'http://localhost:8080/resource',
  },
  sse: {
    method: 'GET',
    suggestedPath: '/events',
    url: 'http://localhost:8080/events',
  },
  websocket: {
    method: 'GET',
    suggestedPath: '/events',
    url: 'ws://localhost:8080/events',
    config: { url: 'ws://localhost:8080/events' },
    configure: (config, { url, messages }) => ({ ...config, url, messages }),
    messageType: 'text',
  },
  graphql: {
    method: 'POST',
    suggestedPath: '/graphql',
    url: 'http://localhost:4000/graphql',
    config: { endpoint: 'http://localhost:4000/graphql', query: anyQuery },
    configure: (config, { url, body }) => ({ ...config, endpoint: url, ...membersOf(body) }),
    body: ({ query, variables, operationName }) =>
      jsonText({ query: query || anyQuery, variables: variables ?? {}, operationName }),
  },
  grpc: {
    method: 'POST',
    suggestedPath: '/grpc',
    url: 'localhost:50051',
    config: { address: 'localhost:50051', service: '', method: '', kind: 'unary', reflection: true },
    configure: (config, { url, messages }) => ({ ...config, address: url, messages }),
    body: () => '{}',
    messageType: 'json',
  },
  mcp: {
    method: 'POST',
    suggestedPath: '/mcp',
    url: 'http://localhost:3000/mcp',
    config: { endpoint: 'http://localhost:3000/mcp', method: 'tools/list' },
    configure: (config, { url }) => ({ ...config, endpoint: url }),
    body: ({ method, name, uri, arguments: values }) =>
      jsonText({ method: method || 'tools/list', params: { name, uri, arguments: values } }),
  },
  a2a: {
    method: 'POST',
    suggestedPath: '/a2a',
    url: DefaultA2AConfig.endpoint,
    config: DefaultA2AConfig,
    configure: (config, { url, body }) => a2aConfigFromBody(config, url, body),
    body: (config) => jsonText(config.example ?? a2aBody(config)),
  },
}

/** A version or binding that we don't know is no reason to refuse the request an editor. */
function a2aBody(config: JsonObject): JsonObject {
  try {
    return defaultA2ARequestBody(config)
  } catch {
    return defaultA2ARequestBody()
  }
}

function membersOf(jsonBody: string): JsonObject {
  try {
    const members: unknown = JSON.parse(jsonBody)
    return isRecord(members) ? members : {}
  } catch {
    return {}
  }
}
