import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type { MediaType, OpenApiDocument, Operation, Schema } from '../../openapi/document'
import { operationProtocol, type Protocol } from '../../openapi/operation-protocol'
import { dereference } from '../../openapi/references/resolve-reference'
import { writtenMessage } from '../../request/model/message-group'
import { eventTypeIn } from './viewer-protocol'

/** Whose fields: of what the client sends, or of what the server does. */
export type ContractSide = 'requestSchema' | 'responseSchema'

/** How some protocols call what the client sends. */
const requestNames: Partial<Record<Protocol, string>> = { graphql: 'variablesSchema', mcp: 'argumentsSchema' }

/** The object beside an operation that describes what its protocol adds to HTTP. */
export const contractOf = (operation: Operation): JsonObject =>
  recordOf(operation[`x-${operationProtocol(operation)}`])

export const messagesOf = (operation: Operation): JsonObject[] =>
  listOf(contractOf(operation).messages).map((each) => writtenMessage(each) ?? {})

export const withContract = (operation: Operation, changes: JsonObject): Operation => ({
  ...operation,
  [`x-${operationProtocol(operation)}`]: { ...contractOf(operation), ...changes },
})

export const withMessage = (operation: Operation, index: number, changes: JsonObject): Operation => {
  // The others stay as somebody has written them.
  const messages: unknown[] = listOf(contractOf(operation).messages)
  return withContract(operation, {
    messages: messages.with(index, { ...writtenMessage(messages[index]), ...changes }),
  })
}

/** @param message the place of one message; undefined for the operation as a whole */
export function contractSchema(
  document: OpenApiDocument,
  operation: Operation,
  side: ContractSide,
  message?: number,
): Schema {
  const protocol = operationProtocol(operation)
  const isRequest = side === 'requestSchema'
  const { media } = eventsOf(document, operation)
  const target = message === undefined ? contractOf(operation) : recordOf(messagesOf(operation)[message])
  const candidates = [
    !isRequest && protocol === 'sse' && (media.itemSchema ?? media.schema),
    ...(isRequest && message === undefined
      ? [target[requestNames[protocol] ?? ''], target.variablesSchema, target.argumentsSchema]
      : []),
    target[side],
    target[isRequest ? 'inputSchema' : 'outputSchema'],
  ]
  return (candidates.find(isRecord) as Schema | undefined) ?? { type: 'object', properties: {} }
}

export function withContractSchema(
  document: OpenApiDocument,
  operation: Operation,
  side: ContractSide,
  schema: Schema,
  message?: number,
): Operation {
  const protocol = operationProtocol(operation)
  if (protocol === 'sse' && side === 'responseSchema') return withEventSchema(document, operation, schema)
  if (message !== undefined) return withMessage(operation, message, { [side]: schema })
  const name = side === 'requestSchema' ? (requestNames[protocol] ?? side) : side
  return withContract(operation, { [name]: schema })
}

/** Where the events of a stream are described, or would be. */
function eventsOf(document: OpenApiDocument, { responses }: Operation) {
  const read = Object.entries(recordOf(responses)).map(([code, response]): [string, JsonObject] => [
    code,
    recordOf(dereference(response, document)),
  ])
  const [code, response] = read.find(([, { content }]) => eventTypeIn(content)) ??
    read.find(([code]) => code === '200') ?? ['200', { description: 'Event stream' }]
  const content = recordOf(response.content) as Record<string, MediaType>
  const type = eventTypeIn(content) ?? 'text/event-stream'
  return { code, response, content, type, media: recordOf(content[type]) }
}

function withEventSchema(document: OpenApiDocument, operation: Operation, schema: Schema): Operation {
  const { code, response, content, type, media } = eventsOf(document, operation)
  // Older documents describe an event by the schema of its media type.
  const name = media.schema !== undefined && media.itemSchema === undefined ? 'schema' : 'itemSchema'
  const changed = { ...response, content: { ...content, [type]: { ...media, [name]: schema } } }
  return { ...operation, responses: { ...operation.responses, [code]: changed } }
}
