import type { Expression } from '../code'
import { eitherOf, oneOf, Scope, type Value } from './values'

/** What a variable may be where a test holds, and where it fails; none if it can't do so. */
export interface Parted {
  name: string
  holding: Value | undefined
  failing: Value | undefined
}

/** `if isinstance(found, Problem): return found.response`: each thing that the variable may be is asked by itself. */
export function partedBy(
  test: Expression,
  scope: Scope,
  evaluate: (one: Expression, scope: Scope) => Value,
): Parted | undefined {
  const name = askedFor(test)
  const value = name === undefined ? undefined : scope.find(name)
  if (name === undefined || value?.is !== 'either') return undefined
  const asked = value.of.map((one) => {
    const own = new Scope(scope.module, scope)
    own.names.set(name, one)
    const found = oneOf(evaluate(test, own))
    return { one, holds: found.is === 'constant' && found.isSure ? found.value === true : undefined }
  })
  if (asked.every(({ holds }) => holds === undefined)) return undefined
  const without = (answer: boolean) => {
    const left = asked.flatMap(({ one, holds }) => (holds === answer ? [] : [one]))
    return left.length > 0 ? eitherOf(left) : undefined
  }
  return { name, holding: without(false), failing: without(true) }
}

/** The variable of which `isinstance(found, Problem)` asks. */
function askedFor(test: Expression): string | undefined {
  if (test.is === 'not') return askedFor(test.of)
  const isType = test.is === 'call' && test.to.is === 'name' && test.to.name === 'isinstance'
  const one = isType ? test.args[0]?.value : undefined
  return one?.is === 'name' ? one.name : undefined
}
