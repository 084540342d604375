import { endForWriter, smartEnterIndent } from '../engine/yaml/smart-enter'
import { editor, type IDisposable, KeyCode, Range, Selection } from '../monaco/monaco'
import { focusedEditor } from './focused-editor'

const smartEnter = 'schema-editor-smart-enter'
const smartEnterContext = 'smartEnter'
const suggestionIsChosen =
  'suggestWidgetVisible && suggestWidgetHasFocusedSuggestion && suggestionMakesTextEdit'
let registered = false

/** Lets Enter at the end of a line start the next one where YAML expects it. */
export function addSmartEnter(instance: editor.IStandaloneCodeEditor): IDisposable {
  registerSmartEnter()
  const active = instance.createContextKey<boolean>(smartEnterContext, false)
  active.set(true)
  return { dispose: () => active.reset() }
}

function registerSmartEnter() {
  if (registered) return
  registered = true
  editor.addCommand({
    id: smartEnter,
    run() {
      const instance = focusedEditor()
      if (instance && !startLine(instance)) instance.trigger('keyboard', 'type', { text: '\n' })
    },
  })
  editor.addKeybindingRule({
    keybinding: KeyCode.Enter,
    command: smartEnter,
    // An open list takes Enter for the suggestion that is chosen in it.
    when: `${smartEnterContext} && editorTextFocus && !editorReadonly && !(${suggestionIsChosen})`,
  })
}

function startLine(instance: editor.ICodeEditor): boolean {
  const model = instance.getModel()
  const selections = instance.getSelections()
  const selection = selections?.[0]
  if (!model || !selection?.isEmpty() || selections?.length !== 1) return false
  const { lineNumber } = selection.getPosition()
  const content = model.getLineContent(lineNumber)
  const column = endForWriter(content, selection.positionColumn)
  const indent = smartEnterIndent(model, { line: lineNumber, column }, model.getOptions().indentSize)
  if (indent === undefined) return false
  const cursor = new Selection(lineNumber + 1, indent + 1, lineNumber + 1, indent + 1)
  instance.pushUndoStop()
  // Blanks at the line's end go: those behind the cursor, and the space for a value that came on its own line instead.
  const before = content.slice(0, column - 1)
  const start = before.replace(/(?<=[:-])\s+$/, '').length + 1
  const blanks = new Range(lineNumber, start, lineNumber, model.getLineMaxColumn(lineNumber))
  if (!blanks.isEmpty()) instance.executeEdits(smartEnter, [{ range: blanks, text: '' }])
  const command: editor.ICommand & { insertsAutoWhitespace: boolean } = {
    insertsAutoWhitespace: true,
    getEditOperations: (_, edits) =>
      edits.addEditOperation(new Range(lineNumber, start, lineNumber, start), `\n${' '.repeat(indent)}`),
    computeCursorState: () => cursor,
  }
  instance.executeCommand(smartEnter, command)
  instance.revealPosition(cursor.getPosition())
  return true
}
