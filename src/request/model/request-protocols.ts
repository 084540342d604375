import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { Protocol } from '../../openapi/operation-protocol'
import { a2aConfigFromBody, DefaultA2AConfig, defaultA2ARequestBody } from './a2a'
import type { MessageGroup } from './message-group'

/** What a protocol's requests have of their own. */
export interface RequestProtocol {
  /** Of a new quick request, with the path that it gets when it joins a document. */
  method: 'GET' | 'POST'
  suggestedPath: string
  url: string
  /** The member of the operation's "x-<protocol>" object that holds the URL; without it there is no such object. */
  urlMember?: 'url' | 'endpoint' | 'address'
  /** What else a new object holds. */
  config?: JsonObject
  /** The body of a request that nobody has edited; without it the operation's documentation has one. */
  body?: (config: JsonObject) => string
  /** What an edited request changes in the object, beside the URL and the messages. */
  changes?: (config: JsonObject, url: string, body: string) => JsonObject | undefined
  /** For protocols that send named messages. */
  messageType?: MessageGroup['type']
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
    urlMember: 'url',
    messageType: 'text',
  },
  graphql: {
    method: 'POST',
    suggestedPath: '/graphql',
    url: 'http://localhost:4000/graphql',
    urlMember: 'endpoint',
    config: { query: anyQuery },
    body: ({ query, variables, operationName }) =>
      jsonText({ query: query || anyQuery, variables: variables ?? {}, operationName }),
    changes: (_, __, body) => {
      const written = membersOf(body)
      return written && { variables: undefined, operationName: undefined, ...written }
    },
  },
  grpc: {
    method: 'POST',
    suggestedPath: '/grpc',
    url: 'localhost:50051',
    urlMember: 'address',
    config: { service: '', method: '', kind: 'unary', reflection: true },
    body: () => '{}',
    messageType: 'json',
  },
  mcp: {
    method: 'POST',
    suggestedPath: '/mcp',
    url: 'http://localhost:3000/mcp',
    urlMember: 'endpoint',
    config: { method: 'tools/list' },
    body: ({ method, params, name, uri, arguments: values }) =>
      jsonText({
        method: method || 'tools/list',
        params: { ...recordOf(params), name, uri, arguments: values },
      }),
    changes: (_, __, body) => {
      const { method, params } = membersOf(body) ?? {}
      if (!method) return undefined
      const { name, uri, arguments: values, ...others } = recordOf(params)
      return { method, name, uri, arguments: values, params: isEmpty(others) ? undefined : others }
    },
  },
  a2a: {
    method: 'POST',
    suggestedPath: '/a2a',
    url: DefaultA2AConfig.endpoint,
    urlMember: 'endpoint',
    config: DefaultA2AConfig,
    body: (config) => jsonText(config.example ?? a2aBody(config)),
    changes: a2aConfigFromBody,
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

const isEmpty = (record: JsonObject): boolean => Object.keys(record).length === 0

/** Undefined for what somebody is still typing. */
function membersOf(jsonBody: string): JsonObject | undefined {
  const members = tryJson(jsonBody)
  return isRecord(members) ? members : undefined
}
