/*
 * Replaces local references in a schema by what they point to, so that the result can be used
 * without its document. `inlineSchema` looks for a kept result first, lets `writeOut` build a
 * missing one, and uses `says` to drop a schema with nothing worth checking or offering. Results
 * are shared between callers, who must not change them.
 */
import { isRecord, type JsonObject } from '../../../base/record'
import type { OpenApiDocument, Schema } from '../../../openapi/document'
import { resolveLocalPointer } from '../../../openapi/references/local-reference'
import { besideReference } from '../../../openapi/references/resolve-reference'
import { withNumericBounds } from '../../../openapi/schemas/numeric-bounds'
import { mapInnerSchemas } from './map-schemas'

/** Schemas that refer to each other a lot grow beyond all measure when each reference is written out. */
const mostSchemas = 20_000
const deepest = 32

const noDocument = {}
/**
 * Kept by document, then by schema, since the same reference means something else in another
 * document.
 */
const inlined = new WeakMap<object, WeakMap<object, Schema | undefined>>()

/** The schema with all that it refers to written into it; nothing when it allows everything anyway. */
export function inlineSchema(schema: unknown, document?: OpenApiDocument): Schema | undefined {
  // `false` refuses everything and so is kept, while `true` allows everything and becomes nothing.
  if (!isRecord(schema)) return schema === false ? false : undefined
  const root = document ?? noDocument
  const known = inlined.get(root) ?? new WeakMap<object, Schema | undefined>()
  inlined.set(root, known)
  // Asks with `has`, as `undefined` is a valid kept result that `get` alone could not tell from a
  // missing one.
  if (!known.has(schema)) {
    const whole = writeOut(schema, root)
    known.set(schema, says(whole) ? whole : undefined)
  }
  return known.get(schema)
}

function writeOut(schema: JsonObject, document: JsonObject): Schema {
  let count = 0

  function visit(value: unknown, followed: readonly string[], depth: number): unknown {
    if (!isRecord(value)) return value
    // `count` runs over the whole schema, `depth` along one path. Past either limit, the part
    // allows anything.
    if (++count > mostSchemas || depth > deepest) return {}
    const { $ref, nullable, ...members } = value
    if (typeof $ref === 'string') {
      // `followed` holds the references on this path only, so a schema used by two neighbours is
      // written out for both, while one inside itself ends as `{}`.
      const next = followed.includes($ref) ? undefined : resolveLocalPointer($ref || '#', document)
      const target = visit(next ?? {}, [...followed, $ref], depth + 1)
      const beside = besideReference(value, document)
      // What stands beside the reference must hold as well as its target, hence `allOf` and no
      // merging of members.
      return Object.keys(beside).length > 0 ? { allOf: [target, visit(beside, followed, depth + 1)] } : target
    }
    const plain = withNumericBounds(mapInnerSchemas(members, (inner) => visit(inner, followed, depth + 1)))
    return nullable === true ? { anyOf: [plain, { type: 'null' }] } : plain
  }
  return visit(schema, [], 0) as Schema
}

/** Whether a schema refuses anything, or has names to offer. */
function says(schema: unknown): boolean {
  if (Array.isArray(schema)) return schema.some(says)
  if (!isRecord(schema)) return schema === false
  return Object.entries(schema).some(([keyword, value]) => {
    switch (keyword) {
      case 'type':
        // A bare object type counts as saying nothing; any other type does say something.
        return value !== 'object'
      case 'const':
        return true
      case 'required':
      case 'enum':
        return Array.isArray(value) && value.length > 0
      case 'properties':
        return isRecord(value) && Object.keys(value).length > 0
      case 'items':
      case 'additionalProperties':
      case 'not':
      case 'allOf':
      case 'anyOf':
      case 'oneOf':
        return says(value)
      default:
        // Limits such as `minLength` count, while a lone `title` or `description` does not.
        return /^(min|max|pattern|format|multipleOf)/.test(keyword)
    }
  })
}
