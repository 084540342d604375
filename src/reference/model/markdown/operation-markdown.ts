import type { OpenApiDocument } from '../../../openapi/document'
import { publicProse } from '../../../openapi/secrets/text'
import { furtherReadingText } from '../further-reading'
import type { ReferenceOperation } from '../operations'
import { translatorOf, type ViewerMessages } from '../viewer-messages'
import type { OperationContext } from './call-details'
import { shiftMarkdownHeadings, withClosedCode } from './foreign-markdown'
import { httpBlocks } from './http-blocks'
import { protocolBlocks } from './protocol-blocks'
import { createSchemaWriter } from './schema-writer'

export interface OperationMarkdownOptions {
  /** Of the program that sends the request. */
  language?: string
  client?: string
  messages?: ViewerMessages
}

/** Events come over plain HTTP. */
const protocols = ['websocket', 'grpc', 'graphql', 'mcp', 'a2a'] as const

/** So much of the schemas that an operation names is handed on with it: an assistant has to read it all. */
const mostSchemaText = 60_000

/** One operation as Markdown, to be read without its document. Fails when no program can be written for it. */
export function buildOperationMarkdown(
  document: OpenApiDocument,
  operation: ReferenceOperation,
  serverUrl?: string,
  { messages = {}, ...target }: OperationMarkdownOptions = {},
): string {
  const translate = translatorOf(messages)
  const schemas = createSchemaWriter(document, translate)
  const text = operationText(operation, { document, translate, schemas }, { ...target, serverUrl })
  const named = schemas.sections(mostSchemaText).map(({ markdown }) => publicProse(markdown))
  return `${[text, ...(named.length > 0 ? [`## ${translate('Schemas')}`] : []), ...named].join('\n\n')}\n`
}

/** The same without the schemas that it names: a whole document describes them once. */
export function operationText(
  operation: ReferenceOperation,
  context: OperationContext,
  { language = 'shell', client = 'curl', serverUrl, below = 0 }: OperationTextOptions = {},
): string {
  const { raw } = operation
  const texts = [withClosedCode(operation.description ?? ''), furtherReadingText(raw.externalDocs)]
  const described = { ...operation, description: texts.filter(Boolean).join('\n\n') }
  const protocol = protocols.find((name) => raw['x-protocol'] === name || raw[`x-${name}`])
  const blocks = protocol
    ? protocolBlocks(described, protocol, context)
    : httpBlocks(described, { language, client, serverUrl }, context)
  const placed = blocks.flatMap((block) => (block ? shiftMarkdownHeadings(block, below) : []))
  return publicProse(placed.join('\n\n'))
}

interface OperationTextOptions {
  language?: string | undefined
  client?: string | undefined
  serverUrl?: string | undefined
  /** The level of the heading that the text stands under. */
  below?: number
}
