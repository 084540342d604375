import type { TextRange } from '../engine/text-range'
import type { IRange } from '../monaco/monaco'

/** The engine's range in the words of the code editor component. */
export const editorRange = ({ line, column, endLine, endColumn }: TextRange): IRange => ({
  startLineNumber: line,
  startColumn: column,
  endLineNumber: endLine,
  endColumn,
})
