import { isRecord, type JsonObject } from '../base/record'

/** What makes one document of another: small when they are alike. Null stands for what stays the same. */
export type DocumentChange =
  | null
  | { value: unknown }
  /** All members in their order. */
  | { members: [name: string, change: DocumentChange][] }
  | { items: DocumentChange[] }

export function compareDocuments(before: unknown, after: unknown): DocumentChange {
  if (Array.isArray(before) && Array.isArray(after) && before.length === after.length) {
    const items = after.map((item, index) => compareDocuments(before[index], item))
    return items.some((change) => change !== null) ? { items } : null
  }
  if (!isRecord(before) || !isRecord(after)) return before === after ? null : { value: after }
  const names = Object.keys(before)
  const members = Object.entries(after).map(([name, value]): [string, DocumentChange] => [
    name,
    Object.hasOwn(before, name) ? compareDocuments(before[name], value) : { value },
  ])
  const isSame =
    members.length === names.length &&
    members.every(([name, change], index) => change === null && name === names[index])
  return isSame ? null : { members }
}

/** The document after the change; what stays the same is shared with the one before. */
export function applyChange(before: unknown, change: DocumentChange): unknown {
  if (change === null) return before
  if ('value' in change) return change.value
  if ('items' in change) {
    return change.items.map((item, index) => applyChange((before as unknown[])[index], item))
  }
  return Object.fromEntries(
    change.members.map(([name, member]) => [name, applyChange((before as JsonObject)[name], member)]),
  )
}
