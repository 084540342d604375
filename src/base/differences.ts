/** Items [start, end) of both lists that stand for each other. */
export interface Stretch {
  old: [number, number]
  now: [number, number]
}

/** Beyond so many differences the shortest way is not worth its time: common lines divide the texts first. */
const mostDifferences = 1000

/** Gives equal lines equal numbers, those of several texts as well. */
export function lineNumbering(): (lines: readonly string[]) => Int32Array {
  const numbers = new Map<string, number>()
  return (lines) =>
    Int32Array.from(lines, (line) => {
      const known = numbers.get(line)
      if (known !== undefined) return known
      numbers.set(line, numbers.size)
      return numbers.size - 1
    })
}

/** The same as `differences`, but what ends where the next begins is one change. */
export const changesBetween = (a: Int32Array, b: Int32Array): Stretch[] => joined(differences(a, b))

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
