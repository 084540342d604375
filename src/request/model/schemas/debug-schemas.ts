import { isRecord, type JsonObject } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import type { OpenApiDocument, Operation, Schema } from '../../../openapi/document'
import type { Protocol } from '../../../openapi/operation-protocol'
import type { DiscoveryResult } from '../discovery-result'
import type { MessageGroup } from '../message-group'
import type { GraphqlOperationSchemas } from './graphql-operation-schemas'
import { inlineSchema } from './inline-schema'
import { pruneSchemaForDirection, requestSchemaFor, responseSchemaFor } from './operation-schemas'

/** What decides over the schemas of an open request. */
export interface DebugSchemaSource {
  protocol: Protocol
  document?: OpenApiDocument
  operation?: Operation
  /** The operation's "x-<protocol>" object. */
  protocolConfig: JsonObject
  messageGroups: readonly Pick<MessageGroup, 'id' | 'requestSchema' | 'responseSchema'>[]
  selectedMessage: string
  bodyType: string
  /** Read for GraphQL and MCP only. */
  body: string
  /** Of the last answer. */
  status?: number
  responseType?: string
  discovery: DiscoveryResult | null
}

/** Schemas that hold all that they refer to, for whoever edits or shows a part of the request. */
export interface DebugSchemas {
  request?: Schema
  response?: Schema
  /** Of a GraphQL query. */
  variables?: Schema
  /** What the server's schema has against the query. */
  queryProblems?: string[]
  /** Any message of a stream, where there are several. */
  streamRequest?: Schema
  streamResponse?: Schema
  /** The request has more than one message. */
  grouped: boolean
}

/** @param graphql what the server's schema says about the query */
export function debugSchemas(source: DebugSchemaSource, graphql?: GraphqlOperationSchemas): DebugSchemas {
  const { protocol, document = {}, operation = {}, protocolConfig, messageGroups, discovery } = source
  const first = (...candidates: unknown[]) => {
    for (const candidate of candidates) {
      const schema = inlineSchema(candidate, document)
      if (schema !== undefined) return schema
    }
    return undefined
  }

  const message = messageGroups.find(({ id }) => id === source.selectedMessage) ?? messageGroups[0]
  const method = discovery?.services
    ?.find(({ name }) => name === protocolConfig.service)
    ?.methods.find(({ name }) => name === protocolConfig.method)
  const mcp =
    protocol === 'mcp' ? mcpEnvelopes(parsedObject(source.body), protocolConfig, discovery) : undefined
  const responseType = source.responseType || (protocol === 'sse' ? 'text/event-stream' : 'application/json')

  const request = first(
    mcp?.request,
    message?.requestSchema,
    method?.requestSchema,
    protocolConfig.requestSchema,
    requestSchemaFor(operation, source.bodyType || 'application/json', document),
  )
  const response = first(
    graphql?.response,
    mcp?.response,
    message?.responseSchema,
    method?.responseSchema,
    protocolConfig.responseSchema,
    responseSchemaFor(operation, source.status, responseType, document),
  )
  const anyMessage = (key: 'requestSchema' | 'responseSchema') => {
    const schemas = messageGroups.map((group) => first(group[key], method?.[key], protocolConfig[key]))
    if (messageGroups.length < 2 || schemas.includes(undefined)) return undefined
    return { anyOf: schemas }
  }
  return {
    request: request && pruneSchemaForDirection(request, 'request'),
    response: response && pruneSchemaForDirection(response, 'response'),
    variables: first(graphql?.variables, protocolConfig.variablesSchema),
    queryProblems: graphql?.errors,
    streamRequest: anyMessage('requestSchema'),
    streamResponse: anyMessage('responseSchema'),
    grouped: messageGroups.length > 1,
  }
}

function parsedObject(json: string): JsonObject {
  const value = tryJson(json)
  return isRecord(value) ? value : {}
}

/** What a call of a tool looks like on its way, and its answer. */
function mcpEnvelopes(
  { method, params }: JsonObject,
  { argumentsSchema }: JsonObject,
  discovery: DiscoveryResult | null,
): { request?: Schema; response?: Schema } {
  const name = isRecord(params) ? params.name : undefined
  const tool =
    method === 'tools/call'
      ? discovery?.capabilities?.find((capability) => capability.kind === 'tool' && capability.name === name)
      : undefined
  const input = inlineSchema(tool?.inputSchema) ?? inlineSchema(argumentsSchema)
  const output = inlineSchema(tool?.outputSchema)
  return {
    request: input && {
      type: 'object',
      properties: {
        jsonrpc: { const: '2.0' },
        method: { const: 'tools/call' },
        params: {
          type: 'object',
          properties: { name: { type: 'string' }, arguments: input },
          required: ['name', 'arguments'],
        },
      },
      required: ['method', 'params'],
    },
    response: output && {
      type: 'object',
      properties: { result: { type: 'object', properties: { structuredContent: output } } },
    },
  }
}
