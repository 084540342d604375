/*
 * Turns nested values into a form that JSON can carry, and back again, with bytes written as text.
 * pack and unpack walk the same tree in opposite directions, and both leave keys to a function of
 * their caller, so nothing here holds one.
 */
import { bytesOf, isBytes, textOf } from './bytes'

/** What cryptography takes and gives, as JSON. */
export type Packed =
  | { plain: unknown }
  | { bytes: string; isView: boolean }
  | { list: Packed[] }
  | { fields: Record<string, Packed> }
  | { key: KeyText }

/** Keys stay outside; the realm of the scripts knows them by number. */
export interface KeyText {
  id: number
  type: string
  extractable: boolean
  algorithm: Packed
  usages: string[]
}

export function pack(value: unknown, keyText: (value: object) => KeyText | undefined): Packed {
  if (typeof value !== 'object' || value === null) return { plain: value }
  // Asked before the fields, or a typed array would be taken apart index by index.
  if (isBytes(value)) return { bytes: textOf(value), isView: ArrayBuffer.isView(value) }
  if (Array.isArray(value)) return { list: value.map((item) => pack(item, keyText)) }
  const key = keyText(value)
  return key ? { key } : { fields: inFields(value as Record<string, unknown>, (item) => pack(item, keyText)) }
}

export function unpack(packed: Packed, keyOf: (key: KeyText) => unknown): unknown {
  if ('bytes' in packed) {
    const bytes = bytesOf(packed.bytes)
    // What was packed as a bare buffer comes back as one, not as the view over it.
    return packed.isView ? bytes : bytes.buffer
  }
  if ('list' in packed) return packed.list.map((item) => unpack(item, keyOf))
  if ('fields' in packed) return inFields(packed.fields, (item) => unpack(item, keyOf))
  if ('key' in packed) return keyOf(packed.key)
  return packed.plain
}

const inFields = <From, To>(fields: Record<string, From>, change: (value: From) => To) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, change(value)]))
