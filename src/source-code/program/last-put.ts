import type { Value } from './values'

// `if key not in cache: cache[key] = make(); return cache[key]`: whatever the key is, that is what was made.

const lastPut = new WeakMap<Value, { at: Value; value: Value }>()

export const notePut = (owner: Value, at: Value, value: Value): void => void lastPut.set(owner, { at, value })

export function putAt(owner: Value, at: Value): Value | undefined {
  const last = lastPut.get(owner)
  return last?.at === at ? last.value : undefined
}
