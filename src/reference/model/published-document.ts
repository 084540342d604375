import { dump } from 'js-yaml'
import { schemaWithDigits } from '../../openapi/import/write-openapi32'
import { publicPart } from '../../openapi/secrets/document'
import { readNotation } from '../../openapi/text/notation'

/** Notes of ours in a document, of no use to its readers. */
const internalKeys = new Set([
  'x-korrindal-scan-review',
  'x-korrindal-scan',
  'x-korrindal-request',
  'x-ai-inferred',
])

/**
 * A copy for everybody's eyes. What occurs in several places of the document does so in the copy.
 *
 * @param seen takes in all objects of the document
 */
export const publishedDocument = (document: unknown, seen = new Map<object, object>()): unknown =>
  publicPart(withoutNotes(document, seen))

function withoutNotes(value: unknown, copies: Map<object, object>): unknown {
  if (typeof value !== 'object' || value === null) return value
  const known = copies.get(value)
  if (known) return known
  const copy = Array.isArray(value) ? [] : Object.create(null)
  copies.set(value, copy)
  for (const [key, member] of Object.entries(value)) {
    if (!internalKeys.has(key)) copy[key] = withoutNotes(member, copies)
  }
  return copy
}

/** The writer compares every object with every other one to find those that occur again. */
const mostCompared = 20_000

/**
 * The YAML text that is published.
 *
 * @param text where the document's numbers come from: JavaScript can't hold 9223372036854775807
 */
export function dumpSpecForPublishing(document: unknown, text: string): string {
  const objects = new Map<object, object>()
  const copy = publishedDocument(document, objects)
  const schema = schemaWithDigits(readNotation(text).digitsOf)
  return dump(copy, { schema, noRefs: objects.size > mostCompared })
}
