import { smartEnterIndent } from '../engine/yaml/smart-enter'
import { editor, KeyCode, Range, Selection } from '../monaco/monaco'

const smartEnter = 'schema-editor-smart-enter'
const smartEnterContext = 'smartEnter'
let registered = false

/** Lets Enter at the end of a line start the next one where YAML expects it; the answer ends that. */
export function addSmartEnter(instance: editor.IStandaloneCodeEditor): () => void {
  registerSmartEnter()
  const active = instance.createContextKey<boolean>(smartEnterContext, false)
  active.set(true)
  return () => active.reset()
}

function registerSmartEnter() {
  if (registered) return
  registered = true
  editor.addCommand({
    id: smartEnter,
    run() {
      const instance = editor.getEditors().find((each) => each.hasTextFocus())
      if (instance && !startLine(instance)) instance.trigger('keyboard', 'type', { text: '\n' })
    },
  })
  editor.addKeybindingRule({
    keybinding: KeyCode.Enter,
    command: smartEnter,
    // An open list takes Enter for the chosen suggestion.
    when: `${smartEnterContext} && editorTextFocus && !editorReadonly && !suggestWidgetVisible`,
  })
}

function startLine(instance: editor.ICodeEditor): boolean {
  const model = instance.getModel()
  const selections = instance.getSelections()
  const selection = selections?.[0]
  if (!model || !selection?.isEmpty() || selections?.length !== 1) return false
  const { lineNumber, column } = selection.getPosition()
  const indent = smartEnterIndent(model, { line: lineNumber, column })
  if (indent === undefined) return false
  instance.pushUndoStop()
  instance.executeEdits(
    smartEnter,
    [
      {
        range: new Range(lineNumber, column, lineNumber, model.getLineMaxColumn(lineNumber)),
        text: `\n${' '.repeat(indent)}`,
      },
    ],
    [new Selection(lineNumber + 1, indent + 1, lineNumber + 1, indent + 1)],
  )
  instance.pushUndoStop()
  instance.revealPosition({ lineNumber: lineNumber + 1, column: indent + 1 })
  return true
}
