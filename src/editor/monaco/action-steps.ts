import { TextChange } from 'monaco-editor/editor/common/core/textChange'
import { SingleModelEditStackElement } from 'monaco-editor/editor/common/model/editStack'
import type { Action } from '../action-history'
import type { editor, ISelection, Uri } from './monaco'

/** As the component's own parts know a model. */
interface Model extends editor.ITextModel {
  readonly _undoRedoService: { pushElement(step: ActionStep): void; createSnapshot(uri: Uri): unknown }
  getInitialUndoRedoSnapshot(): unknown
  _overwriteInitialUndoRedoSnapshot(snapshot: unknown): void
  _increaseVersionId(): void
  _applyUndo: Apply
  _applyRedo: Apply
}
type Apply = (
  changes: TextChange[],
  lineEnd: editor.EndOfLineSequence,
  version: number,
  selections: ISelection[],
) => void

/**
 * An action among the steps that the user can take back. The component's own kind of step writes its texts out, which
 * takes long for a large one, and leaves the cursor where it is.
 */
class ActionStep extends SingleModelEditStackElement<Model> {
  readonly #change: TextChange
  readonly #before: number
  readonly #after: number

  constructor(model: Model, { start, removed, inserted }: Action, before: number) {
    super('', '', model, null)
    this.#change = new TextChange(start, removed, start, inserted)
    this.#before = before
    this.#after = model.getAlternativeVersionId()
  }

  undo() {
    this.model._applyUndo([this.#change], this.model.getEndOfLineSequence(), this.#before, this.#place())
  }

  redo() {
    this.model._applyRedo([this.#change], this.model.getEndOfLineSequence(), this.#after, this.#place())
  }

  #place(): ISelection[] {
    const { lineNumber, column } = this.model.getPositionAt(this.#change.newPosition)
    return [
      {
        selectionStartLineNumber: lineNumber,
        selectionStartColumn: column,
        positionLineNumber: lineNumber,
        positionColumn: column,
      },
    ]
  }

  /** What is typed next is a step of its own. */
  canAppend() {
    return false
  }

  heapSize() {
    return this.#change.writeSize()
  }
}

/** Does an action in a model, or notes one whose outcome the model was made of, as the latest that undo takes back. */
export function addStep(given: editor.ITextModel, action: Action, isDone: boolean) {
  const model = given as Model
  const before = model.getAlternativeVersionId()
  if (isDone) model._increaseVersionId()
  else {
    const from = model.getPositionAt(action.start)
    const to = model.getPositionAt(action.start + action.removed.length)
    const range = {
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    }
    model.applyEdits([{ range, text: action.inserted }])
  }
  // Without one, a model that is closed would leave its steps to the next of its name, whatever that holds.
  if (model.getInitialUndoRedoSnapshot() === null) {
    model._overwriteInitialUndoRedoSnapshot(model._undoRedoService.createSnapshot(model.uri))
  }
  model._undoRedoService.pushElement(new ActionStep(model, action, before))
}
