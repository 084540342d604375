import { editText, noteChange, partOf, type TextChange, wholeChangeBetween } from '../base/text-change'
import { applyEdits } from './engine/apply-edits'
import type { TextEdit } from './engine/text-range'
import { type Exchange, editsOf, type Step } from './history-step'
import { sinkLast } from './sink-step'

/** An editor that shows the text: it carries out what is taken back. */
export interface HistoryEditor {
  /** @param known the text that comes out, where the owner has it already */
  carryOut(step: Step, known?: string): void
  /** Whether the user sees it now, and so what it has carried out. */
  isInSight(): boolean
}

export type Direction = 'undo' | 'redo'

/** Characters of all steps of a text together. */
const mostRemembered = 50_000_000
/** Edits of one field that follow each other faster are one stretch of typing. */
const typingPause = 1000

/** What was done to a text, whoever did it: typing, tools, the assistant, other programs. */
export class DocumentHistory {
  #done: Step[] = []
  #undone: Step[] = []
  /** What was typed last in a field: since when, in how many steps, and how long the text was before. */
  #stretch: { field: string; at: number; steps: number; length: number } | undefined
  #text: string | undefined
  /** When something was done last, to compare with what was done elsewhere. */
  changedAt = 0
  editor: HistoryEditor | undefined
  /** Where the user was when the last editor was closed, and the text then. */
  left: { view?: unknown; text?: string } = {}

  /** Where the steps have led. Only an editor that holds back what is typed knows more. */
  get text(): string | undefined {
    return this.#text
  }

  set text(text: string | undefined) {
    if (text !== this.#text) this.changedAt = performance.now()
    this.#text = text
  }

  /** The step that typing goes on with. */
  get latest(): Step | undefined {
    return this.#undone.length > 0 ? undefined : this.#done.at(-1)
  }

  can(direction: Direction): boolean {
    return (direction === 'undo' ? this.#done : this.#undone).length > 0
  }

  /** The steps count for this text only. */
  begin(text: string) {
    if (this.text !== text) this.clear()
    this.text = text
  }

  /** Another text altogether, which nobody wants to take back. */
  restart(text: string) {
    const before = this.text
    this.begin(text)
    if (before !== undefined && before !== text)
      this.editor?.carryOut({ exchanges: [exchangeBetween(before, text)] }, text)
  }

  clear() {
    this.#done = []
    this.#undone = []
  }

  push(step: Step) {
    this.close()
    this.#stretch = undefined
    this.#undone = []
    this.changedAt = performance.now()
    this.#done.push(step)
    let size = 0
    const tooOld = this.#done.findLastIndex(({ exchanges }) => {
      for (const { removed, inserted } of exchanges) size += removed.length + inserted.length
      return size > mostRemembered
    })
    // However long it is, the latest can be taken back.
    this.#done.splice(0, Math.min(tooOld + 1, this.#done.length - 1))
  }

  close() {
    this.#done.at(-1)?.close?.()
  }

  /**
   * An edit that was made beside the editor.
   *
   * @param field where it was typed, if it was: what is typed there in a row is taken back together
   */
  edit(before: string, after: string, field?: string) {
    // It came from here, or from the editor.
    if (after === this.text) return
    this.begin(before)
    const exchange = exchangeBetween(before, after)
    noteChange(before, changeOf(exchange), after)
    const now = performance.now()
    const last = field !== undefined && this.#stretch?.field === field ? this.#stretch : undefined
    const isContinued = last !== undefined && now - last.at < typingPause
    const step = { exchanges: [exchange], isContinued }
    this.push(step)
    const { steps = 0, length = before.length } = last ?? {}
    if (field !== undefined) this.#stretch = { field, at: now, steps: steps + 1, length }
    this.text = after
    this.editor?.carryOut(step, after)
    if (after.length === length) this.#forgetTakenBack()
  }

