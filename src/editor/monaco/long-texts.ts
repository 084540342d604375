import { PieceTreeTextBufferBuilder } from 'monaco-editor/editor/common/model/pieceTreeTextBuffer/pieceTreeTextBufferBuilder'
import type { Steps } from '../../base/steps'
import { partOf } from '../../base/text-change'
import type { editor } from './monaco'

/** Not in the component's published types, but how all of its own parts ask. */
interface WithSize extends editor.ITextModel {
  isTooLargeForTokenization?(): boolean
}

/** A text as the component keeps it. Its published types know plain ones only. */
export type Lines = string

const pieceLength = 65_536

/** Finds the lines of a text that a new model is made of. */
export function* readLines(text: string): Steps<Lines> {
  const builder = new PieceTreeTextBufferBuilder()
  for (let at = 0; at < text.length; at += pieceLength) {
    builder.acceptChunk(partOf(text, at, at + pieceLength))
    yield
  }
  return builder.finish() as Lines
}

/**
 * To be able to fold and wrap lines, an editor first reads and remembers every single one: half a second for 350,000.
 * It leaves that for texts that it takes for too large; but those would get no colours, so this one is too large only
 * while the editor makes up its mind.
 */
export function showModel(
  instance: editor.IStandaloneCodeEditor,
  model: editor.ITextModel,
  isLarge: boolean,
) {
  const asked: WithSize = model
  if (isLarge) asked.isTooLargeForTokenization = () => true
  instance.setModel(model)
  delete asked.isTooLargeForTokenization
}

/** Lets an editor make up its mind once more, for a text of which little is left. */
export function showAnew(instance: editor.IStandaloneCodeEditor) {
  const model = instance.getModel()
  if (!model) return
  const view = instance.saveViewState()
  const hasFocus = instance.hasTextFocus()
  instance.setModel(null)
  instance.setModel(model)
  instance.restoreViewState(view)
  if (hasFocus) instance.focus()
}
