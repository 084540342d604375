import type { OpenApiDocument } from '../../../openapi/document'
import { publicProse } from '../../../openapi/secrets/text'
import type { ReferenceOperation } from '../operations'
import { translatorOf, type ViewerMessages } from '../viewer-messages'
import { httpBlocks } from './http-blocks'
import { protocolBlocks } from './protocol-blocks'

export interface OperationMarkdownOptions {
  /** Of the program that sends the request. */
  language?: string
  client?: string
  messages?: ViewerMessages
}

const protocols = ['websocket', 'grpc', 'graphql', 'mcp', 'sse', 'a2a'] as const

/** One operation as Markdown, to be read without its document. Fails when no program can be written for it. */
export function buildOperationMarkdown(
  document: OpenApiDocument,
  operation: ReferenceOperation,
  serverUrl?: string,
  { language = 'shell', client = 'curl', messages = {} }: OperationMarkdownOptions = {},
): string {
  const translate = translatorOf(messages)
  const { raw } = operation
  const protocol = protocols.find((name) => raw['x-protocol'] === name || raw[`x-${name}`])
  const blocks = protocol
    ? protocolBlocks(document, operation, protocol, translate)
    : httpBlocks(document, operation, { language, client, serverUrl }, translate)
  return `${publicProse(blocks.filter(Boolean).join('\n\n'))}\n`
}
