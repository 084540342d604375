import { commonEnd, commonStart } from '../../base/common-ends'
import { readerOf } from '../../base/joined-text'
import { changeBetween } from '../../base/text-change'
import { statesUpTo } from '../action-history'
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
    const states = documentId === undefined ? [] : statesUpTo(documentId, text, this.known)
    const isConnected = states[0] === this.known
    this.#echoes = [text]
    this.#replacing = true
    if (documentId === undefined) {
      this.#model.setValue(text)
      this.#keepSource(text)
    } else for (const state of isConnected ? states.slice(1) : [text]) this.#replaceDifference(state)
    this.#replacing = false
  }

  flush = () => {
    if (!this.#release) return
    this.#forgetPending()
    const text = this.#source ?? this.#edited.toString()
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
    if (this.#source !== undefined) this.#source = changeWithin(this.#source, changes)
    else for (const change of changes) this.#edited.change(change)
    if (!this.#release) this.#heldSince = Date.now()
    this.#release = holdEdit(this.flush, this)
    if (this.#model.getValueLength() <= maxAnalysedLength) this.flush()
    else {
      clearTimeout(this.#timer)
      this.#timer = setTimeout(this.flush, Math.min(pause, this.#heldSince + longestWait - Date.now()))
    }
  }

  /** Replaces only what differs, so that cursor, folding and markers stay where they are. */
  #replaceDifference(text: string) {
    const model = this.#model
    const old = this.#source === undefined ? this.#edited.toString() : model.getValue()
    let start = commonStart(old, text)
    while (isInsideCharacter(old, start) || isInsideCharacter(text, start)) start--
    let end = commonEnd(old, text, Math.min(old.length, text.length) - start)
    while (isInsideCharacter(old, old.length - end) || isInsideCharacter(text, text.length - end)) end--
    const from = model.getPositionAt(start)
    const to = model.getPositionAt(old.length - end)
    const range = {
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    }
    model.pushStackElement()
    model.pushEditOperations([], [{ range, text: text.slice(start, text.length - end) }], () => null)
    model.pushStackElement()
    this.#keepSource(text)
  }

  #keepSource(text: string) {
    this.#source = holdsAsItIs(this.#model, text) ? undefined : text
    if (this.#source === undefined) this.#edited = new EditedText(text)
  }

  #forgetPending() {
    clearTimeout(this.#timer)
    this.#release?.()
    this.#release = undefined
  }
}

/** Whether a model still is the text that it was made of. To compare a long one would put it together first. */
function holdsAsItIs(model: editor.ITextModel, text: string): boolean {
  const reader = readerOf(text)
  if (reader.charCodeAt(0) === 0xfeff) return false
  return model.getEOL() === '\n' ? reader.indexOf('\r', 0) < 0 : model.getValueLength() === text.length
}

/** The model has no position between the two halves of a character or of a line end. */
const isInsideCharacter = (text: string, offset: number) =>
  /^(?:\r\n|[\uD800-\uDBFF][\uDC00-\uDFFF])$/.test(text.slice(offset - 1, offset + 1))
