/*
 * Rewrites an A2A operation as an ordinary HTTP operation in a document of its own, so that code
 * which knows only HTTP can show how to call it. The settings under "x-a2a" give binding, version,
 * endpoint, method and example; what is absent gets a default. The request mapping then yields
 * URL, HTTP method and body, which are spread over servers, path, parameters and request body.
 * Operations without A2A marks pass through untouched.
 */
import { isRecord, type JsonObject, textOf } from '../../base/record'
import type { OpenApiDocument, Operation, Parameter } from '../../openapi/document'
import {
  type A2AConfig,
  type A2AVersion,
  isA2AStreamingMethod,
  writtenA2AVersion,
} from '../../request/model/a2a'
import { mapA2aRestRequest } from '../../request/model/a2a-http'
import type { ReferenceOperation } from './operations'

/** An operation as a client program calls it. */
interface CallableOperation {
  document: OpenApiDocument
  path: string
  method: string
  serverUrl?: string
}

/**
 * Names of both protocol versions; together with the task methods they decide which default
 * parameters a call gets.
 */
const sendingMethods = ['SendMessage', 'SendStreamingMessage', 'message/send', 'message/stream']
const taskMethods = [
  'GetTask',
  'CancelTask',
  'SubscribeToTask',
  'tasks/get',
  'tasks/cancel',
  'tasks/resubscribe',
]

/**
 * An A2A operation as plain HTTP, alone in its document; any other operation as it is. Fails where the binding or the
 * endpoint allows no HTTP request.
 */
export function a2aOperationToHttp(
  document: OpenApiDocument,
  { raw, path, method }: Pick<ReferenceOperation, 'raw' | 'path' | 'method'>,
  serverUrl?: string,
): CallableOperation {
  if (raw['x-protocol'] !== 'a2a' && !raw['x-a2a']) return { document, path, method, serverUrl }
  const config: A2AConfig = isRecord(raw['x-a2a']) ? raw['x-a2a'] : {}
  // Comes before the endpoint is parsed, so a gRPC binding is reported as such even if its
  // endpoint is unusable.
  const version = httpVersionOf(config)
  // An absolute endpoint ignores the server URL. A relative one, or the bare path, needs it: the
  // URL constructor throws without a base.
  const endpoint = new URL(textOf(config.endpoint) || path, serverUrl)
  if (endpoint.protocol !== 'http:' && endpoint.protocol !== 'https:') throw new Error('Invalid A2A endpoint')

  const isRest = config.binding === 'HTTP+JSON'
  const called = textOf(config.method) || (version === '0.3' ? 'message/send' : 'SendMessage')
  // The first example that is neither null nor undefined wins: the A2A settings, then the JSON
  // request body, then a generated envelope.
  const example = config.example ?? bodyExampleOf(raw) ?? envelope(version, called)
  // REST carries bare parameters, so {jsonrpc: "2.0", params: {id: "t 1"}} becomes {id: "t 1"}; a
  // generated envelope is unwrapped the same way.
  const request = isRest && isRecord(example) && example.jsonrpc ? example.params : example
  const sent = mapA2aRestRequest(endpoint.href, request, { binding: config.binding, method: called })
  // In JSON-RPC the method inside the body decides, since a written example may name another one
  // than the settings do.
  const streams = isA2AStreamingMethod(isRest ? called : isRecord(request) && request.method)

  const url = new URL(sent.url)
  // Both are left out of the copy: the first would mark the result as A2A again, and the old body
  // would survive on a request that sends none.
  const { 'x-a2a': _, requestBody: __, ...operation } = raw
  const http: Operation = {
    ...operation,
    'x-protocol': 'http',
    servers: [{ url: url.origin }],
    parameters: [
      ...(Array.isArray(raw.parameters) ? raw.parameters.filter((parameter) => !isOurHeader(parameter)) : []),
      header('Content-Type', 'application/json'),
      header('A2A-Version', version),
      header('Accept', streams ? 'text/event-stream' : 'application/json'),
      ...Array.from(url.searchParams, ([name, value]) => ({ name, in: 'query', ...textValue(value) })),
    ],
    ...(sent.body && {
      requestBody: {
        required: true,
        content: { 'application/json': { schema: { type: 'object' }, example: sent.body } },
      },
    }),
  }
  // Path items in OpenAPI have their methods in lower case.
  const httpMethod = sent.method.toLowerCase()
  return {
    document: { ...document, paths: { [url.pathname]: { [httpMethod]: http } } },
    path: url.pathname,
    method: httpMethod,
    serverUrl: url.origin,
  }
}

function httpVersionOf(config: A2AConfig): A2AVersion {
  const { binding = 'JSONRPC' } = config
  if (binding !== 'JSONRPC' && binding !== 'HTTP+JSON') {
    throw new Error('Use the native gRPC example for this binding.')
  }
  const version = writtenA2AVersion(config)
  if (binding === 'HTTP+JSON' && version === '0.3') throw new Error('REST requires A2A 1.0.')
  if (version !== '1.0' && version !== '0.3') throw new Error('Unsupported A2A version')
  return version
}

function bodyExampleOf({ requestBody }: Operation): unknown {
  const content = requestBody?.content?.['application/json']
  return isRecord(content) ? content.example : undefined
}

const envelope = (version: A2AVersion, method: string): JsonObject => ({
  jsonrpc: '2.0',
  id: 'request-1',
  method,
  params: defaultParams(version, method),
})

/**
 * GetTask gets {id: "task-id"}, SendMessage a greeting in the shape of its version, and a method
 * in neither list, such as ListTasks, an empty object.
 */
function defaultParams(version: A2AVersion, method: string): JsonObject {
  if (taskMethods.includes(method)) return { id: 'task-id' }
  if (!sendingMethods.includes(method)) return {}
  const message =
    version === '0.3'
      ? { kind: 'message', messageId: 'message-1', role: 'user', parts: [{ kind: 'text', text: 'Hello' }] }
      : { messageId: 'message-1', role: 'ROLE_USER', parts: [{ text: 'Hello' }] }
  return { message }
}

/**
 * Header names ignore case, so "accept" would double the generated "Accept". A query parameter of
 * that name stays.
 */
const isOurHeader = ({ in: location, name }: Parameter): boolean =>
  location === 'header' && ['accept', 'a2a-version', 'content-type'].includes(textOf(name).toLowerCase())

const textValue = (value: string) => ({ schema: { type: 'string', default: value }, example: value })

const header = (name: string, value: string): Parameter => ({
  name,
  in: 'header',
  required: true,
  ...textValue(value),
})
