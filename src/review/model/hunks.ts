import { fingerprint } from '../../base/fingerprint'
import { splitLines } from './lines'
import type { Hunk } from './records'

/** Lines [start, end) of both texts that stand for each other. */
interface Stretch {
  old: [number, number]
  now: [number, number]
}

/** Beyond so many differences the shortest way is not worth its time: common lines divide the texts first. */
const mostDifferences = 1000

/** The lines that differ between two texts, as few as can be found in good time. */
export function hunksOf(before: string, after: string): Hunk[] {
  const [old, now] = [splitLines(before), splitLines(after)]
  // Only the last line can differ by what `splitLines` drops.
  if (before && after && before.endsWith('\n') !== after.endsWith('\n')) {
    const text = before.endsWith('\n') ? now : old
    text.push(`${text.pop()}\n`)
  }
  const numbers = new Map<string, number>()
  const numbered = (lines: string[]) =>
    Int32Array.from(lines, (line) => {
      const known = numbers.get(line)
      if (known !== undefined) return known
      numbers.set(line, numbers.size)
      return numbers.size - 1
    })
  const [a, b] = [numbered(old), numbered(now)]
  const found = joined(differences(a, b))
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

/** What ends where the next begins is one change. */
function joined(all: Iterable<Stretch>): Stretch[] {
  const result: Stretch[] = []
  for (const next of all) {
    const last = result.at(-1)
    if (last && last.old[1] === next.old[0] && last.now[1] === next.now[0]) {
      last.old[1] = next.old[1]
      last.now[1] = next.now[1]
    } else result.push(next)
  }
  return result
}

/** Where two lists differ, from the first place to the last. */
export function differences(a: Int32Array, b: Int32Array): Stretch[] {
  const found: Stretch[] = []
  const open: Stretch[] = [{ old: [0, a.length], now: [0, b.length] }]
  for (let part = open.pop(); part; part = open.pop()) {
    let [[from, to], [start, end]] = [part.old, part.now]
    while (from < to && start < end && a[from] === b[start]) {
      from++
      start++
    }
    while (from < to && start < end && a[to - 1] === b[end - 1]) {
      to--
      end--
    }
    const whole: Stretch = { old: [from, to], now: [start, end] }
    if (from === to && start === end) continue
    if (from === to || start === end) {
      found.push(whole)
      continue
    }
    const shortest = shortestWay(a.subarray(from, to), b.subarray(start, end))
    if (shortest) {
      for (const { old, now } of shortest) {
        found.push({ old: [old[0] + from, old[1] + from], now: [now[0] + start, now[1] + start] })
      }
      continue
    }
    const anchors = sharedOnce(a, b, whole)
    if (anchors.length === 0) found.push(whole)
    // The last part is taken up first, so that what is found stands in order.
    const parts: Stretch[] = []
    let [own, other] = [from, start]
    for (const [i, j] of anchors) {
      parts.push({ old: [own, i], now: [other, j] })
      ;[own, other] = [i + 1, j + 1]
    }
    if (anchors.length > 0) parts.push({ old: [own, to], now: [other, end] })
    open.push(...parts.reverse())
  }
  return found
}

/** Myers' greedy search; undefined when the texts differ too much for it. */
function shortestWay(a: Int32Array, b: Int32Array): Stretch[] | undefined {
  const most = Math.min(a.length + b.length, mostDifferences)
  /** How far each diagonal has come; those left of the middle are counted from the end. */
  const reach = new Int32Array(2 * most + 3)
  const middle = most + 1
  const trace: Int32Array[] = []
  for (let d = 0; d <= most; d++) {
    trace.push(reach.slice(middle - d - 1, middle + d + 2))
    for (let k = -d; k <= d; k += 2) {
      const down = k === -d || (k !== d && reach[middle + k - 1]! < reach[middle + k + 1]!)
      let x = down ? reach[middle + k + 1]! : reach[middle + k - 1]! + 1
      let y = x - k
      while (x < a.length && y < b.length && a[x] === b[y]) {
        x++
        y++
      }
      reach[middle + k] = x
      if (x >= a.length && y >= b.length) return wayBack(trace, a.length, b.length)
    }
  }
  return undefined
}

function wayBack(trace: Int32Array[], endX: number, endY: number): Stretch[] {
  const found: Stretch[] = []
  let [x, y] = [endX, endY]
  for (let d = trace.length - 1; d > 0; d--) {
    const reach = trace[d]!
    const at = (k: number) => reach[k + d + 1]!
    const k = x - y
    const down = k === -d || (k !== d && at(k - 1) < at(k + 1))
    const beforeX = down ? at(k + 1) : at(k - 1)
    const beforeY = beforeX - (down ? k + 1 : k - 1)
    found.push(
      down
        ? { old: [beforeX, beforeX], now: [beforeY, beforeY + 1] }
        : { old: [beforeX, beforeX + 1], now: [beforeY, beforeY] },
    )
    ;[x, y] = [beforeX, beforeY]
  }
  return found.reverse()
}

/** Lines that both texts have exactly once, as many as stand in the same order. */
function sharedOnce(a: Int32Array, b: Int32Array, { old, now }: Stretch): [number, number][] {
  const places = new Map<number, { i: number; j: number; times: number }>()
  for (let i = old[0]; i < old[1]; i++) {
    const place = places.get(a[i]!)
    if (place) place.times++
    else places.set(a[i]!, { i, j: -1, times: 1 })
  }
  for (let j = now[0]; j < now[1]; j++) {
    const place = places.get(b[j]!)
    if (!place) continue
    if (place.j >= 0) place.times++
    place.j = j
  }
  const pairs = [...places.values()].filter(({ j, times }) => j >= 0 && times === 1)
  // The longest run that rises in both: each pile's top is the nearest end for a run of its length.
  const piles: { i: number; j: number; before?: (typeof piles)[number] }[] = []
  for (const { i, j } of pairs) {
    let [low, high] = [0, piles.length]
    while (low < high) {
      const half = (low + high) >> 1
      if (piles[half]!.j < j) low = half + 1
      else high = half
    }
    piles[low] = { i, j, ...(low > 0 && { before: piles[low - 1]! }) }
  }
  const run: [number, number][] = []
  for (let at = piles.at(-1); at; at = at.before) run.push([at.i, at.j])
  return run.reverse()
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
