import { isRecord } from '../../../base/record'
import { resolveLocalPointer } from '../../../openapi/references/local-reference'
import { isReference } from '../local-reference'
import type { Translate } from '../viewer-messages'

const deepest = 20
/** What a reader may still take in. Schemas that refer to each other can grow into millions. */
const mostObjects = 2000
const tooDeep = 'Recursive or deeply nested structure; see the API schema.'

/**
 * The schema with what its references lead to in their place, so that it can be read by itself. Where that would grow
 * too long, those furthest from its root stay references.
 */
export function expandSchema(document: unknown, schema: unknown, translate: Translate): unknown {
  for (let mostSteps = deepest; mostSteps > 0; mostSteps--) {
    const expanded = expandTo(mostSteps, mostObjects)
    if (expanded !== undefined) return expanded
  }
  return expandTo(0, Number.POSITIVE_INFINITY)

  /** Undefined when it has more objects than that. */
  function expandTo(mostSteps: number, most: number): unknown {
    let count = 0
    const expanded = expand(schema, [], 0, 0)
    return count > most ? undefined : expanded

    /** @param steps references that were followed on the way */
    function expand(value: unknown, around: readonly unknown[], depth: number, steps: number): unknown {
      if (typeof value !== 'object' || value === null) return value
      if (around.includes(value) || depth > deepest) return { description: translate(tooDeep) }
      if (++count > most) return undefined
      const path = [...around, value]
      if (isReference(value)) {
        const { $ref, ...beside } = value
        const target = resolveLocalPointer($ref, document)
        // A circle stays a reference.
        if (!isRecord(target) || path.includes(target) || steps >= mostSteps) return value
        return expand({ ...target, ...beside }, [...path, target], depth + 1, steps + 1)
      }
      if (Array.isArray(value)) return value.map((item) => expand(item, path, depth + 1, steps))
      return Object.fromEntries(
        Object.entries(value).map(([name, member]) => [name, expand(member, path, depth + 1, steps)]),
      )
    }
  }
}
