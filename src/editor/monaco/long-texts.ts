import type { editor } from './monaco'

/** Not in the component's published types, but how all of its own parts ask. */
interface WithSize extends editor.ITextModel {
  isTooLargeForTokenization?(): boolean
}

const pieceLength = 65_536

/** For a new model: the component reads a text faster that comes in pieces, as files do, than one of 13 MB. */
export function inPieces(text: string): string {
  let at = 0
  const read = () => {
    const piece = text.slice(at, at + pieceLength)
    at += pieceLength
    return piece || null
  }
  // The published types know whole texts only.
  return { read } as unknown as string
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
