const comment = /^\s*(?:$|\/\/|\/\*|\*+(?:[\s/]|$)|#(?!\[|[\w$]+[ \t]*[(=;:]))/

/** Whether a line only tells people something, or nothing. `*fields,`, `*models.Base` and `#count = 0` are code. */
export const isComment = (line: string): boolean => comment.test(line)

/** Whoever names a line needn't count farther. */
const mostCounted = 20

/**
 * Some lines of a file. What is left out of its code is named by its lines, as `… 80-92`: somebody may ask for it.
 *
 * @param first the number of the first one
 * @param isAside whether nobody misses a line: after those, the next one has its number before it
 */
export function withMarks(
  lines: readonly string[],
  first: number,
  isShown: (number: number) => boolean,
  isAside: (number: number) => boolean,
): string {
  const text: string[] = []
  const last = first + lines.length - 1
  for (let number = first; number <= last; number++) {
    if (isShown(number)) {
      text.push(lines[number - first]!)
      continue
    }
    const from = number
    while (number < last && !isShown(number + 1)) number++
    const gap = Array.from({ length: number - from + 1 }, (_, at) => from + at)
    const [indent] = /^\s*/.exec(
      lines.slice(from - first, number - first + 1).find((line) => line.trim()) ?? '',
    )!
    if (!gap.every(isAside)) text.push(indent + leftOut(from, number))
    else if (number < last && text.length > 0) {
      number++
      text.push(`${number}: ${lines[number - first]!}`)
    }
  }
  return text.join('\n')
}

/** As many whole lines as there is room for, and "…" for the others. */
export function firstLines(text: string, room: number): string {
  if (text.length <= room) return text
  const end = text.lastIndexOf('\n', room)
  return `${text.slice(0, end > 0 ? end : room)}\n…`
}

export const leftOut = (from: number, to: number): string => `… ${from}-${to}`

/** The same text, in which every now and then a line has its number before it. */
export function withNumbers(text: string, first: number): string {
  let number = first
  let told = first
  return text
    .split('\n')
    .map((line) => {
      const [, own, end] = /^(?:(\d+): |\s*… \d+-(\d+)$)/.exec(line) ?? []
      if (own ?? end) {
        told = Number(own ?? end)
        number = told + 1
        return line
      }
      // How much was left out here is not known.
      if (line.trim() === '…') number = Number.NEGATIVE_INFINITY
      const at = number++
      if (at - told < mostCounted || !line.trim()) return line
      told = at
      return `${at}: ${line}`
    })
    .join('\n')
}
