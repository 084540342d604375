/** Zero-based. */
export interface YamlMark {
  line: number
  column: number
}

export class YamlError extends Error {
  override name = 'YamlError'
  readonly mark: YamlMark

  constructor(
    /** What is wrong, without the place. */
    readonly reason: string,
    text: string,
    readonly offset: number,
  ) {
    // Held in a local because `this` cannot be used before `super` returns.
    const mark = markAt(text, offset)
    super(`${reason} (${mark.line + 1}:${mark.column + 1})\n\n${excerpt(text, mark)}`)
    this.mark = mark
  }
}

const lineBreak = /\r\n|\r|\n/

function markAt(text: string, offset: number): YamlMark {
  const lines = text.slice(0, offset).split(lineBreak)
  return { line: lines.length - 1, column: lines.at(-1)!.length }
}

const widest = 79

/** The lines around the mark, cut so that the marked column stays in view. */
function excerpt(text: string, { line, column }: YamlMark): string {
  const lines = text.split(lineBreak)
  const first = Math.max(0, line - 3)
  const last = Math.min(lines.length - 1, line + 2)
  const numberWidth = String(last + 1).length
  const room = widest - numberWidth - 3
  // With one-digit line numbers `room` is 75, so a mark at column 100 cuts 63 characters and lands
  // at 37, mid-window.
  const cut = Math.max(0, column - Math.floor(room / 2))
  const shown: string[] = []
  for (let index = first; index <= last; index++) {
    shown.push(` ${String(index + 1).padStart(numberWidth)} | ${lines[index]!.slice(cut, cut + room)}`)
    // The dashes span the number, the bar and the visible columns before the mark, which puts the
    // caret right below it.
    if (index === line) shown.push(` ${'-'.repeat(numberWidth + 3 + column - cut)}^`)
  }
  return shown.join('\n')
}
