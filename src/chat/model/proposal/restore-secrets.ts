import { isRecord } from '../../../base/record'
import { ownMember, setMember } from '../../../openapi/document'
import { valueAt } from '../../../openapi/json-pointer'
import { removed } from '../../../openapi/secrets/stand-in'
import type { PatchOp } from '../cards'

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
  ops.map((op) =>
    op.op === 'remove' ? op : { ...op, value: restore(op.value, valueAt(document, op.path), otherwise) },
  )

function restore(proposed: unknown, current: unknown, otherwise: (text: string) => string): unknown {
  if (typeof proposed === 'string') {
    if (!proposed.includes(removed)) return proposed
    return typeof current === 'string' && isSeenAs(current, proposed) ? current : otherwise(proposed)
  }
  if (Array.isArray(proposed)) {
    const old = Array.isArray(current) ? current : []
    return proposed.map((item, index) => restore(item, old[index], otherwise))
  }
  if (!isRecord(proposed)) return proposed
  const restored = {}
  for (const [key, value] of Object.entries(proposed)) {
    setMember(restored, key, restore(value, ownMember(current, key), otherwise))
  }
  return restored
}

/** Whether the pieces between what was removed follow each other in the text, from its start to its end. */
function isSeenAs(text: string, seen: string): boolean {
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
