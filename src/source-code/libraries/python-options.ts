/*
 * Reads the arguments of columns and serializer fields into parts of a schema, leaving out what
 * can't be read.
 */
import type { JsonObject } from '../../base/record'
import { isTrue, itemsOf, oneOf, plainTextOf, type Value } from '../program/values'
import { plain } from '../types/basics'

// What columns, and fields of serializers, say by their arguments.

export const numberIn = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'constant' && typeof one.value === 'number' ? one.value : undefined
}

/**
 * A key with undefined would overwrite an earlier value when the result is spread, so such keys
 * are dropped.
 */
export const given = (entries: Record<string, unknown>): JsonObject =>
  Object.fromEntries(Object.entries(entries).filter(([, value]) => value !== undefined))

/** Choices stand as pairs of a value and its name. */
export function choicesIn(value: Value | undefined): JsonObject {
  const one = oneOf(value)
  // A class of choices is read from its fields: `OPEN = 'o', 'Open'` gives `o`.
  const all =
    one.is === 'outside' && one.self?.is === 'type'
      ? one.self.code.fields.map(({ value: of }) => plain(of?.is === 'list' ? of.items[0] : of))
      : itemsOf(value).map((item) => saidBy(item.is === 'list' ? item.items[0] : item))
  // One unreadable choice voids the whole list, since a partial enum would rule out valid values.
  const isKnown = all.length > 0 && !all.includes(undefined) && !all.includes(null)
  return isKnown ? { enum: all } : {}
}

const saidBy = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'constant' ? one.value : plainTextOf(one)
}

export const mayBeNull = (named: ReadonlyMap<string, Value>): boolean =>
  isTrue(named.get('allow_null')) || isTrue(named.get('allow_none'))
