import type { OpenApiDocument } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import { buildDocument } from './build-document'
import type { ScanOperation, ScanProject } from './records'
import { atAddress } from './right-addresses'

/** A document of one operation, where it answers, and the types that it speaks of. */
export function routeDocument(project: ScanProject, operation: ScanOperation): OpenApiDocument {
  const there = atAddress(operation)
  return documentPart(buildDocument({ ...project, operations: [there] }), [there.path])
}
