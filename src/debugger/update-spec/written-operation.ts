import { getActiveSpec } from '../../documents/active-document/active-spec'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation } from '../../openapi/reading/operations'
import type { ParsedOperation } from '../../request/model/sending/parsed-operation'

/**
 * An operation as the text of its document has it, for whoever changes it there: a request reads the document with its
 * other files and in the terms of today. One that stands in another file is as it is read.
 */
export function writtenOperation(place: EndpointLocation, read: ParsedOperation): ParsedOperation {
  const { document } = getActiveSpec()
  const found = document && findOperation(document, place)
  return found ? { doc: document, op: found.operation } : read
}
