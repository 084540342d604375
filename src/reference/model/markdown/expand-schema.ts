import { isRecord } from '../../../base/record'
import { isReference, localTarget } from '../local-reference'
import type { Translate } from './markdown-text'

const deepest = 20
const tooDeep = 'Recursive or deeply nested structure; see the API schema.'

/** The schema with what its references lead to in their place, so that it can be read by itself. */
export function expandSchema(document: unknown, schema: unknown, translate: Translate): unknown {
  return expand(schema, [], 0)

  function expand(value: unknown, around: readonly unknown[], depth: number): unknown {
    if (typeof value !== 'object' || value === null) return value
    if (around.includes(value) || depth > deepest) return { description: translate(tooDeep) }
    const path = [...around, value]
    if (isReference(value)) {
      const { $ref, ...beside } = value
      const target = localTarget(document, $ref)
      // A circle stays a reference.
      if (!isRecord(target) || path.includes(target)) return value
      return expand({ ...target, ...beside }, [...path, target], depth + 1)
    }
    if (Array.isArray(value)) return value.map((item) => expand(item, path, depth + 1))
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, expand(member, path, depth + 1)]),
    )
  }
}
