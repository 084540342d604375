import { isRecord, type JsonObject } from '../../base/record'
import { withNumericBounds } from '../schemas/numeric-bounds'

/** Members that say something about a schema without narrowing it. */
const annotations = new Set([
  'title',
  'description',
  'deprecated',
  'default',
  'example',
  'examples',
  'externalDocs',
  'readOnly',
  'writeOnly',
])

/** A schema object of 3.0, its inner schemas done, as JSON Schema 2020-12 writes it. */
export function upgradeSchema(schema: JsonObject, path: readonly string[]): JsonObject {
  let upgraded = schema
  if (schema.nullable === true) upgraded = withNull(upgraded, isAlternative(path))
  upgraded = withNumericBounds(upgraded)
  if ('example' in upgraded) {
    const { example, ...rest } = upgraded
    upgraded = { ...rest, examples: [example] }
  }
  const isWholeBody = path.at(-1) === 'schema' && path.at(-3) === 'content'
  return [upgraded.type].flat().includes('string') ? withEncoding(upgraded, isWholeBody) : upgraded
}

function withNull(schema: JsonObject, isAlternative: boolean): JsonObject {
  const { nullable, ...rest } = schema
  if ('type' in rest) return { ...rest, type: [...new Set([rest.type, 'null'].flat())] }

  const { $ref, allOf, anyOf, ...others } = rest
  if (typeof $ref === 'string' || Array.isArray(allOf)) {
    // Whatever the value must be stays together, so that null escapes all of it.
    const wanted = Object.fromEntries(
      Object.entries({ $ref, allOf, anyOf }).filter(([, member]) => member !== undefined),
    )
    const [only, ...more] = Array.isArray(allOf) ? allOf : []
    const isSingle = Object.keys(wanted).length === 1 && isRecord(only) && more.length === 0
    return { ...others, anyOf: [isSingle ? only : wanted, { type: 'null' }] }
  }
  const saysNothingElse = Object.keys(rest).every((key) => annotations.has(key) || key.startsWith('x-'))
  return isAlternative && saysNothingElse ? { ...rest, type: 'null' } : schema
}

/** An element of "oneOf" or "anyOf": there people write `nullable: true` alone to say "or null". */
const isAlternative = (path: readonly string[]): boolean =>
  ['oneOf', 'anyOf'].includes(path.at(-2) ?? '') && /^\d+$/.test(path.at(-1) ?? '')

function withEncoding(schema: JsonObject, isWholeBody: boolean): JsonObject {
  const { format, ...text } = schema
  switch (format) {
    case 'binary': {
      // The media type of a whole body says already what the bytes are.
      const { type, ...rest } = text
      return isWholeBody ? rest : { contentMediaType: 'application/octet-stream', ...rest }
    }
    case 'byte':
    case 'base64':
      return { ...text, contentEncoding: 'base64' }
    default:
      return schema
  }
}
