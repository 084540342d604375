import { isRecord, recordOf } from '../../base/record'
import { ownMember } from '../../openapi/document'

const annotations = new Set([
  'description',
  'title',
  'example',
  'examples',
  'default',
  'readOnly',
  'writeOnly',
  'deprecated',
  '$comment',
  '$id',
  '$schema',
])

const deepest = 100
const componentPrefix = '#/components/schemas/'

/** What a scan could not find out about a schema is listed under this member of it. */
export const incompleteMark = 'x-discovery-incomplete'

/**
 * Whether a schema says all about its data. One that contains itself never does.
 *
 * @param whole those that are known to: types that are used everywhere are looked at once
 */
export function isCompleteSchema(
  schema: unknown,
  document: unknown,
  path: readonly unknown[] = [],
  whole = new Set<unknown>(),
): boolean {
  if (typeof schema === 'boolean' || whole.has(schema)) return true
  if (!isRecord(schema) || path.includes(schema) || path.length > deepest) return false
  const within = [...path, schema]
  const isComplete = (part: unknown) => isCompleteSchema(part, document, within, whole)

  if (Object.hasOwn(schema, '$ref')) {
    const { $ref } = schema
    if (typeof $ref !== 'string' || !$ref.startsWith(componentPrefix)) return false
    const name = $ref.slice(componentPrefix.length).replaceAll('~1', '/').replaceAll('~0', '~')
    return isComplete(ownMember(recordOf(recordOf(document).components).schemas, name))
  }
  const open = schema[incompleteMark]
  const compositions = [schema.oneOf, schema.anyOf, schema.allOf].filter((part) => part !== undefined)
  const isWhole =
    Object.keys(schema).some((name) => !name.startsWith('x-') && !annotations.has(name)) &&
    (open === undefined || (Array.isArray(open) && open.length === 0)) &&
    Object.values(recordOf(schema.properties)).every(isComplete) &&
    (schema.type !== 'array' || isComplete(schema.items)) &&
    compositions.every((part) => Array.isArray(part) && part.every(isComplete))
  if (isWhole) whole.add(schema)
  return isWhole
}

/** Whether there is any media type, and each one's schema is complete. */
export function isCompleteContent(content: unknown, document: unknown): boolean {
  const media = Object.values(recordOf(content))
  return (
    media.length > 0 &&
    media.map(recordOf).every(({ schema, itemSchema }) => isCompleteSchema(schema ?? itemSchema, document))
  )
}
