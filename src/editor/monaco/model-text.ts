import { type HeldChange, HeldEdit, type HeldText } from '../../base/held-edits'
import { changeBetween, partOf } from '../../base/text-change'
import { DocumentHistory, exchangeBetween, type HistoryEditor, historyOf } from '../document-history'
import { applyEdits } from '../engine/apply-edits'
import { maxAnalysedLength } from '../engine/editor-mode'
import type { TextEdit } from '../engine/text-range'
import { editsOf, type Step } from '../history-step'
import { EditedText } from './edited-text'
import { changeWithin } from './line-ends'
import type { editor, ISelection } from './monaco'
import { lendHistory } from './undo-service'

/** Handing out a long text takes a moment, but the rest of the page wants to follow. */
const later = { pause: 200, longest: 5000 }
/** Handed-out texts that may still come back from the owner. */
const maxEchoes = 20
const longPart = 1_000_000

interface Owner {
  /** Whose history the text has; one without a name keeps its own for as long as its editor is open. */
  documentId?: string
  handOut: (text: string) => void
  /** Leads to what was just taken back. */
  show?: (selections: ISelection[]) => void
  isInSight?: () => boolean
  /** Carries out a change that was made elsewhere. */
  keepPlace?: (edits: readonly TextEdit[], change: () => void) => void
}

const followers = new WeakMap<editor.ITextModel, ModelText>()

/** What an editor shows now. The component itself would put a long text together anew for each who asks. */
export const textOf = (model: editor.ITextModel): string => followers.get(model)?.shown ?? model.getValue()

/** Keeps a code editor's model and its owner's text in step, in both directions. */
export class ModelText implements HeldText, HistoryEditor {
  readonly documentId: string | undefined
  readonly #model: editor.ITextModel
  readonly #owner: Owner
  readonly #history: DocumentHistory
  readonly #endings: (() => void)[]
  /** What the owner shows, followed by what it was given since. */
  #echoes: string[]
  /** The text itself where the model holds a simplified one. */
  #source: string | undefined
  /** The text of the model. */
  #edited = new EditedText('')
  #replacing = false
  readonly #held = new HeldEdit(() => this.#tell(), this)

