import { isSecretFile } from '../../openapi/secrets/secret-file'
import type { Part } from './excerpts'

/** Less of a long one says nothing. */
const leastOfLong = 1500

/** As many parts as there is room for, each once. */
export class ShownParts {
  readonly #parts: Part[] = []

  /** @param last what is shown after all others, if at all */
  constructor(
    private left: number,
    readonly last?: Part,
  ) {}

  /** What of a part is shown, unless it was before or there is no room for it. */
  add(part: Part): Part | undefined {
    if (!part.text.trim() || this.#has(part) || isSecretFile(part.module.path)) return undefined
    // The handler is shown however long it is; of others, a half of what room there is.
    const fits = this.#parts.length === 0 || part.text.length <= this.left
    const text = fits ? part.text : shortened(part.text, this.left / 2)
    if (!text) return undefined
    this.left -= text.length
    const shown = { ...part, text }
    this.#parts.push(shown)
    return shown
  }

  #has(part: Part): boolean {
    const { module, line, lastLine, isValue } = part
    return [...this.#parts, ...(part !== this.last && this.last ? [this.last] : [])].some(
      (one) =>
        one.module === module &&
        (line === one.line ||
          (line > one.line && lastLine <= one.lastLine) ||
          // Of a function that makes functions, what it makes is enough.
          (isValue && line < one.line && lastLine >= one.lastLine)),
    )
  }

  get text(): string {
    return this.#parts
      .map(({ module, line, text }, at) => (at === 0 ? text : `--- ${module.path}:${line} ---\n${text}`))
      .join('\n\n')
  }
}

/** The beginning and the end of a long function: what it asks for, and what it answers. */
function shortened(text: string, most: number): string | undefined {
  if (most < leastOfLong) return undefined
  const [start, end] = [text.lastIndexOf('\n', most * 0.6), text.indexOf('\n', text.length - most * 0.4)]
  return start < 0 || end < 0 ? undefined : `${text.slice(0, start)}\n…${text.slice(end)}`
}
