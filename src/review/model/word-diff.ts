/** Characters [start, end) of a line. */
export type CharacterRange = [number, number]

export interface WordDiffResult {
  old: CharacterRange[]
  current: CharacterRange[]
}

const mostPairs = 250_000

/** Which words two versions of a line don't share. */
export function wordDiff(oldLine: string, newLine: string): WordDiffResult {
  const [old, current] = [tokensOf(oldLine), tokensOf(newLine)]
  if (old.length * current.length > mostPairs) {
    return { old: [[0, oldLine.length]], current: [[0, newLine.length]] }
  }
  const width = current.length + 1
  /** How many tokens the rests have in common, from token i of the old and j of the new line. */
  const common = new Uint32Array((old.length + 1) * width)
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = current.length - 1; j >= 0; j--) {
      const at = i * width + j
      common[at] =
        old[i] === current[j] ? common[at + width + 1]! + 1 : Math.max(common[at + width]!, common[at + 1]!)
    }
  }
  const result: WordDiffResult = { old: [], current: [] }
  let [i, j, oldAt, newAt] = [0, 0, 0, 0]
  while (i < old.length || j < current.length) {
    const at = i * width + j
    if (i < old.length && j < current.length && old[i] === current[j]) {
      oldAt += old[i++]!.length
      newAt += current[j++]!.length
    } else if (j === current.length || (i < old.length && common[at + width]! >= common[at + 1]!)) {
      oldAt = mark(result.old, oldAt, old[i++]!)
    } else newAt = mark(result.current, newAt, current[j++]!)
  }
  return result
}

const tokensOf = (line: string): string[] => line.match(/[\p{L}\p{N}_$]+|\s+|./gsu) ?? []

function mark(ranges: CharacterRange[], start: number, token: string): number {
  const end = start + token.length
  const last = ranges.at(-1)
  if (last?.[1] === start) last[1] = end
  else ranges.push([start, end])
  return end
}
