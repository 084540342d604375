import { isSecretFile } from '../../openapi/secrets/secret-file'
import type { Part } from './excerpts'
import { withNumbers } from './shown-lines'

/** Less of a long one says nothing. */
const leastOfLong = 1500
const leastLeft = 80

/** As many parts as there is room for, each once. */
export class ShownParts {
  readonly #parts: Part[] = []

  /**
   * @param shorten makes a part fit into so many characters
   * @param last what is shown after all others, if at all
   */
  constructor(
    private left: number,
    private readonly shorten: (part: Part, most: number) => string,
    readonly last?: Part,
  ) {}

  /** What of a part is shown, unless it was before or there is no room for it. */
  add(part: Part): Part | undefined {
    if (!part.text.trim() || this.#has(part) || isSecretFile(part.module.path)) return undefined
    // The handler is shown however long it is; of others, a half of what room there is.
    const fits = this.#parts.length === 0 || part.text.length <= this.left
    const text = fits ? part.text : this.#shortened(part)
    if (!text) return undefined
    const shown = { ...part, text }
    this.#takeOut(shown)
    this.left -= text.length
    this.#parts.push(shown)
    return shown
  }

  /** What was shown of a type is not shown again with it. */
  #takeOut({ module, line, lastLine, is }: Part): void {
    if (is !== 'type') return
    const within = this.#parts
      .slice(1)
      .filter((one) => one.module === module && one.line >= line && one.lastLine <= lastLine)
    for (const one of within) {
      this.left += one.text.length
      this.#parts.splice(this.#parts.indexOf(one), 1)
    }
  }

  /** A type may take all room that is left, anything else the half of it. */
  #shortened(part: Part): string | undefined {
    const most = part.is === 'type' ? this.left : this.left / 2
    return most < leastOfLong ? undefined : this.shorten(part, most)
  }

  #has(part: Part): boolean {
    const { module, line, lastLine, is } = part
    return [...this.#parts, ...(part !== this.last && this.last ? [this.last] : [])].some(
      (one) =>
        one.module === module &&
        (line === one.line ||
          // What is defined in a type is shown with it.
          (is === 'type' && one.isOutline && one.text.includes(part.text.split('\n', 1)[0]!)) ||
          (line > one.line && lastLine <= one.lastLine) ||
          // Of a function that makes functions, what it makes is enough.
          (is !== 'type' && line < one.line && lastLine >= one.lastLine)),
    )
  }

  /** It was shown, by itself or within another part. */
  holds({ text }: Part): boolean {
    return this.#parts.some((one) => one.text.includes(text))
  }

  /** There is no room for more than a few lines; for the handler there always is. */
  get isFull(): boolean {
    return this.#parts.length > 0 && this.left < leastLeft
  }

  get text(): string {
    return this.#parts.map(placed).join('\n\n')
  }
}

const placed = ({ module, line, text, name, within }: Part): string =>
  `--- ${module.path}:${line}${within && within !== name ? ` in ${within}` : ''} ---\n${withNumbers(text, line)}`

/** Those of some parts that fit into so many characters, each whole and once. */
export function fitting(parts: readonly Part[], most: number): string[] {
  let left = most
  return [...new Set(parts.map(placed))].filter((text) => {
    const fits = text.length <= left
    if (fits) left -= text.length
    return fits
  })
}
