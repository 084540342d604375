import { changesBetween, lineNumbering, type Stretch } from '../../base/differences'

/** What came of a text that two people have changed. */
export interface MergedTexts {
  /** With the changes of both; where they clash, with the own ones. */
  text: string
  /** The same, but with the other's changes where they clash. Only there if they do. */
  other?: string
  /** The other's text, but where they clash as it was: the next merge begins here, and finds what is still undecided. */
  base: string
}

interface MergedLines extends MergedTexts {
  /** With the lines of both, if they clash only where each has written something new. */
  both?: string
}

/** Lines that one has changed come in, unless the other has changed the same ones, or their neighbours. */
export function mergeLines(base: string, own: string, other: string): MergedLines {
  const [old, mine, theirs] = [base, own, other].map(linesOf) as [string[], string[], string[]]
  const numbered = lineNumbering()
  const start = numbered(old)
  const sides = [new Side(changesBetween(start, numbered(mine)), mine)]
  sides.push(new Side(changesBetween(start, numbered(theirs)), theirs))
  const merged = { text: '', other: '', base: '', both: '' }
  const add = (text: string, others: string, common: string, both = text) => {
    merged.text += text
    merged.other += others
    merged.base += common
    merged.both += both
  }
  let clashes = false
  let isNew = true
  let done = 0
  for (;;) {
    const from = Math.min(...sides.map((side) => side.next))
    const same = old.slice(done, from).join('')
    add(same, same, same)
    if (from === Infinity) break
    const begun = sides.map((side) => from + side.shift)
    const isChanged = sides.map(() => false)
    done = from
    for (;;) {
      const at = sides.findIndex((side) => side.next <= done)
      if (at < 0) break
      isChanged[at] = true
      done = Math.max(done, sides[at]!.pass())
    }
    const was = old.slice(from, done).join('')
    const [ownLines, otherLines] = sides.map(({ lines, shift }, at) =>
      lines.slice(begun[at], done + shift).join(''),
    ) as [string, string]
    if (!isChanged[1]) add(ownLines, ownLines, was)
    else if (!isChanged[0] || ownLines === otherLines) add(otherLines, otherLines, otherLines)
    else {
      clashes = true
      isNew &&= was === ''
      add(ownLines, otherLines, was, otherLines + ownLines)
    }
  }
  const { text, other: others, base: common, both } = merged
  return { text, base: common, ...(clashes && { other: others, ...(isNew && { both }) }) }
}

/** The changes of one of both, from the first to the last. */
class Side {
  /** How much further down its lines stand than they did. */
  shift = 0
  readonly lines: string[]
  readonly #changes: Stretch[]
  #passed = 0

  constructor(changes: Stretch[], lines: string[]) {
    this.#changes = changes
    this.lines = lines
  }

  /** The first old line of the next change. */
  get next(): number {
    return this.#changes[this.#passed]?.old[0] ?? Number.POSITIVE_INFINITY
  }

  /** Goes behind the next change; answers where that ends. */
  pass(): number {
    const { old, now } = this.#changes[this.#passed++]!
    this.shift = now[1] - old[1]
    return old[1]
  }
}

/** With their ends: the last may have none. */
export function linesOf(text: string): string[] {
  const lines: string[] = []
  for (let start = 0; start < text.length; ) {
    const end = text.indexOf('\n', start) + 1 || text.length
    lines.push(text.slice(start, end))
    start = end
  }
  return lines
}
