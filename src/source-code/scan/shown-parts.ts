import { isSecretFile } from '../../openapi/secrets/secret-file'
import type { Part } from './excerpts'

/** Longer parts come after the others that are as near. */
const longestAtOnce = 3000
/** Less of a long one says nothing. */
const leastOfLong = 1500

/** As many parts as there is room for, each once. */
export class ShownParts {
  readonly #parts: Part[] = []

  /** @param later what is shown last, if at all */
  constructor(
    private left: number,
    private later?: Part,
  ) {}

  addLast(parts: readonly Part[]): Part[] {
    const all = [...parts, ...(this.later ? [this.later] : [])]
    this.later = undefined
    return this.add(all)
  }

  /** Answers those that were not shown yet. */
  add(parts: readonly Part[]): Part[] {
    const isLong = ({ text }: Part) => text.length > longestAtOnce
    const isFirst = this.#parts.length === 0
    return parts
      .toSorted((one, other) => (isFirst ? 0 : Number(isLong(one)) - Number(isLong(other))))
      .flatMap((part) => {
        if (!part.text.trim() || this.#has(part) || isSecretFile(part.module.path)) return []
        // The handler is shown however long it is; of others, a half of what room there is.
        const fits = this.#parts.length === 0 || part.text.length <= this.left
        const text = fits ? part.text : shortened(part.text, this.left / 2)
        if (!text) return []
        this.left -= text.length
        this.#parts.push({ ...part, text })
        return [{ ...part, text }]
      })
  }

  #has({ module, line, lastLine, isValue }: Part): boolean {
    return [...this.#parts, ...(this.later ? [this.later] : [])].some(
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
