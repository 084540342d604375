import { isRecord } from '../../base/record'
import type { Tracing } from './natives'
import { once } from './once'
import type { Value } from './values'

/** Deeper inside, only what is the very same thing counts as the same: an object in an error, but not what that holds. */
const deepest = 9

/** What tells values apart: two of them have the same text only if all that is known of both is the same. */
export const contentOf = (tracer: Pick<Tracing, 'found'>, value: Value): string =>
  told(numbers(tracer), value, 0)

/** Things that are the same as nothing else, such as files and what a request brings. */
const numbers = once((): Map<unknown, number> => new Map())

function told(known: Map<unknown, number>, thing: unknown, depth: number): string {
  if (thing === undefined || thing === null || /^(?:string|number|boolean)$/.test(typeof thing))
    return JSON.stringify(thing) ?? ''
  const parts = depth > deepest ? undefined : partsOf(thing)
  if (parts) return `[${parts.map((part) => told(known, part, depth + 1)).join()}]`
  if (!known.has(thing)) known.set(thing, known.size)
  return `#${known.get(thing)}`
}

/** Those of a value or a type, which are made anew each time that code is followed. */
function partsOf(thing: unknown): readonly unknown[] | undefined {
  if (Array.isArray(thing)) return thing
  if (thing instanceof Map || thing instanceof Set) return [...thing]
  return isRecord(thing) && ('is' in thing || 'type' in thing) ? Object.entries(thing) : undefined
}
