import { isRecord } from './record'

/**
 * A copy of a value with every text in it changed, but for the names of members.
 *
 * @param change gets the name of the member, too, in which a text or a list of texts stands
 * @param changeOther what becomes of numbers and the like
 */
export function mapTexts(
  value: unknown,
  change: (text: string, name: string) => string,
  changeOther: (value: unknown, name: string) => unknown = (other) => other,
): unknown {
  const map = (inner: unknown, name: string): unknown => {
    if (typeof inner === 'string') return change(inner, name)
    if (Array.isArray(inner)) return inner.map((item) => map(item, name))
    if (!isRecord(inner)) return changeOther(inner, name)
    return Object.fromEntries(Object.entries(inner).map(([key, member]) => [key, map(member, key)]))
  }
  return map(value, '')
}
