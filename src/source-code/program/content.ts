import { isRecord } from '../../base/record'
import type { Tracing } from './natives'
import { once } from './once'
import type { Value } from './values'

/** Deeper inside, only what is the very same thing counts as the same: an object in an error, but not what that holds. */
const deepest = 5

/** What tells values apart: two of them have the same text only if all that is known of both is the same. */
export const contentOf = (tracer: Pick<Tracing, 'found'>, value: Value): string =>
  told(numbers(tracer), value, 0)

/** Things that are the same as nothing else, such as files and what a request brings. */
const numbers = once((): Map<unknown, number> => new Map())

function told(known: Map<unknown, number>, thing: unknown, depth: number): string {
  if (thing === undefined || thing === null || /^(?:string|number|boolean)$/.test(typeof thing))
    return JSON.stringify(thing) ?? ''
  const inner = (part: unknown) => told(known, part, depth + 1)
  const named = ([name, part]: [unknown, unknown]) => `${JSON.stringify(name)}:${inner(part)}`
  if (depth <= deepest) {
    if (Array.isArray(thing) || thing instanceof Set) return `[${Array.from(thing, inner).join()}]`
    if (thing instanceof Map) return `(${Array.from(thing, named).join()})`
    // Values and types are made anew each time that code is followed.
    if (isRecord(thing) && ('is' in thing || 'type' in thing))
      return `{${Object.entries(thing).map(named).join()}}`
  }
  if (!known.has(thing)) known.set(thing, known.size)
  return `#${known.get(thing)}`
}
