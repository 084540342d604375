import { isRecord } from '../../base/record'

/** What tells the items of a list apart: a parameter its place and name, a tag its name, a text itself. */
export const itemKey = (item: unknown): string | undefined => {
  if (typeof item === 'string' || typeof item === 'number') return String(item)
  if (!isRecord(item) || typeof item.name !== 'string') return undefined
  return typeof item.in === 'string' ? `${item.in}.${item.name}` : item.name
}
