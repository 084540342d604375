import { isRecord, isText } from '../../../base/record'
import { spokenName } from '../../../base/secret-name'
import { ownMember, setMember } from '../../../openapi/document'
import { valueAt } from '../../../openapi/json-pointer'
import { removed } from '../../../openapi/secrets/stand-in'
import { publicText } from '../../../openapi/secrets/text'
import type { PatchOp } from '../cards'
import { placeOf } from './fit-ops'

/**
 * A model sees the document without its secrets, and writes back what it saw. Where the text around a secret is still
 * the same, the secret stays.
 *
 * @param otherwise what becomes of a text that stands for a secret somewhere else, in the member of that name
 */
export const restoreSecrets = (
  ops: readonly PatchOp[],
  document: unknown,
  otherwise: (text: string, name: string) => string = (text) => text,
): PatchOp[] =>
  ops.map((op) => {
    if (op.op === 'remove') return op
    const current = valueAt(document, placeOf(op.path, document))
    return { ...op, value: restore(op.value, current, otherwise, String(op.path.at(-1) ?? '')) }
  })

type Otherwise = NonNullable<Parameters<typeof restoreSecrets>[2]>

function restore(proposed: unknown, current: unknown, otherwise: Otherwise, name: string): unknown {
  if (typeof proposed === 'string') {
    if (isSeenAs(current, proposed)) return current
    return proposed.includes(removed) ? otherwise(proposed, name) : proposed
  }
  if (Array.isArray(proposed)) {
    const before = itemsBefore(proposed, Array.isArray(current) ? current : [])
    return proposed.map((item, index) => restore(item, before[index], otherwise, name))
  }
  if (!isRecord(proposed)) return proposed
  const restored = {}
  for (const [key, value] of Object.entries(proposed)) {
    setMember(restored, key, restore(value, ownMember(current, key), otherwise, key))
  }
  return restored
}

/**
 * What each item of a list was before. Items move, come and go, and each has secrets of its own: they are known by what
 * else they hold, and by their place only where all that were there still are.
 */
function itemsBefore(proposed: readonly unknown[], old: readonly unknown[]): unknown[] {
  const hasAll = old.length <= proposed.length && old.every((item, index) => isSeenAs(item, proposed[index]))
  if (hasAll) return [...old]
  return proposed.map((item) => {
    if (!mayHide(item)) return undefined
    const alike = old.filter((each) => isSeenAs(each, item))
    return onlyOne(alike.length > 0 ? alike : old.filter((each) => isSameThing(each, item)))
  })
}

/** Of an address with a password, nothing tells that there was one. */
const mayHide = (item: unknown): boolean => /\[redacted\]|:\/\//.test(JSON.stringify(item) ?? '')

function onlyOne(items: readonly unknown[]): unknown {
  const [first] = items
  const written = JSON.stringify(first)
  return items.every((item) => JSON.stringify(item) === written) ? first : undefined
}

/** What tells one thing from another of its kind. */
const identity = /(?:^| )(?:id|name|user|username|login|e ?mail|mail|code|number)$/

/** Parameters and servers have a name, and so have people; of others, all that can be seen in both has to agree. */
function isSameThing(before: unknown, item: unknown): boolean {
  if (!isRecord(before) || !isRecord(item)) return false
  if (isText(item.name) && isText(item.in)) return before.name === item.name && before.in === item.in
  if (isText(item.url)) return isText(before.url) && isSeenAs(before.url, item.url)
  const seen = Object.keys(item).filter((key) => Object.hasOwn(before, key) && !mayHide(item[key]))
  const names = seen.filter((key) => identity.test(spokenName(key)))
  return seen.length > 0 && (names.length > 0 ? names : seen).every((key) => isSeenAs(before[key], item[key]))
}

/** Whether a value looks like this without its secrets. */
function isSeenAs(value: unknown, seen: unknown): boolean {
  if (typeof seen === 'string') {
    return typeof value === 'string'
      ? isTextSeenAs(value, seen)
      : seen === removed && typeof value === 'number'
  }
  if (Array.isArray(seen)) {
    return (
      Array.isArray(value) &&
      value.length === seen.length &&
      seen.every((item, index) => isSeenAs(value[index], item))
    )
  }
  if (!isRecord(seen)) return value === seen
  const keys = Object.keys(seen)
  return (
    isRecord(value) &&
    Object.keys(value).length === keys.length &&
    keys.every((key) => Object.hasOwn(value, key) && isSeenAs(value[key], seen[key]))
  )
}

/** All of a text has to be there but for what was removed. */
function isTextSeenAs(text: string, seen: string): boolean {
  if (!seen.includes(removed)) return publicText(text) === seen
  const pieces = seen.split(removed)
  const end = pieces.pop()!
  let at = 0
  for (const [index, piece] of pieces.entries()) {
    const found = text.indexOf(piece, at)
    if (index === 0 ? found !== 0 : found < at) return false
    at = found + piece.length
  }
  return text.endsWith(end) && text.length - end.length >= at
}
