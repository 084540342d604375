import { dump } from 'js-yaml'
import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { atOnce } from '../../base/steps'
import { schemaWithDigits } from '../../openapi/import/write-openapi32'
import { isHidden } from '../../openapi/navigation/read-members'
import { listOperations } from '../../openapi/path-item'
import { dereference } from '../../openapi/references/resolve-reference'
import { type Copies, publicPart } from '../../openapi/secrets/document'
import { secretsOfDocument, withoutKnown } from '../../openapi/secrets/secrets-of-document'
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
 * @param secrets what its user keeps secret beside the document
 * @param seen takes in all objects of the document
 */
export function publishedDocument(
  document: unknown,
  secrets: Iterable<string> = [],
  seen = new Map<object, object>(),
): unknown {
  const copies: Copies = new Map()
  const told = atOnce(secretsOfDocument(document, copies))
  const copy = withoutNotes(publicPart(document, '', undefined, copies), seen)
  for (const schemas of [recordOf(recordOf(copy).components).schemas, recordOf(copy).definitions]) {
    if (isRecord(schemas)) removeInternalSchemas(copy, schemas)
  }
  return withoutKnown(copy, [...secrets, ...told])
}

/** Without our notes, and without what is marked as internal. */
function withoutNotes(document: unknown, copies: Map<object, object>): unknown {
  /** What is reused stays hidden where it is only referred to; a schema is needed there. */
  const isInternal = (member: JsonObject, place: string): boolean => {
    if (schemaPlaces.has(place)) return false
    const isSchema = typeof member.$ref === 'string' && /\/(?:definitions|schemas)\//.test(member.$ref)
    const meant = isSchema ? member : dereference(member, recordOf(document))
    if (!isRecord(meant) || isHidden(meant)) return isRecord(meant)
    const operations = pathPlaces.has(place) ? listOperations(meant) : []
    // Of a path that only insiders use, not even the name is told.
    return operations.length > 0 && operations.every(([, operation]) => isHidden(operation))
  }
  const copyOf = (value: unknown, place: string): unknown => {
    if (typeof value !== 'object' || value === null) return value
    const known = copies.get(value)
    if (known) return known
    const isList = Array.isArray(value)
    const copy = isList ? [] : Object.create(null)
    copies.set(value, copy)
    for (const [key, member] of Object.entries(value)) {
      if (internalKeys.has(key) || (isRecord(member) && isInternal(member, place))) continue
      const open = copyOf(member, isList ? '' : key)
      if (isList) copy.push(open)
      else copy[key] = open
    }
    return copy
  }
  return copyOf(document, '')
}

const schemaPlaces = new Set(['definitions', 'schemas'])
const pathPlaces = new Set(['pathItems', 'paths', 'webhooks'])

/** A public operation may need an internal schema, so those stay that something else refers to. */
function removeInternalSchemas(document: unknown, schemas: JsonObject): void {
  const internal = new Map(
    Object.entries(schemas).filter(([, schema]) => isRecord(schema) && isHidden(schema)),
  )
  if (internal.size === 0) return
  for (const name of internal.keys()) delete schemas[name]
  const seen = new Set<unknown>()
  const look = (value: unknown) => {
    if (typeof value !== 'object' || value === null || seen.has(value)) return
    seen.add(value)
    for (const [key, member] of Object.entries(value)) {
      const name = key === '$ref' && typeof member === 'string' ? member.split('/').at(-1)! : ''
      const needed = internal.get(name)
      if (needed && !Object.hasOwn(schemas, name)) {
        schemas[name] = needed
        look(needed)
      }
      look(member)
    }
  }
  look(document)
}

/** The writer compares every object with every other one to find those that occur again. */
const mostCompared = 20_000

/**
 * The YAML text that is published.
 *
 * @param text where the document's numbers come from: JavaScript can't hold 9223372036854775807
 * @param secrets what its user keeps secret beside the document
 */
export function dumpSpecForPublishing(document: unknown, text: string, secrets?: Iterable<string>): string {
  const objects = new Map<object, object>()
  const copy = publishedDocument(document, secrets, objects)
  const schema = schemaWithDigits(readNotation(text).digitsOf)
  return dump(copy, { schema, noRefs: objects.size > mostCompared })
}
