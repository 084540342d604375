import { isRecord, isText, recordOf } from '../../../base/record'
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
 * @param otherwise what becomes of a text that stands for a secret somewhere else
 */
export const restoreSecrets = (
  ops: readonly PatchOp[],
  document: unknown,
  otherwise: (text: string) => string = (text) => text,
): PatchOp[] =>
  ops.map((op) => {
    if (op.op === 'remove') return op
    const current = valueAt(document, placeOf(op.path, document))
    return { ...op, value: restore(op.value, current, otherwise) }
  })

function restore(proposed: unknown, current: unknown, otherwise: (text: string) => string): unknown {
  if (typeof proposed === 'string') {
    if (typeof current === 'string' && isSeenAs(current, proposed)) return current
    return proposed.includes(removed) ? otherwise(proposed) : proposed
  }
  if (Array.isArray(proposed)) {
    const old = Array.isArray(current) ? current : []
    return proposed.map((item, index) => restore(item, itemBefore(item, old) ?? old[index], otherwise))
  }
  if (!isRecord(proposed)) return proposed
  const restored = {}
  for (const [key, value] of Object.entries(proposed)) {
    setMember(restored, key, restore(value, ownMember(current, key), otherwise))
  }
  return restored
}

/** Parameters and servers may have moved in their list, and each has secrets of its own. */
function itemBefore(item: unknown, old: unknown[]): unknown {
  const { in: place, name, url } = recordOf(item)
  return old.find((each) => {
    const before = recordOf(each)
    return isText(name)
      ? before.name === name && before.in === place
      : isText(url) && isText(before.url) && isSeenAs(before.url, url)
  })
}

/** Whether a text looks like this without its secrets: all of it but for what was removed. */
function isSeenAs(text: string, seen: string): boolean {
  // Of an address with a password, nothing tells that there was one.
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
