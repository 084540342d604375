/*
 * Makes up an example value for a schema. `buildSample` takes a value that the schema names
 * itself, or else resolves the schema to its first variant and builds by the first inferred type,
 * going down through `objectSample` and the array case. Depth grows with each nested value and
 * each replaced schema, which ends recursive schemas. Finished samples are remembered by schema
 * and root, so repeated calls return the same object and callers must not change it.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { formatSamples } from '../../../openapi/example-value/format-samples'
import { inferSchemaTypes, type Kind } from './kinds'
import { itemSchemas } from './members'
import { rememberPerSchema } from './remember'
import { resolveSchemaVariants } from './resolve'

function primitiveSample(kind: Kind, { format, minimum, exclusiveMinimum }: JsonObject): unknown {
  switch (kind) {
    case 'string':
      return formatSamples.get(format) ?? 'string'
    case 'number':
    case 'integer':
      // One above an exclusive bound is still an integer for an integer bound: 0 gives 1. An
      // `exclusiveMinimum` that is no number is ignored in favour of `minimum`.
      return typeof exclusiveMinimum === 'number' ? exclusiveMinimum + 1 : (minimum ?? 0)
    case 'boolean':
      return false
    case 'null':
      return null
    default:
      return ''
  }
}

/** The value that the schema's author names: a constant, a default, an example or an allowed value. */
const givenValue = (schema: JsonObject): unknown =>
  [schema.const, schema.default, listOf(schema.examples)[0], listOf(schema.enum)[0]].find(
    (value) => value !== undefined,
  )

/** Nested values and followed references alike. */
const maxDepth = 5

/** A plausible value, or undefined. Objects get as many optional properties as make `enough` with the required ones. */
function buildSample(schema: unknown, root: JsonObject, depth: number, enough: number): unknown {
  // Looked up before the depth is checked, so a named value is used even below the deepest level.
  // `null` counts as a value.
  const given = isRecord(schema) ? givenValue(schema) : undefined
  if (given !== undefined) return given
  if (depth > maxDepth) return undefined
  const variant = resolveSchemaVariants(schema, root)[0]
  if (!variant) return undefined
  // Another object means that something was followed or merged, and the result may name a value of
  // its own, so it starts from the top.
  if (variant !== schema) return buildSample(variant, root, depth + 1, enough)

  const kind = inferSchemaTypes(variant)[0] ?? 'object'
  const inner = (member: unknown) =>
    buildSample(resolveSchemaVariants(member, root)[0] ?? {}, root, depth + 1, enough)
  switch (kind) {
    case 'array': {
      const item = depth < maxDepth && itemSchemas([variant], 0, root)[0]
      return item ? [inner(item)] : []
    }
    case 'object':
      return depth < maxDepth ? objectSample(variant, root, inner, enough) : {}
    default:
      return primitiveSample(kind, variant)
  }
}

function objectSample(
  schema: JsonObject,
  root: JsonObject,
  inner: (member: unknown) => unknown,
  enough: number,
): JsonObject {
  const required = listOf(schema.required)
  const sample: JsonObject = {}
  let taken = 0
  for (const [name, member] of Object.entries(recordOf(schema.properties))) {
    // Required properties count towards `enough` too. With a to e, of which b and e are required,
    // and 3 as enough, a, b and c are taken, d is left out and e still comes in.
    if (!required.includes(name) && taken >= enough) continue
    // A property that allows nothing has no sample and is left out, even when it is required.
    if (resolveSchemaVariants(member, root).length === 0) continue
    sample[name] = inner(member)
    taken++
  }
  const { additionalProperties } = schema
  // An extra key is made up only for an object that is still empty. With `enough` at 0 the minimum
  // is 0 and no key is added.
  if (taken < Math.min(1, enough) && additionalProperties !== undefined && additionalProperties !== false) {
    sample[sampleKey(recordOf(schema.propertyNames).pattern)] = inner(additionalProperties)
  }
  return sample
}

function sampleKey(pattern: unknown): string {
  if (typeof pattern !== 'string') return 'key'
  if (pattern.startsWith('^/') || pattern.includes('\\/')) return '/path'
  return pattern.includes('x-') || pattern.includes('^x') ? 'x-extension' : 'key'
}

const fullSample = rememberPerSchema((schema, root) => buildSample(schema, root, 0, 3))
const requiredSample = rememberPerSchema((schema, root) => buildSample(schema, root, 0, 0))

/** A plausible value for a schema, always the same one: with a few optional members, or with those it needs alone. */
export const sampleFromSchema = (
  schema: JsonObject,
  root: JsonObject,
  members: 'some' | 'required' = 'some',
): unknown => (members === 'some' ? fullSample : requiredSample)(schema, root)
