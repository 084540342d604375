import type { HeldChange } from '../../base/held-edits'
import { editText } from '../../base/text-change'

interface OffsetChange {
  rangeOffset: number
  rangeLength: number
  text: string
}

/** Of a longer stretch the edits would notice how long it is. */
const longestStretch = 10_000

/**
 * A long text under edit. To splice it for every key would copy it every time, and the code editor takes far longer
 * still to put it together: so the edits gather in one stretch, which goes on growing after somebody has asked for the
 * whole. Only an edit elsewhere makes that whole the text to begin with.
 */
export class EditedText {
  #before: string
  /** `#stretch` stands in the place of what `#before` has from `#start` to `#end`. */
  #start = 0
  #end = 0
  #stretch = ''
  /** As last put together. */
  #whole: string
  #isWhole = true
  #shown: string | undefined

  constructor(text: string) {
    this.#before = this.#whole = text
  }

  change({ rangeOffset, rangeLength, text }: OffsetChange) {
    if (this.#isWhole && !this.#isNear(rangeOffset)) {
      this.#before = this.#whole
      this.#start = this.#end = rangeOffset
      this.#stretch = ''
    }
    this.#isWhole = false
    this.#shown = undefined
    if (rangeOffset < this.#start) {
      this.#stretch = this.#before.slice(rangeOffset, this.#start) + this.#stretch
      this.#start = rangeOffset
    }
    const at = rangeOffset - this.#start
    const missing = Math.max(0, at + rangeLength - this.#stretch.length)
    this.#stretch += this.#before.slice(this.#end, this.#end + missing)
    this.#end += missing
    this.#stretch = this.#stretch.slice(0, at) + text + this.#stretch.slice(at + rangeLength)
  }

  #isNear(offset: number): boolean {
    const length = this.#stretch.length
    const isChanged = length > 0 || this.#start < this.#end
    const distance = Math.max(this.#start - offset, offset - this.#start - length)
    return isChanged && Math.max(length, distance) < longestStretch
  }

  /** What happened since the text was last put together; the stretch may begin with older edits. */
  sinceThen(): HeldChange {
    return {
      text: this.#whole,
      offset: this.#start,
      length: this.#end - this.#start + this.#whole.length - this.#before.length,
      content: this.#stretch,
    }
  }

  /** For who only looks: `sinceThen` goes on from the text before. */
  look(): string {
    if (this.#isWhole) return this.#whole
    this.#shown ??= editText(this.#before, { start: this.#start, end: this.#end, inserted: this.#stretch })
    return this.#shown
  }

  toString(): string {
    this.#whole = this.look()
    this.#isWhole = true
    return this.#whole
  }
}
