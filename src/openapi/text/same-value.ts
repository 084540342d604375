import { isRecord } from '../../base/record'
import { memberNames } from './write-value'

/** Whether both would be written alike. Members in another order count as a difference, unless told otherwise. */
export function sameValue(a: unknown, b: unknown, inOrder = true): boolean {
  if (Object.is(a, b)) return true
  if (Array.isArray(a)) {
    return (
      Array.isArray(b) &&
      a.length === b.length &&
      a.every((item, index) => sameValue(item, b[index], inOrder))
    )
  }
  if (!isRecord(a) || !isRecord(b)) return a === b
  const names = memberNames(a)
  const others = memberNames(b)
  return (
    names.length === others.length &&
    names.every(
      (name, index) =>
        (inOrder ? name === others[index] : Object.hasOwn(b, name)) && sameValue(a[name], b[name], inOrder),
    )
  )
}
