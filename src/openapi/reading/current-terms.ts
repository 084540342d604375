import { atOnce, type Steps } from '../../base/steps'
import type { OpenApiDocument } from '../document'
import { rememberSource } from '../parse-spec'
import { upgradeFrom20 } from '../upgrade/from-20-to-30'

const known = new WeakMap<OpenApiDocument, OpenApiDocument>()

/**
 * The document in the terms that all its readers know: those of version 3. What 2.0 says of bodies, servers and ways to
 * sign in stands elsewhere, and whoever edits it has to know. Any other document is the same object.
 */
export function* readCurrent(document: OpenApiDocument): Steps<OpenApiDocument> {
  const current = known.get(document) ?? rememberSource(yield* upgradeFrom20(document), document)
  known.set(document, current)
  return current
}

export const inCurrentTerms = (document: OpenApiDocument): OpenApiDocument => atOnce(readCurrent(document))
