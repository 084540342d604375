/*
 * Answers each job with the upgraded text and the comments that are lost by it. The text is parsed
 * first, because references to other files rule out an upgrade from any version but 3.1; only then
 * is it rewritten.
 */
import { atOnce } from '../../base/steps'
import { textInBlob } from '../../base/text-blob'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { outerReferences } from '../../openapi/reading/other-files'
import { lostComments } from '../../openapi/text/comments'
import { upgradeText } from '../../openapi/upgrade/upgrade-text'
import { detectVersion } from '../../openapi/version'
import { answerJobs } from '../../platform/timed-worker'

export interface Upgraded {
  text: string
  lostComments: string[]
}

answerJobs(async (document: Blob): Promise<Upgraded> => {
  const before = await textInBlob(document)
  const read = parseSpecCached(before) as OpenApiDocument
  // Only what stands before `#` names the file: `a.yaml#/x` and `a.yaml#/y` count once, as
  // `a.yaml`.
  const files = new Set(atOnce(outerReferences(read)).map((reference) => reference.split('#')[0]))
  // From 3.1 on they all mean the same.
  if (files.size > 0 && detectVersion(read) !== '3.1')
    throw new Error(
      `Other files belong to this document and would keep its old version: ${[...files].join(', ')}.`,
    )
  const text = await upgradeText(before)
  return { text, lostComments: lostComments(text, before) }
})
