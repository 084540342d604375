import type { Type } from '../code'
import type { Meaning, Meanings } from './meanings'
import { oneOf, type Value } from './values'

// `try { … } catch (NotFound error) { … }`: which errors stay within.

const mostAbove = 10
const lastOf = (name: string) => name.split(/[.\\]/).at(-1)!

/** The name of an error's type, and of all above that. */
export function* namesOf(meanings: Meanings, meaning: Meaning, depth = 0): Generator<string> {
  if (meaning.is === 'foreign') yield lastOf(meaning.name)
  if (meaning.is !== 'defined' || depth > mostAbove) return
  yield meaning.code.name
  for (const base of meanings.bases(meaning)) yield* namesOf(meanings, meanings.of(base), depth + 1)
}

/** Whether a clause for one of these types catches an error. */
export function isCaught(meanings: Meanings, error: Value, types: readonly Type[]): boolean {
  const caught = types.flatMap((type) => (type.is === 'named' ? [lastOf(type.name)] : []))
  if (caught.some((name) => name === 'Exception' || name === 'Throwable')) return true
  const one = oneOf(error)
  const typed = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  if (typed) {
    for (const name of namesOf(meanings, meanings.of(typed))) if (caught.includes(name)) return true
    return false
  }
  // Most errors of packages are of this kind.
  if (caught.includes('RuntimeException')) return true
  return one.is === 'outside' && caught.includes(one.maker ?? lastOf(one.path.replace(/\(\)$/, '')))
}
