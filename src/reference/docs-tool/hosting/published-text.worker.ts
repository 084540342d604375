/*
 * Turns the text of a document into the text that is published, in a worker, so that a large one
 * does not block the page.
 */
import type { OpenApiDocument } from '../../../openapi/document'
import { parseSpec } from '../../../openapi/parse-spec'
import { answerJobs } from '../../../platform/timed-worker'
import { normalizeSpecForPreview } from '../../model/normalize-for-preview'
import { dumpSpecForPublishing } from '../../model/published-document'

answerJobs((text: string) => {
  const document = parseSpec(text).document as OpenApiDocument
  return dumpSpecForPublishing(normalizeSpecForPreview(document), text)
})
