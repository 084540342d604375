import type { Following } from './following'
import type { Names } from './names'
import { partlyKnown } from './partly-known'
import { allOf, atLeastNothing, eitherOf, isKnown, type Module, type Scope, type Value } from './values'

/**
 * In Python and PHP, a variable that is set within a branch exists after it: with one of the values of all branches.
 * @param isAny whether one of them is surely taken, so that what all of them give is not what it was before
 */
export function keepNames(tracer: Following, scope: Scope, inner: readonly Scope[], isAny = false): void {
  if (!/^(?:python|php)$/.test(scope.module.language)) return
  for (const name of new Set(inner.flatMap(({ names }) => [...names.keys()]))) {
    const before = scope.find(name) ?? importedAs(tracer.names, scope.module, name)
    const isNothing = before?.is === 'constant' && before.value === null
    const found = inner.flatMap(({ names }) => names.get(name) ?? [])
    const isPast = isNothing || (isAny && found.length === inner.length)
    const all = [...(isPast || !before ? [] : [before]), ...found]
    const value = eitherOf(all)
    // `if found is None: found = {}`: of what was found before, nothing is known.
    const isTold = (one: Value) => isKnown(one) && one !== atLeastNothing
    const isOpen =
      !all.every(isTold) &&
      isKnown(value) &&
      allOf(value).every((one) => isPlaceholder(one) || saysFailed(one))
    const kept = isOpen && tracer.contract.isAnswering ? { ...value } : value
    if (kept !== value) partlyKnown(tracer).add(kept)
    scope.names.set(name, kept)
  }
}

/** Programs put these where they have nothing yet. */
const isPlaceholder = (value: Value): boolean =>
  (value.is === 'text' && value.text === '') ||
  (value.is === 'list' && value.items.length === 0) ||
  (value.is === 'object' && !value.type && !value.like && !value.each && value.members.size === 0)

/** `try: found = read(); except Failed as error: found = {'message': str(error)}`: others get what was read. */
const saysFailed = (value: Value): boolean =>
  value.is === 'object' &&
  value.members.size > 0 &&
  [...value.members.keys()].every((name) => /^(?:errors?|message|msg|detail|reason)$/i.test(name))

/** `except ImportError: reader = None`, where the lines before that have loaded it. */
const importedAs = (names: Names, module: Module, name: string): Value | undefined =>
  module.language === 'python' && module.code.imports.some(({ local }) => local === name)
    ? names.find(module, name, 'value')
    : undefined