  /** @param start what the model was made of: the text now, or what it was when its last editor was closed */
  constructor(model: editor.ITextModel, start: string, text: string, owner: Owner) {
    this.documentId = owner.documentId
    this.#model = model
    followers.set(model, this)
    this.#owner = owner
    this.#echoes = [text]
    this.#keepSource(start)
    // Of two editors of one document, the second learns from the owner what the first one does.
    const shared = owner.documentId === undefined ? undefined : historyOf(owner.documentId)
    this.#history = shared && !shared.editor ? shared : new DocumentHistory()
    this.#history.begin(text)
    this.#history.editor = this
    const subscription = model.onDidChangeContent(({ changes }) => this.#changed(changes))
    this.#endings = [() => subscription.dispose(), lendHistory(model, this.#history)]
    if (start !== text) this.carryOut({ exchanges: [exchangeBetween(start, text)] }, text)
  }

  /** The owner's text, as far as it is known here. */
  get known(): string {
    return this.#echoes.at(-1)!
  }

  /** Takes over the owner's text, unless it comes from here. */
  follow(text: string) {
    const echo = this.#echoes.lastIndexOf(text)
    if (echo >= 0) {
      // An owner that answers late brings back a text that the user has typed on since.
      this.#echoes.splice(0, echo)
      return
    }
    this.#held.take()
    if (this.documentId !== undefined) {
      const before = this.#text
      this.#history.text = before
      this.#history.edit(before, text)
      return
    }
    this.#echoes = [text]
    this.#replacing = true
    this.#model.setValue(text)
    this.#replacing = false
    this.#keepSource(text)
    this.#history.begin(text)
  }

  carryOut({ exchanges, selections }: Step, known?: string) {
    const edits = editsOf(exchanges)
    this.#replacing = true
    if (this.#source === undefined && edits.every(({ content }) => this.#fits(content))) {
      const places = known === undefined ? (selections?.[1] as ISelection[]) : undefined
      const exchange = () =>
        this.#exchange(edits, known === undefined ? (places ?? this.#placeOf(edits)) : null)
      if (known !== undefined && this.#owner.keepPlace) this.#owner.keepPlace(edits, exchange)
      else exchange()
      if (known !== undefined) this.#edited = new EditedText(known)
      else if (edits.length > 0) this.#edited.change(this.#asOne(edits))
    } else this.#showInstead(known ?? applyEdits(this.#text, edits), known !== undefined)
    this.#replacing = false
    if (known === undefined) this.#hold()
    else this.#expect(known)
  }

  isInSight = () => this.#owner.isInSight?.() ?? false

  flush = () => this.#held.flush()

  #tell() {
    const text = this.#text
    this.#expect(text)
    this.#history.text = text
    this.#owner.handOut(text)
  }

  change(): HeldChange {
    if (this.#source === undefined) return this.#edited.sinceThen()
    const text = this.known
    const { start, end, inserted } = changeBetween(text, this.#source)
    return { text, offset: start, length: end - start, content: inserted }
  }

  dispose() {
    this.flush()
    // What was typed last holds on to the model.
    this.#history.close()
    this.#history.editor = undefined
    for (const end of this.#endings) end()
  }

  #changed(changes: editor.IModelContentChange[]) {
    if (this.#replacing) return
    const before = this.#source
    if (before === undefined) for (const change of changes) this.#edited.change(change)
    else {
      this.#source = changeWithin(before, changes)
      this.#history.amend(before, this.#source)
    }
    this.#hold()
  }

  #hold() {
    this.#held.hold(later)
    if (this.#model.getValueLength() <= maxAnalysedLength) this.flush()
  }

  get shown(): string {
    return this.#source ?? this.#edited.look()
  }

  get #text(): string {
    return this.#source ?? this.#edited.toString()
  }

  /** Whether the model takes a part as it is. */
  #fits(part: string): boolean {
    if (this.#model.getEOL() === '\n') return !/[\r\uFEFF]/.test(part)
    return !/[\r\n\uFEFF]/.test(part.replaceAll('\r\n', ''))
  }

  /** For a text that the model can't hold as it is, before or after. */
  #showInstead(text: string, isKnown: boolean) {
    const before = this.#model.getValue()
    const after = text.replace(/^\uFEFF/, '').replace(/\r\n?|\n/g, this.#model.getEOL())
    const edits = before === after ? [] : editsOf([exchangeBetween(before, after)])
    this.#exchange(edits, isKnown ? null : this.#placeOf(edits))
    this.#keepSource(text)
  }

  /** Thousands of edits, as a formatter makes them, would each copy what stands between them. */
  #asOne(edits: TextEdit[]) {
    const [{ offset: start }, last] = [edits[0]!, edits.at(-1)!]
    const end = last.offset + last.length
    const between = edits.length > 1 ? partOf(this.#edited.look(), start, end) : ''
    const text = applyEdits(
      between,
      edits.map((edit) => ({ ...edit, offset: edit.offset - start })),
    )
    return { rangeOffset: start, rangeLength: end - start, text }
  }

  #placeOf(edits: TextEdit[]): ISelection[] {
    const { lineNumber, column } = this.#model.getPositionAt(edits[0]?.offset ?? 0)
    return [
      {
        selectionStartLineNumber: lineNumber,
        selectionStartColumn: column,
        positionLineNumber: lineNumber,
        positionColumn: column,
      },
    ]
  }

  /**
   * Changes the model as its own undo would: helpers that add brackets to what is typed keep out of it. The component's
   * usual way would also take away blanks that only begin a line.
   */
  #exchange(edits: TextEdit[], selections: ISelection[] | null) {
    if (edits.length === 0) return
    const model = this.#model as Model
    const changes = edits.map(({ offset, length, content }) => ({
      newPosition: offset,
      newEnd: offset + length,
      oldText: content,
    }))
    model._applyUndo(changes, model.getEndOfLineSequence(), model.getVersionId() + 1, selections)
    if (selections) this.#owner.show?.(selections)
  }

  #keepSource(text: string) {
    this.#source = holdsAsItIs(this.#model, text) ? undefined : text
    if (this.#source === undefined) this.#edited = new EditedText(text)
  }

  #expect(echo: string) {
    this.#echoes.push(echo)
    if (this.#echoes.length > maxEchoes) this.#echoes.shift()
  }
}

/** As the component's own parts know a model. */
interface Model extends editor.ITextModel {
  _applyUndo(
    changes: { newPosition: number; newEnd: number; oldText: string }[],
    lineEnd: editor.EndOfLineSequence,
    version: number,
    selections: ISelection[] | null,
  ): void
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
