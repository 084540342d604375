/** How much two names have in common, up to 1: the pairs of letters that both have. */
export function likeness(one: string, other: string): number {
  const pairs = pairsOf(one)
  const others = pairsOf(other)
  const left = [...others]
  let shared = 0
  for (const pair of pairs) {
    const at = left.indexOf(pair)
    if (at < 0) continue
    left.splice(at, 1)
    shared++
  }
  return pairs.length + others.length > 0 ? (2 * shared) / (pairs.length + others.length) : 0
}

const pairsOf = (name: string): string[] => {
  const letters = name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')
  return Array.from({ length: Math.max(0, letters.length - 1) }, (_, at) => letters.slice(at, at + 2))
}
