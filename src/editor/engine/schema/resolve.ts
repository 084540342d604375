/*
 * Flattens a schema into the list of plain schemas that it allows. `resolve` works in a fixed
 * order: it follows the reference, multiplies out `allOf`, then spreads `anyOf`, `oneOf` and the
 * branches of a condition, calling itself for each part and joining the results with
 * `mergeSchemas`. An empty list means that nothing fits or that a limit was reached, and `[{}]`
 * means that anything fits. Results are remembered by schema and root, so callers share the arrays
 * and must not change them.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { has, without } from './json-schema'
import { lookUpReference } from './references'
import { rememberPerSchema } from './remember'

// Schemas such as OpenAPI's are deep, recursive and full of choices. These limits keep a keystroke cheap.
const maxDepth = 32
const maxSteps = 2048
const maxMembers = 64
const maxCombinations = 16
const maxAlternatives = 64

const resolveWithin = rememberPerSchema((schema, root) =>
  resolve(schema, root, 0, [], { remaining: maxSteps }),
)

/** The flat schemas that a schema stands for: references followed, combinations merged, one for each choice. */
export const resolveSchemaVariants = (schema: unknown, root: JsonObject): JsonObject[] =>
  isRecord(schema) ? resolveWithin(schema, root) : schema === true ? [{}] : []

function resolve(
  schema: unknown,
  root: JsonObject,
  depth: number,
  above: unknown[],
  budget: { remaining: number },
): JsonObject[] {
  // The budget is one object for the whole call tree, so wide schemas run out of steps as well as
  // deep ones.
  if (budget.remaining-- <= 0) return []
  if (schema === true) return [{}]
  // `above` holds the schemas on the way down to here, not those already seen elsewhere. A loop
  // thus ends with no variants, while one schema may still be used twice side by side.
  if (!isRecord(schema) || depth > maxDepth || above.includes(schema)) return []
  const chain = [...above, schema]
  const inner = (member: unknown) => resolve(member, root, depth + 1, chain, budget)

  let current = schema
  const reference = [schema.$ref, schema.$dynamicRef].find((value) => typeof value === 'string')
  if (reference !== undefined) {
    const target = lookUpReference(reference as string, root)
    if (target === false) return []
    const siblings = without(schema, '$ref', '$dynamicRef')
    const hasSiblings = Object.keys(siblings).length > 0
    const variants = target === undefined ? [] : inner(target)
    if (target !== undefined && !hasSiblings) return variants
    if (variants.length > 0) return variants.map((variant) => mergeSchemas(variant, siblings))
    // Without a target or variants, what stands beside the reference is resolved alone. A bare
    // reference that leads nowhere leaves `{}`, which allows anything.
    current = siblings
  }

  const allOf = listOf(current.allOf)
  if (allOf.length > 0) {
    let combinations = [without(current, 'allOf')]
    for (const member of allOf.slice(0, maxMembers)) {
      if (member === false) return []
      const variants = inner(member)
      // A member without variants, such as a loop, is passed over; otherwise the product below
      // would become empty.
      if (variants.length === 0) continue
      combinations = combinations
        .flatMap((base) => variants.map((variant) => mergeSchemas(base, variant)))
        .slice(0, maxCombinations)
    }
    // Each combination may still carry choices or a condition from beside the `allOf`, so it is
    // resolved once more. A single one just goes on below.
    if (combinations.length > 1) return combinations.flatMap(inner)
    current = combinations[0]!
  }

  const alternatives: JsonObject[] = []
  const collect = (base: JsonObject, members: unknown[]) => {
    for (const member of members) {
      for (const variant of inner(member)) {
        if (alternatives.length < maxAlternatives) alternatives.push(mergeSchemas(base, variant))
      }
    }
  }
  const choices = [current.anyOf, current.oneOf].flatMap((members) => listOf(members).slice(0, maxMembers))
  if (choices.length > 0) collect(without(current, 'anyOf', 'oneOf'), choices)
  if (has(current, 'then') || has(current, 'else')) {
    const base = without(current, 'if', 'then', 'else')
    collect(
      base,
      [current.then, current.else].filter((branch) => branch !== undefined),
    )
    if (alternatives.length === 0) alternatives.push(base)
  }
  // With nothing to follow or merge, this is the very object that came in. `buildSample` relies on
  // that identity to see that a schema is flat.
  return alternatives.length > 0 ? alternatives : [current]
}

/** All keywords of both; the overlay wins. */
export function mergeSchemas(base: JsonObject, overlay: JsonObject): JsonObject {
  const merged = without({ ...base, ...overlay }, 'allOf', '$ref')
  for (const keyword of ['properties', 'patternProperties']) {
    // A property that both name is taken whole from the overlay; the two schemas for it are not
    // merged.
    if (has(base, keyword) && has(overlay, keyword)) {
      merged[keyword] = { ...recordOf(base[keyword]), ...recordOf(overlay[keyword]) }
    }
  }
  if (has(base, 'required') && has(overlay, 'required')) {
    merged.required = [...new Set([...listOf(base.required), ...listOf(overlay.required)])]
  }
  // One type is more than a list of several.
  if (has(base, 'type') && Array.isArray(overlay.type) && !Array.isArray(base.type)) merged.type = base.type
  return merged
}
