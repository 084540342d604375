import { isNumber, isOrderKnown } from '../../base/members'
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
  // Where a parsed document has a member like "10", only its text knows: it may have moved.
  const mayHaveMoved = names.length > 1 && isNumber(names[0]!) && isOrderKnown(b) && !isOrderKnown(a)
  if (inOrder && mayHaveMoved) return false
  return (
    names.length === others.length &&
    names.every(
      (name, index) =>
        (inOrder ? name === others[index] : Object.hasOwn(b, name)) && sameValue(a[name], b[name], inOrder),
    )
  )
}
