import { changesBetween, lineNumbering, type Stretch } from '../../base/differences'
import { fingerprint } from '../../base/fingerprint'
import { splitLines } from './lines'
import type { Hunk } from './records'

/** The lines that differ between two texts, as few as can be found in good time. */
export function hunksOf(before: string, after: string): Hunk[] {
  const [old, now] = [splitLines(before), splitLines(after)]
  // Only the last line can differ by what `splitLines` drops.
  if (before && after && before.endsWith('\n') !== after.endsWith('\n')) {
    const text = before.endsWith('\n') ? now : old
    text.push(`${text.pop()}\n`)
  }
  const numbered = lineNumbering()
  const found = changesBetween(numbered(old), numbered(now))
  const ids = new Map<string, number>()
  return found.map((stretch, index) => {
    settle(stretch, old, now, found[index - 1], found[index + 1])
    const { old: from, now: to } = stretch
    const lines = [
      ...old.slice(...from).map((line) => `-${line}`),
      ...now.slice(...to).map((line) => `+${line}`),
    ]
    const content = fingerprint(lines.join('\n'))
    const times = ids.get(content) ?? 0
    ids.set(content, times + 1)
    const [oldCount, newCount] = [from[1] - from[0], to[1] - to[0]]
    return {
      id: times ? `${content}-${times}` : content,
      oldStart: oldCount ? from[0] + 1 : from[0],
      oldCount,
      newStart: newCount ? to[0] + 1 : to[0],
      newCount,
    }
  })
}

/**
 * A block of lines that came or went may be seen in several places when its ends are alike. People see it where it
 * begins with its own opening line, not with the closing one of its neighbour.
 */
function settle(stretch: Stretch, old: string[], now: string[], before?: Stretch, after?: Stretch): void {
  const comes = stretch.old[0] === stretch.old[1]
  if (!comes && stretch.now[0] !== stretch.now[1]) return
  const [lines, side] = comes ? ([now, 'now'] as const) : ([old, 'old'] as const)
  const [start, end] = stretch[side]
  // A line between two changes keeps them apart.
  const first = before ? before[side][1] + 1 : 0
  const last = after ? after[side][0] - 1 : lines.length
  let [best, least] = [0, costOfBeginning(lines[start]!)]
  const look = (shift: number) => {
    const cost = costOfBeginning(lines[start + shift]!)
    if (cost < least || (cost === least && shift > best)) [best, least] = [shift, cost]
  }
  for (let up = 1; start - up >= first && lines[start - up] === lines[end - up]; up++) look(-up)
  for (let down = 1; end + down <= last && lines[start + down - 1] === lines[end + down - 1]; down++)
    look(down)
  for (const range of [stretch.old, stretch.now]) {
    range[0] += best
    range[1] += best
  }
}

function costOfBeginning(line: string): number {
  const text = line.trimStart()
  // A blank line before a block belongs to it rather than the one behind it.
  if (!text) return 500
  return line.length - text.length + (/^(?:[)\]}]|end\b|<\/)/.test(text) ? 1000 : 0)
}
