import { hashOf } from '../../base/fingerprint'
import { hunksOf } from './hunks'
import { splitLines } from './lines'
import type { FileChange } from './records'

/** A line that stands in more files than this tells of none of them. */
const mostFiles = 50
/** As much of two files has to be the same as git asks for. */
const leastAlike = 0.5

/**
 * Finds what has come in the place of what has gone.
 *
 * @returns what has gone, by what came for it
 */
export function likest<Gone, Come>(
  gone: readonly Gone[],
  come: readonly Come[],
  linesOf: (one: Gone | Come) => Iterable<number>,
): Map<Come, Gone> {
  const pairs = new Map<Come, Gone>()
  if (gone.length === 0 || come.length === 0) return pairs
  const sizes: number[] = []
  const holders = new Map<number, number[]>()
  for (const [index, one] of gone.entries()) {
    const lines = new Set(linesOf(one))
    sizes.push(lines.size)
    for (const line of lines) {
      const known = holders.get(line)
      if (known) known.push(index)
      else holders.set(line, [index])
    }
  }
  const found: { one: Come; index: number; score: number }[] = []
  for (const one of come) {
    const lines = new Set(linesOf(one))
    const shared = new Map<number, number>()
    for (const line of lines) {
      const files = holders.get(line) ?? []
      if (files.length > mostFiles) continue
      for (const index of files) shared.set(index, (shared.get(index) ?? 0) + 1)
    }
    for (const [index, count] of shared) {
      const score = count / Math.max(lines.size, sizes[index]!)
      if (score >= leastAlike) found.push({ one, index, score })
    }
  }
  const taken = new Set<number>()
  for (const { one, index } of found.sort((a, b) => b.score - a.score)) {
    if (pairs.has(one) || taken.has(index)) continue
    pairs.set(one, gone[index]!)
    taken.add(index)
  }
  return pairs
}

/** Asked again for the same files, the answer is the same object. */
const known = new WeakMap<FileChange, { from: FileChange; change: FileChange }>()

/** Shows a file that was renamed as one, with what has changed in it. */
export function withRenames(changes: readonly FileChange[]): FileChange[] {
  const textOf = ({ status, before, after }: FileChange) => (status === 'deleted' ? before : after)
  const pairs = likest(
    changes.filter(({ status }) => status === 'deleted'),
    changes.filter(({ status }) => status === 'added'),
    (change) => splitLines(textOf(change)).map(hashOf),
  )
  const gone = new Set(pairs.values())
  return changes.flatMap((change) => {
    if (gone.has(change)) return []
    const from = pairs.get(change)
    if (!from) return [change]
    const last = known.get(change)
    if (last?.from === from) return [last.change]
    const { before, path } = from
    const hunks = hunksOf(before, change.after)
    const renamed: FileChange = { ...change, status: 'renamed', from: path, before, hunks }
    known.set(change, { from, change: renamed })
    return [renamed]
  })
}
