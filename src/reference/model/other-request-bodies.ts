import type { OpenApiDocument, RequestBody } from '../../openapi/document'
import { usualMedia } from '../../openapi/reading/body-types'
import { type NamedExample, namedExamples } from './response-examples'

/** What else a document shows that can be sent: its programs send the first example. */
export function otherRequestBodies(document: OpenApiDocument, body: RequestBody | undefined): NamedExample[] {
  const [, media = {}] = usualMedia(body?.content, document) ?? []
  return namedExamples(document, media).slice(media.example === undefined ? 1 : 0)
}
