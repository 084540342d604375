import { dump } from 'js-yaml'
import { isRecord } from '../../base/record'
import { schemaWithDigits } from '../../openapi/import/write-openapi32'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { readNotation } from '../../openapi/text/notation'
import { publicServers, publicSettings } from './markdown/without-secrets'

/** Notes of ours in a document, of no use to its readers. */
const internalKeys = new Set([
  'x-korrindal-scan-review',
  'x-korrindal-scan',
  'x-korrindal-request',
  'x-ai-inferred',
])
const protocolKeys = new Set(PROTOCOLS.map((protocol) => `x-${protocol}`))

/** A copy for everybody's eyes. What occurs in several places of the document does so in the copy. */
export const publishedDocument = (document: unknown): unknown => copyInto(new Map(), document)

function copyInto(copies: Map<object, object>, value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  const known = copies.get(value)
  if (known) return known
  const copy = Array.isArray(value) ? [] : Object.create(null)
  copies.set(value, copy)
  for (const [key, member] of Object.entries(value)) {
    if (internalKeys.has(key)) continue
    copy[key] = copyInto(copies, publicMember(key, member))
  }
  return copy
}

function publicMember(key: string, member: unknown): unknown {
  if (protocolKeys.has(key) && isRecord(member)) return publicSettings(member)
  return key === 'servers' && Array.isArray(member) ? publicServers(member) : member
}

/** The writer compares every object with every other one to find those that occur again. */
const mostCompared = 20_000

/**
 * The YAML text that is published.
 *
 * @param text where the document's numbers come from: JavaScript can't hold 9223372036854775807
 */
export function dumpSpecForPublishing(document: unknown, text: string): string {
  const copies = new Map<object, object>()
  const copy = copyInto(copies, document)
  const schema = schemaWithDigits(readNotation(text).digitsOf)
  return dump(copy, { schema, noRefs: copies.size > mostCompared })
}
