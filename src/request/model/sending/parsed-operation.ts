import { type JsonObject, recordOf } from '../../../base/record'
import { type OpenApiDocument, type Operation, ownMember } from '../../../openapi/document'
import { readerOf } from '../../../openapi/references/resolve-reference'

/** What the session's operation was when the document could last be read. */
export interface ParsedOperation {
  doc: OpenApiDocument
  op: Operation
}

/** What its document says of a body of this type. */
export function documentedMedia({ doc, op }: ParsedOperation, mediaType: string): JsonObject {
  const read = readerOf(doc)
  return recordOf(read(ownMember(recordOf(read(op.requestBody)).content, mediaType)))
}
