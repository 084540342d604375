import { UndoRedoService } from 'monaco-editor/platform/undoRedo/common/undoRedoService'
import type { DocumentHistory } from '../document-history'
import type { Exchange, Step } from '../history-step'

// What the component itself keeps of typing: it gathers what is typed in a row in one element.

interface TextChange {
  newPosition: number
  oldText: string
  newText: string
}
interface TypedElement {
  resource: unknown
  open(): void
  /** After `open`. */
  _data: { changes: TextChange[]; beforeCursorState: unknown; afterCursorState: unknown }
}

class TypedStep implements Step {
  exchanges: readonly Exchange[] = []
  selections?: readonly [unknown, unknown]
  /** Until nothing more is typed into it: it holds on to its model. */
  element: TypedElement | undefined

  constructor(element: TypedElement) {
    this.element = element
  }

  close() {
    if (!this.element) return
    this.element.open()
    const { changes, beforeCursorState, afterCursorState } = this.element._data
    this.element = undefined
    this.selections = [beforeCursorState, afterCursorState]
    // Of a text that the component can't hold as it is, the history knows better.
    if (this.exchanges.length > 0) return
    this.exchanges = changes.map(({ newPosition, oldText, newText }) => ({
      start: newPosition,
      removed: oldText,
      inserted: newText,
    }))
  }
}

const histories = new Map<string, DocumentHistory>()

/** Lets the text of a model have a history that others know as well. Answers how to end that. */
export function lendHistory(model: { uri: unknown }, history: DocumentHistory): () => void {
  const name = String(model.uri)
  histories.set(name, history)
  return () => void histories.delete(name)
}

/** The component's undo, which is ours for every text that has a history. */
export class UndoService extends UndoRedoService {
  override pushElement(element: TypedElement, ...more: unknown[]) {
    const history = histories.get(String(element.resource))
    if (history) history.push(new TypedStep(element))
    else super.pushElement(element, ...more)
  }

  override getLastElement(resource: unknown): unknown {
    const history = histories.get(String(resource))
    if (!history) return super.getLastElement(resource)
    const { latest } = history
    return latest instanceof TypedStep ? (latest.element ?? null) : null
  }

  override removeElements(resource: unknown) {
    histories.get(String(resource))?.clear()
    super.removeElements(resource)
  }

  override canUndo(resource: unknown): boolean {
    return histories.get(String(resource))?.can('undo') ?? super.canUndo(resource)
  }

  override canRedo(resource: unknown): boolean {
    return histories.get(String(resource))?.can('redo') ?? super.canRedo(resource)
  }

  override undo(resource: unknown) {
    const history = histories.get(String(resource))
    if (!history) return super.undo(resource)
    history.go('undo')
  }

  override redo(resource: unknown) {
    const history = histories.get(String(resource))
    if (!history) return super.redo(resource)
    history.go('redo')
  }
}
