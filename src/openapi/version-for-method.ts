import type { OpenApiDocument } from './document'
import { isStandardMethod } from './path-item'
import { detectVersion } from './version'

/** The document, declaring a version that knows the method: before 3.2 a path item had no place for most of them. */
export function withVersionForMethod(document: OpenApiDocument, method: string): OpenApiDocument {
  if (isStandardMethod(method) && method.toLowerCase() !== 'query') return document
  switch (detectVersion(document)) {
    case '3.2':
      return document
    case '2.0':
    case '3.0':
      // Only a full upgrade keeps the meaning of its schemas.
      throw new Error(`Upgrade the document to OpenAPI 3.2 before using the method ${method.toUpperCase()}.`)
    default:
      return { ...document, openapi: '3.2.0' }
  }
}
