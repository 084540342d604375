import { editor } from '../monaco/monaco'

/** Commands serve every editor of the page: they are for the one in which somebody writes. */
export const focusedEditor = (): editor.ICodeEditor | undefined =>
  editor.getEditors().find((each) => each.hasTextFocus())
