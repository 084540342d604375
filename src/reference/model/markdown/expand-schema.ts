import { isRecord } from '../../../base/record'
import { resolveLocalPointer } from '../../../openapi/references/local-reference'
import { besideReference, isReference } from '../../../openapi/references/resolve-reference'
import type { Translate } from '../viewer-messages'

const deepest = 20
/** What a reader takes in at a glance, as JSON. Schemas that refer to each other can grow into millions of lines. */
const longest = 4000
const tooDeep = 'Recursive or deeply nested structure; see the API schema.'

/**
 * The schema with what its references lead to in their place, so that it can be read by itself. Where that would grow
 * too long, those furthest from its root stay references.
 *
 * @param onReference hears of each schema that the reader has to look up
 */
export function expandSchema(
  document: unknown,
  schema: unknown,
  translate: Translate,
  onReference: (reference: unknown) => void = () => {},
): unknown {
  // What was asked for is no reference, however long it is.
  let found = expandTo(1, Number.POSITIVE_INFINITY)
  for (let mostSteps = 2; found.references.length > 0 && mostSteps <= deepest; mostSteps++) {
    const further = expandTo(mostSteps, longest)
    if (further.length > longest || further.length === found.length) break
    found = further
  }
  found.references.forEach(onReference)
  return found.expanded

  /** @param mostSteps references that are followed on the way down */
  function expandTo(mostSteps: number, most: number) {
    const references: unknown[] = []
    let length = 0
    const expanded = expand(schema, [], 0, isReference(schema) ? 0 : 1)
    return { expanded, references, length }

    function expand(value: unknown, around: readonly unknown[], depth: number, steps: number): unknown {
      if (length > most) return undefined
      if (typeof value !== 'object' || value === null) {
        length += String(value).length
        return value
      }
      if (around.includes(value) || depth > deepest) return { description: translate(tooDeep) }
      const path = [...around, value]
      if (isReference(value)) {
        const target = resolveLocalPointer(value.$ref, document)
        // A circle stays a reference.
        if (isRecord(target) && !path.includes(target) && steps < mostSteps) {
          return expand(
            { ...target, ...besideReference(value, document) },
            [...path, target],
            depth + 1,
            steps + 1,
          )
        }
        references.push(value)
        length += value.$ref.length
        return value
      }
      if (Array.isArray(value)) return value.map((item) => expand(item, path, depth + 1, steps))
      return Object.fromEntries(
        Object.entries(value).map(([name, member]) => {
          length += name.length + 2 * depth
          return [name, expand(member, path, depth + 1, steps)]
        }),
      )
    }
  }
}
