import {
  applyTextChange,
  changeBetween,
  partOf,
  type TextChange,
  wholeChangeBetween,
} from '../../base/text-change'
import { actionsUpTo, changeOf } from '../action-history'
import { maxAnalysedLength } from '../engine/editor-mode'
import { type HeldChange, type HeldText, holdEdit } from '../pending-edits'
import { EditedText } from './edited-text'
import { changeWithin } from './line-ends'
import type { editor } from './monaco'

/** Handing out a long text takes a moment, so it waits for a pause in the typing, */
const pause = 200
/** but never longer than this: the rest of the page wants to follow. */
const longestWait = 5000
/** Handed-out texts that may still come back from the owner. */
const maxEchoes = 20
const longPart = 1_000_000
/** Characters of all the states that undo may lead back to. */
const mostRemembered = 20_000_000

/** Keeps a code editor's model and its owner's text in step, in both directions. */
export class ModelText implements HeldText {
  readonly documentId: string | undefined
  readonly #model: editor.ITextModel
  readonly #handOut: (text: string) => void
  readonly #subscription: { dispose(): void }
  /** What the owner shows, followed by what it was given since. */
  #echoes: string[]
  /** The text itself where the model holds a simplified one. */
  #source: string | undefined
  /** What it was in earlier states, by the model's numbers for them: undo would else bring back simplified lines. */
  readonly #sources = new Map<number, string>()
  /** The text of the model. */
  #edited = new EditedText('')
  #replacing = false
  #heldSince = 0
  #timer: ReturnType<typeof setTimeout> | undefined
  #release: (() => void) | undefined

  constructor(model: editor.ITextModel, text: string, handOut: (text: string) => void, documentId?: string) {
    this.documentId = documentId
    this.#model = model
    this.#handOut = handOut
    this.#echoes = [text]
    this.#keepSource(text)
    this.#subscription = model.onDidChangeContent(({ changes }) => this.#changed(changes))
  }

  /** The owner's text, as far as it is known here. */
  get known(): string {
    return this.#echoes.at(-1)!
  }

  /** Takes over the owner's text. That of a document keeps the user's history, and each action gets its own undo. */
  follow(text: string) {
    const echo = this.#echoes.lastIndexOf(text)
    if (echo >= 0) {
      // An owner that answers late brings back a text that the user has typed on since.
      this.#echoes.splice(0, echo)
      return
    }
    this.#forgetPending()
    const { documentId } = this
    const old = this.#text
    const oldState = this.#model.getAlternativeVersionId()
    this.#echoes = [text]
    this.#replacing = true
    if (documentId === undefined) {
      this.#model.setValue(text)
      this.#keepSource(text)
    } else {
      const actions = actionsUpTo(documentId, text, old).map(changeOf)
      this.#take(actions.length > 0 ? actions : [wholeChangeBetween(old, text)], text)
      if (this.#source !== undefined) this.#remember(old, oldState)
    }
    this.#replacing = false
  }

  flush = () => {
    if (!this.#release) return
    this.#forgetPending()
    const text = this.#text
    this.#echoes.push(text)
    if (this.#echoes.length > maxEchoes) this.#echoes.shift()
    this.#handOut(text)
  }

  change(): HeldChange {
    if (this.#source === undefined) return this.#edited.sinceThen()
    const text = this.known
    const { start, end, inserted } = changeBetween(text, this.#source)
    return { text, offset: start, length: end - start, content: inserted }
  }

  dispose() {
    this.flush()
    this.#subscription.dispose()
  }

  #changed(changes: editor.IModelContentChange[]) {
    if (this.#replacing) return
    const known = this.#sources.get(this.#model.getAlternativeVersionId())
    const source = known ?? (this.#source === undefined ? undefined : changeWithin(this.#source, changes))
    if (source === undefined) for (const change of changes) this.#edited.change(change)
    else this.#remember(source)
    this.#source = source
    if (!this.#release) this.#heldSince = Date.now()
    this.#release = holdEdit(this.flush, this)
    if (this.#model.getValueLength() <= maxAnalysedLength) this.flush()
    else {
      clearTimeout(this.#timer)
      this.#timer = setTimeout(this.flush, Math.min(pause, this.#heldSince + longestWait - Date.now()))
    }
  }

  get #text(): string {
    return this.#source ?? this.#edited.toString()
  }

  /** Replaces only what differs, so that cursor, folding and markers stay where they are. */
  #take(changes: TextChange[], text: string) {
    const model = this.#model
    for (const change of changes) {
      model.pushStackElement()
      model.pushEditOperations([], [this.#place(change)], () => null)
      model.pushStackElement()
    }
    if (this.#source === undefined) this.#edited = new EditedText(text)
    else this.#keepSource(text)
  }

  /** A change of the owner's text as one of the model. */
  #place(change: TextChange) {
    const model = this.#model
    const isSimplified = /[\r\n]/.test(change.inserted.replaceAll(model.getEOL(), ''))
    if (isSimplified) this.#source ??= model.getValue()
    let own = change
    if (this.#source !== undefined) {
      this.#remember(this.#source)
      this.#source = applyTextChange(this.#source, change)
      const simplified = this.#source.replace(/^\uFEFF/, '').replace(/\r\n?|\n/g, model.getEOL())
      own = wholeChangeBetween(model.getValue(), simplified)
    }
    const from = model.getPositionAt(own.start)
    const to = model.getPositionAt(own.end)
    const range = {
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    }
    return { range, text: own.inserted }
  }

  #keepSource(text: string) {
    this.#source = holdsAsItIs(this.#model, text) ? undefined : text
    if (this.#source === undefined) this.#edited = new EditedText(text)
    else this.#remember(text)
  }

  #remember(source: string, state = this.#model.getAlternativeVersionId()) {
    this.#sources.set(state, source)
    const [oldest] = this.#sources.keys()
    if (this.#sources.size * source.length > mostRemembered) this.#sources.delete(oldest!)
  }

  #forgetPending() {
    clearTimeout(this.#timer)
    this.#release?.()
    this.#release = undefined
  }
}

/** Whether a model still is the text that it was made of. To compare a long one would put it together first. */
function holdsAsItIs(model: editor.ITextModel, text: string): boolean {
  if (partOf(text, 0, 1) === '\uFEFF') return false
  if (model.getEOL() !== '\n') return model.getValueLength() === text.length
  for (let at = 0; at < text.length; at += longPart) {
    if (partOf(text, at, at + longPart).includes('\r')) return false
  }
  return true
}
