export interface DiffLine {
  kind: 'same' | 'added' | 'removed'
  value: string
}

/** More pairs of lines than this are not aligned: it would take too long. */
const mostPairs = 250_000

const asKind = (kind: DiffLine['kind'], lines: string[]): DiffLine[] =>
  lines.map((value) => ({ kind, value }))

export function schemaLineDiff(before: string, after: string): DiffLine[] {
  const old = before.split('\n')
  const now = after.split('\n')
  if (before === after) return asKind('same', now)
  return old.length * now.length > mostPairs ? betweenEnds(old, now) : aligned(old, now)
}

/** All between the first and the last difference counts as changed. */
function betweenEnds(old: string[], now: string[]): DiffLine[] {
  const shorter = Math.min(old.length, now.length)
  let head = 0
  while (head < shorter && old[head] === now[head]) head++
  let tail = 0
  while (tail < shorter - head && old.at(-1 - tail) === now.at(-1 - tail)) tail++
  return [
    ...asKind('same', now.slice(0, head)),
    ...asKind('removed', old.slice(head, old.length - tail)),
    ...asKind('added', now.slice(head, now.length - tail)),
    ...asKind('same', now.slice(now.length - tail)),
  ]
}

function aligned(old: string[], now: string[]): DiffLine[] {
  const width = now.length + 1
  /** How many lines the rests of both texts have in common, from line i of the old and j of the new one. */
  const common = new Uint32Array((old.length + 1) * width)
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = now.length - 1; j >= 0; j--) {
      const at = i * width + j
      common[at] =
        old[i] === now[j] ? common[at + width + 1]! + 1 : Math.max(common[at + width]!, common[at + 1]!)
    }
  }
  const lines: DiffLine[] = []
  let i = 0
  let j = 0
  while (i < old.length && j < now.length) {
    const at = i * width + j
    if (old[i] === now[j]) {
      lines.push({ kind: 'same', value: old[i++]! })
      j++
    } else if (common[at + width]! >= common[at + 1]!) lines.push({ kind: 'removed', value: old[i++]! })
    else lines.push({ kind: 'added', value: now[j++]! })
  }
  return [...lines, ...asKind('removed', old.slice(i)), ...asKind('added', now.slice(j))]
}
