import { isRecord } from '../../../base/record'
import { ownMember, setMember } from '../../../openapi/document'
import { removed } from '../../../openapi/secrets/stand-in'

/**
 * A model sees the document without its secrets, and writes back what it saw. Where the text around a secret is still
 * the same, the secret stays.
 */
export function restoreSecrets(proposed: unknown, current: unknown): unknown {
  if (typeof proposed === 'string') {
    return typeof current === 'string' && proposed.includes(removed) && isSeenAs(current, proposed)
      ? current
      : proposed
  }
  if (Array.isArray(proposed)) {
    const old = Array.isArray(current) ? current : []
    return proposed.map((item, index) => restoreSecrets(item, old[index]))
  }
  if (!isRecord(proposed)) return proposed
  const restored = {}
  for (const [key, value] of Object.entries(proposed)) {
    setMember(restored, key, restoreSecrets(value, ownMember(current, key)))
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
