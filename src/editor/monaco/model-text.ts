import { applyTextChange, changeBetween, partOf } from '../../base/text-change'
import {
  type Action,
  actionBetween,
  actionsUpTo,
  changeOf,
  inverse,
  type Place,
  placeIn,
} from '../action-history'
import { maxAnalysedLength } from '../engine/editor-mode'
import { type HeldChange, type HeldText, holdEdit } from '../pending-edits'
import { addStep } from './action-steps'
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
  readonly #sources: Map<number, string>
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
    // The component may have kept the steps of this text since its last editor was closed.
    const hasSteps = model.canUndo() || model.canRedo()
    const place: Place = documentId !== undefined && model.uri.scheme === 'file' ? placeIn(documentId) : {}
    this.#sources = (hasSteps && place.sources) || new Map()
    place.sources = this.#sources
    this.#keepSource(text)
    if (documentId !== undefined && !hasSteps) this.#take(actionsUpTo(documentId, text), text, true)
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
    this.#echoes = [text]
    this.#replacing = true
    if (documentId === undefined) {
      this.#model.setValue(text)
      this.#keepSource(text)
    } else {
      const actions = actionsUpTo(documentId, text, old)
      this.#take(actions.length > 0 ? actions : [actionBetween(old, text)], text)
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

  /** Notes actions that led to `text`, and does them if the model does not hold it yet. */
  #take(actions: Action[], text: string, areDone = false) {
    const model = this.#model
    const lineEnd = model.getEOL()
    const isPlain = (part: string) =>
      lineEnd === '\n' ? !part.includes('\r') : !/[\r\n]/.test(part.replaceAll(lineEnd, ''))
    const arePlain = actions.every(({ removed, inserted }) => isPlain(removed) && isPlain(inserted))
    if (this.#source === undefined && arePlain) {
      for (const action of actions) addStep(model, action, areDone)
      this.#edited = new EditedText(text)
      return
    }
    const sources = [text]
    for (const action of actions.toReversed()) {
      sources.unshift(applyTextChange(sources[0]!, changeOf(inverse(action))))
    }
    let before: string | undefined
    for (const source of sources) {
      const simplified = source.replace(/^\uFEFF/, '').replace(/\r\n?|\n/g, lineEnd)
      if (before !== undefined && simplified !== before) {
        addStep(model, actionBetween(before, simplified), areDone)
      }
      this.#remember(source)
      before = simplified
    }
    this.#keepSource(text)
  }

  #keepSource(text: string) {
    this.#source = holdsAsItIs(this.#model, text) ? undefined : text
    if (this.#source === undefined) this.#edited = new EditedText(text)
    else this.#remember(text)
  }

  #remember(source: string) {
    this.#sources.set(this.#model.getAlternativeVersionId(), source)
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
