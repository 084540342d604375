import type { OpenApiDocument, Operation } from '../../../openapi/document'

/** What the session's operation was when the document could last be read. */
export interface ParsedOperation {
  doc: OpenApiDocument
  op: Operation
}
