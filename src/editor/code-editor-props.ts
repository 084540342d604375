import type { EditorVariable } from '../request/model/editor-variables'
import type { EditorMode } from './engine/editor-mode'
import type { JsonSchema } from './engine/schema/json-schema'
import type { editor } from './monaco/monaco'

export interface CodeEditorProps {
  /** "javascript" stands for request scripts. */
  mode?: EditorMode | 'text' | 'xml' | 'ndjson'
  /** A language of the code editor component; wins over `mode` and does without schema help. */
  language?: string
  value: string
  /** Called for the user's edits only; a long text comes once the typing pauses (see `flushEdits`). */
  onChange?: (text: string) => void
  /** Names what the text belongs to: its undo history and the place where the user was then outlive the editor. */
  historyId?: string
  readOnly?: boolean
  /** Keep the object while it means the same schema. */
  schema?: JsonSchema
  snippets?: string[]
  /** Offered where braces open. Keep the object while nothing in it changes. */
  variables?: readonly EditorVariable[]
  /** Offers the request-script API. */
  scriptApi?: boolean
  /** Caption in the bar above the text. */
  label?: string
  className?: string
  ariaLabel?: string
  height?: number | string
  framed?: boolean
  invalid?: boolean
  contextMenu?: boolean
  fontSize?: number
  lineNumbers?: boolean
  onMount?: (instance: editor.IStandaloneCodeEditor) => void
}
