/*
 * What each section of the editor gets: the whole draft, which it answers with a whole new draft,
 * not a patch.
 */
import type { OpenApiDocument, Operation } from '../../openapi/document'

export interface SectionProps {
  draft: Operation
  /** What references point into. */
  document: OpenApiDocument
  onChange: (draft: Operation) => void
}
