import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type { Operation, Schema } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'

/** Whose fields: of what the client sends, or of what the server does. */
export type ContractSide = 'requestSchema' | 'responseSchema'

const eventStream = 'text/event-stream'

/** The object beside an operation that describes what its protocol adds to HTTP. */
export const contractOf = (operation: Operation): JsonObject =>
  recordOf(operation[`x-${operationProtocol(operation)}`])

export const messagesOf = (operation: Operation): JsonObject[] =>
  listOf(contractOf(operation).messages).map(recordOf)

export const withContract = (operation: Operation, changes: JsonObject): Operation => ({
  ...operation,
  [`x-${operationProtocol(operation)}`]: { ...contractOf(operation), ...changes },
})

export const withMessage = (operation: Operation, index: number, changes: JsonObject): Operation => {
  const messages = messagesOf(operation)
  return withContract(operation, { messages: messages.with(index, { ...messages[index], ...changes }) })
}

/** @param message the place of one message; undefined for the operation as a whole */
export function contractSchema(operation: Operation, side: ContractSide, message?: number): Schema {
  const isRequest = side === 'requestSchema'
  const target = message === undefined ? contractOf(operation) : recordOf(messagesOf(operation)[message])
  const candidates = [
    !isRequest && operationProtocol(operation) === 'sse' && eventMedia(operation).itemSchema,
    isRequest && message === undefined && (target.variablesSchema ?? target.argumentsSchema),
    target[side],
    target[isRequest ? 'inputSchema' : 'outputSchema'],
  ]
  return (candidates.find(isRecord) as Schema | undefined) ?? { type: 'object', properties: {} }
}

export function withContractSchema(
  operation: Operation,
  side: ContractSide,
  schema: Schema,
  message?: number,
): Operation {
  const protocol = operationProtocol(operation)
  if (protocol === 'sse' && side === 'responseSchema') return withEventSchema(operation, schema)
  if (message !== undefined) return withMessage(operation, message, { [side]: schema })
  const ownNames: Partial<Record<typeof protocol, string>> = {
    graphql: 'variablesSchema',
    mcp: 'argumentsSchema',
  }
  const name = side === 'requestSchema' ? (ownNames[protocol] ?? side) : side
  return withContract(operation, { [name]: schema })
}

/** The response that streams events, and its code. */
function eventResponse({ responses }: Operation): [code: string, response: JsonObject] {
  const found = Object.entries(recordOf(responses)).find(([, response]) =>
    Object.hasOwn(recordOf(recordOf(response).content), eventStream),
  )
  const [code, response] = found ?? ['200', recordOf(responses)['200']]
  return [code, isRecord(response) ? response : { description: 'Event stream' }]
}

const eventMedia = (operation: Operation): JsonObject =>
  recordOf(recordOf(eventResponse(operation)[1].content)[eventStream])

function withEventSchema(operation: Operation, itemSchema: Schema): Operation {
  const [code, response] = eventResponse(operation)
  const content = { ...recordOf(response.content), [eventStream]: { ...eventMedia(operation), itemSchema } }
  return { ...operation, responses: { ...operation.responses, [code]: { ...response, content } } }
}
