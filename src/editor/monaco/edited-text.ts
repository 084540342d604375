import type { HeldChange } from '../pending-edits'

interface OffsetChange {
  rangeOffset: number
  rangeLength: number
  text: string
}

/**
 * A long text under edit. To splice it for every key would copy it every time, and the code editor takes far longer
 * still to put it together: so the edits gather in one stretch until somebody asks for the whole.
 */
export class EditedText {
  #before: string
  /** `#stretch` stands in the place of what `#before` has from `#start` to `#end`. */
  #start = 0
  #end = 0
  #stretch = ''

  constructor(text: string) {
    this.#before = text
  }

  change({ rangeOffset, rangeLength, text }: OffsetChange) {
    if (this.#start === this.#end && !this.#stretch) this.#start = this.#end = rangeOffset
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

  /** What happened since the text was last put together. */
  sinceThen(): HeldChange {
    return {
      text: this.#before,
      offset: this.#start,
      length: this.#end - this.#start,
      content: this.#stretch,
    }
  }

  toString(): string {
    this.#before = this.#before.slice(0, this.#start) + this.#stretch + this.#before.slice(this.#end)
    this.#start = this.#end = 0
    this.#stretch = ''
    return this.#before
  }
}
