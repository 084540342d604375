import type { OpenApiDocument } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import { buildDocument } from './build-document'
import type { ScanOperation, ScanProject } from './records'

/** A document of one operation and the types that it speaks of. */
export const routeDocument = (project: ScanProject, operation: ScanOperation): OpenApiDocument =>
  documentPart(buildDocument({ ...project, operations: [operation] }), [operation.path])
