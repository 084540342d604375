import type { EditorEngine } from '../editor-engine'
import type { editor } from '../monaco/monaco'

/** An editor on the page and the engine that thinks for it; both live equally long. */
export interface EditorSession {
  instance: editor.IStandaloneCodeEditor
  engine: EditorEngine
}
