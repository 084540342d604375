/*
 * Turns an operation called through a protocol such as gRPC or GraphQL into a list of Markdown
 * blocks, which operationText joins. The protocol's settings are read once, and the endpoint,
 * messages and schemas are taken from that result. Expanding a schema also reports references to
 * the shared schema writer, so its sections have to be asked for after these blocks are built.
 */
import { type JsonObject, listOf, textOf } from '../../../base/record'
import type { Protocol } from '../../../openapi/operation-protocol'
import { publicPart, publicSettings } from '../../../openapi/secrets/document'
import { writtenMessage } from '../../../request/model/message-group'
import { displayValue } from '../display-value'
import type { ReferenceOperation } from '../operations'
import type { Translate } from '../viewer-messages'
import { protocolSettings } from '../viewer-protocol'
import { type OperationContext, signInBlocks } from './call-details'
import { expandSchema } from './expand-schema'
import { withClosedCode } from './foreign-markdown'
import { fenced, fencedJson, singleLine } from './markdown-text'

/**
 * Caps the websocket messages written out with body and response; the first ones are kept.
 */
const mostMessages = 100

/** An operation that is no plain HTTP, with how it is called and the fields of its messages. */
export function protocolBlocks(
  operation: ReferenceOperation,
  protocol: Protocol,
  context: OperationContext,
): (string | undefined)[] {
  const { raw, path, description, parameters, requestBody, responses } = operation
  const { document, translate, schemas } = context
  // Later steps read these settings instead of raw, so what publicSettings has replaced doesn't
  // come back through a message or schema.
  const settings = publicSettings(protocolSettings(raw, protocol))
  const messages = listOf(settings.messages)
    .map(writtenMessage)
    .filter((each) => each !== undefined)
  // An undefined value yields an empty list, so spreading it leaves no heading without content.
  const section = (title: string, value: unknown) =>
    value === undefined ? [] : [`## ${translate(title)}`, fencedJson(value)]
  const expanded = (schema: unknown) => publicPart(expandSchema(document, schema, translate, schemas.mention))
  const schemaSection = (title: string, ...names: string[]) => {
    // The order of the names decides: with both variablesSchema and inputSchema set,
    // variablesSchema is shown. Null counts as absent.
    const schema = names.map((name) => settings[name]).find((value) => value !== undefined && value !== null)
    return section(title, schema && expanded(schema))
  }
  // An empty description leaves a falsy entry here, which operationText drops before it shifts
  // headings.
  return [
    `# ${singleLine(textOf(raw.summary) || path)}`,
    `${protocol.toUpperCase()} ${path}`,
    description && withClosedCode(description),
    ...signInBlocks(operation, context),
    ...(protocol === 'websocket'
      ? [
          `${translate('Endpoint')}: ${displayValue(settings.url || path)}`,
          ...messages.slice(0, mostMessages).flatMap((message, at) => messageBlocks(message, at, translate)),
        ]
      : section('Request', settings)),
    ...section('Connection parameters', parameters.length > 0 ? publicPart(parameters) : undefined),
    ...schemaSection('Request schema', 'variablesSchema', 'argumentsSchema', 'requestSchema', 'inputSchema'),
    ...schemaSection('Response schema', 'responseSchema', 'outputSchema'),
    ...messages.flatMap((message) =>
      (['requestSchema', 'responseSchema'] as const).flatMap((side) => {
        // Each side stands by itself: a message with just a responseSchema gets one section.
        if (message[side] === undefined) return []
        const title = translate(side === 'requestSchema' ? 'Request schema' : 'Response schema')
        return [
          `### ${singleLine(textOf(message.name) || translate('Message'))} · ${title}`,
          fencedJson(expanded(message[side])),
        ]
      }),
    ),
    ...section('Request body', publicPart(requestBody)),
    ...section('Responses', responses.size > 0 ? publicPart(Object.fromEntries(responses)) : undefined),
  ]
}

/**
 * The position counts from zero, so an unnamed message at 1 is headed "Message 2". A missing or
 * null body gives an empty block, while a missing response gives a sentence instead.
 */
function messageBlocks(message: JsonObject, at: number, translate: Translate): string[] {
  const type = textOf(message.type) || 'text'
  return [
    `## ${singleLine(textOf(message.name) || `${translate('Message')} ${at + 1}`)}`,
    `${translate('Type')}: ${type}`,
    `### ${translate('Message')}`,
    fenced(displayValue(message.body ?? ''), type === 'json' ? 'json' : 'text'),
    `### ${translate('Response example')}`,
    message.response === undefined
      ? translate('No response example saved.')
      : fenced(displayValue(message.response), 'text'),
  ]
}
