import { carriageReturn, code, end, isBlank, isBreak, isGap, lineFeed, space, tab } from './characters'
import type { CommentRange } from './events'
import { YamlError } from './yaml-error'

// In Unicode mode a surrogate matches only when it is unpaired.
const unprintable = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x84\x86-\x9f\ufffe\uffff\ud800-\udfff]/u

/** A place in the text, and the steps that every construct takes through it. */
export class SourceCursor {
  protected position = 0
  protected line = 0
  protected lineStart = 0
  /** Leading spaces of the current line. */
  protected lineIndent = 0
  protected firstTabInLine = -1
  protected readonly comments: CommentRange[] = []
  private readonly allPrintable: boolean

  constructor(protected readonly input: string) {
    this.allPrintable = !unprintable.test(input)
  }

  /** Skips blanks, comments and line breaks; true when a line break was crossed. */
  protected skipSpace(): boolean {
    const { line } = this
    for (;;) {
      const char = this.at(this.position)
      if (isBreak(char)) {
        this.skipBreak()
        this.beginLine()
      } else if (isBlank(char)) {
        if (char === tab && this.firstTabInLine === -1) this.firstTabInLine = this.position
        this.position++
      } else if (!this.skipComment()) {
        return this.line !== line
      }
    }
  }

  protected skipComment(): boolean {
    if (this.at(this.position) !== code('#')) return false
    if (this.position !== this.lineStart && !isBlank(this.at(this.position - 1))) return false
    const start = this.position
    while (!isBreak(this.at(this.position)) && this.at(this.position) !== end) this.position++
    // A trial read may have met it before.
    if (start > (this.comments.at(-1)?.start ?? -1)) this.comments.push({ start, end: this.position })
    return true
  }

  protected skipBreak(): void {
    const char = this.at(this.position)
    if (!isBreak(char)) return
    this.position++
    if (char === carriageReturn && this.at(this.position) === lineFeed) this.position++
    this.line++
    this.lineStart = this.position
  }

  /** To be called at the start of a line: measures its indentation and steps over it. */
  protected beginLine(): void {
    this.lineStart = this.position
    this.firstTabInLine = -1
    while (this.at(this.position) === space) this.position++
    this.lineIndent = this.position - this.lineStart
  }

  protected at(offset: number): number {
    return offset < this.input.length ? this.input.charCodeAt(offset) : end
  }

  /** An indicator counts as one only before a blank, a line break or the end. */
  protected atIndicator(char: number): boolean {
    return this.at(this.position) === char && isGap(this.at(this.position + 1))
  }

  protected atMarker(marker: '---' | '...'): boolean {
    return (
      this.position === this.lineStart &&
      this.at(this.position) === code(marker) &&
      this.input.startsWith(marker, this.position) &&
      isGap(this.at(this.position + 3))
    )
  }

  protected checkPrintable(start: number, contentEnd: number): void {
    if (this.allPrintable) return
    const index = this.input.slice(start, contentEnd).search(unprintable)
    if (index !== -1) this.fail('the text holds characters that YAML does not allow', start + index)
  }

  /** A tab that stands where only spaces may indent. */
  protected failAtTab(): void {
    if (this.firstTabInLine !== -1 && this.firstTabInLine === this.lineStart + this.lineIndent) {
      this.failAtIndentationTab(this.firstTabInLine)
    }
  }

  protected failAtIndentationTab(offset: number): never {
    this.fail('tab characters must not be used in indentation', offset)
  }

  protected fail(reason: string, offset = this.position): never {
    throw new YamlError(reason, this.input, offset)
  }
}