  /**
   * What another program has changed in several places: whoever works between them is not disturbed, and takes back their
   * own words first.
   */
  join(before: string, edits: readonly TextEdit[], after: string) {
    if (after === this.text) return
    this.begin(before)
    let growth = 0
    const exchanges = edits.map(({ offset, length, content }): Exchange => {
      const start = offset + growth
      growth += content.length - length
      return { start, removed: before.slice(offset, offset + length), inserted: content }
    })
    const step = { exchanges }
    this.push(step)
    sinkLast(this.#done)
    this.text = after
    this.editor?.carryOut(step, after)
  }

  /** What was typed in a field and given up there is nothing that somebody wants back. */
  #forgetTakenBack() {
    const { steps = 0 } = this.#stretch ?? {}
    const typed = this.#done.slice(-steps)
    if (steps < 2 || typed.length < steps) return
    const before = typed.reduceRight((text, step) => afterStep(text, inverse(step)), this.text!)
    if (before !== this.text) return
    this.#done.splice(-steps)
    this.#stretch = undefined
  }

  /** What the latest step did to a text that the editor can't hold as it is. */
  amend(before: string, after: string) {
    const step = this.#done.at(-1)
    if (step) step.exchanges = [exchangeBetween(afterStep(before, inverse(step)), after)]
  }

  /** Takes back what was done last, or does it again. Answers the steps that did it. */
  go(direction: Direction): readonly Step[] {
    const steps = this.#turn(direction)
    for (const step of steps) {
      if (step.exchanges.length === 0) step.beside?.[direction]()
      else if (this.editor) this.editor.carryOut(step)
      else this.text = afterStep(this.text ?? '', step)
    }
    return steps
  }

  #turn(direction: Direction): Step[] {
    this.close()
    this.#stretch = undefined
    const isUndo = direction === 'undo'
    const [from, to] = isUndo ? [this.#done, this.#undone] : [this.#undone, this.#done]
    const steps: Step[] = []
    for (let step = from.pop(); step; step = from.pop()) {
      // Typed and deleted in one go: to take that back would show nothing.
      if (!step.beside && step.exchanges.every(({ removed, inserted }) => removed === inserted)) continue
      to.push(step)
      steps.push(isUndo ? inverse(step) : step)
      if (!(isUndo ? step : from.at(-1))?.isContinued) break
    }
    return steps
  }
}

const histories = new Map<string, DocumentHistory>()

export function historyOf(documentId: string): DocumentHistory {
  const history = histories.get(documentId) ?? new DocumentHistory()
  histories.set(documentId, history)
  return history
}

/** The document is gone, or what else has this name; with it all whose names begin with it and a colon. */
export function forgetHistory(documentId: string): void {
  for (const id of histories.keys()) {
    if (id === documentId || id.startsWith(`${documentId}:`)) histories.delete(id)
  }
}

export function exchangeBetween(before: string, after: string): Exchange {
  const { start, end, inserted } = wholeChangeBetween(before, after)
  return { start, removed: copy(partOf(before, start, end), before), inserted: copy(inserted, after) }
}

/** A part of a text holds on to the whole of it, 13 MB perhaps; its copy does not. Most of a text is no part. */
const copy = (part: string, whole: string): string =>
  part.length * 2 > whole.length ? part : ` ${part}`.slice(1)

const changeOf = ({ start, removed, inserted }: Exchange): TextChange => ({
  start,
  end: start + removed.length,
  inserted,
})

function inverse({ exchanges, selections, beside }: Step): Step {
  const edits = editsOf(exchanges)
  return {
    ...(beside && { beside }),
    exchanges: exchanges.map(({ removed, inserted }, at) => ({
      start: edits[at]!.offset,
      removed: inserted,
      inserted: removed,
    })),
    ...(selections && { selections: [selections[1], selections[0]] }),
  }
}

function afterStep(text: string, { exchanges }: Step): string {
  const [only, more] = exchanges
  if (only && !more) return editText(text, changeOf(only))
  return applyEdits(text, editsOf(exchanges))
}
