import { endForWriter, smartEnterIndent } from '../engine/yaml/smart-enter'
import { editor, type IDisposable, KeyCode, Range, Selection } from '../monaco/monaco'
import { focusedEditor } from './focused-editor'

const smartEnter = 'schema-editor-smart-enter'
const plainEnter = 'schema-editor-plain-enter'
const smartEnterContext = 'smartEnter'
/** The list offers words to which the writer may add a new one, and nobody has chosen in it. */
const onlyIdeas = 'suggestionsAreIdeas'
const suggestionIsChosen =
  'suggestWidgetVisible && suggestWidgetHasFocusedSuggestion && suggestionMakesTextEdit'
let registered = false

/** What the line said when the cursor came to it. */
const linesBefore = new WeakMap<editor.ICodeEditor, { line: number; content: string }>()

/** Lets Enter at the end of a line start the next one where YAML expects it. */
export function addSmartEnter(instance: editor.IStandaloneCodeEditor): IDisposable {
  registerSmartEnter()
  const active = instance.createContextKey<boolean>(smartEnterContext, false)
  active.set(true)
  const moves = instance.onDidChangeCursorPosition(({ position: { lineNumber } }) => {
    const model = instance.getModel()
    if (model && lineNumber !== linesBefore.get(instance)?.line)
      linesBefore.set(instance, { line: lineNumber, content: model.getLineContent(lineNumber) })
  })
  return {
    dispose() {
      moves.dispose()
      active.reset()
    },
  }
}

/** Tells of each list that opens whether Enter may leave the typed word as it is. */
export function watchIdeas(instance: editor.IStandaloneCodeEditor) {
  registerSmartEnter()
  const areIdeas = instance.createContextKey<boolean>(onlyIdeas, false)
  const keys = instance.onKeyDown(({ keyCode }) => {
    if (choosingKeys.includes(keyCode)) areIdeas.set(false)
  })
  return {
    note: (mayBeNew = false) => areIdeas.set(mayBeNew),
    dispose() {
      keys.dispose()
      areIdeas.reset()
    },
  }
}

const choosingKeys = [KeyCode.UpArrow, KeyCode.DownArrow, KeyCode.PageUp, KeyCode.PageDown]

function registerSmartEnter() {
  if (registered) return
  registered = true
  editor.addCommand({
    id: plainEnter,
    run: () => focusedEditor()?.trigger('keyboard', 'type', { text: '\n' }),
  })
  editor.addCommand({
    id: smartEnter,
    run() {
      const instance = focusedEditor()
      if (!instance || endComment(instance) || startLine(instance)) return
      instance.trigger('keyboard', 'type', { text: '\n' })
    },
  })
  // Elsewhere Enter does what it does without a list.
  editor.addKeybindingRule({
    keybinding: KeyCode.Enter,
    command: plainEnter,
    when: `!${smartEnterContext} && editorTextFocus && !editorReadonly && suggestWidgetVisible && ${onlyIdeas}`,
  })
  editor.addKeybindingRule({
    keybinding: KeyCode.Enter,
    command: smartEnter,
    // An open list takes Enter for the suggestion that is chosen in it.
    when: `${smartEnterContext} && editorTextFocus && !editorReadonly && (${onlyIdeas} || !(${suggestionIsChosen}))`,
  })
}

/** A comment typed in front of what a line says leaves that as it is, on a line of its own. */
function endComment(instance: editor.ICodeEditor): boolean {
  const { lineNumber, column } = instance.getPosition()!
  const content = instance.getModel()!.getLineContent(lineNumber)
  const [, indent = ''] = /^(\s*)#/.exec(content.slice(0, column - 1)) ?? []
  const before = linesBefore.get(instance)
  const wasComment = before?.line !== lineNumber || /^\s*#/.test(before.content)
  const rest = content.slice(column - 1)
  if (
    !content
      .slice(0, column - 1)
      .trimStart()
      .startsWith('#') ||
    !rest.trim() ||
    wasComment
  )
    return false
  instance.pushUndoStop()
  const blanks = column + rest.length - rest.trimStart().length
  const range = new Range(lineNumber, column, lineNumber, blanks)
  instance.executeEdits(smartEnter, [{ range, text: `\n${indent}` }])
  instance.setPosition({ lineNumber: lineNumber + 1, column: indent.length + 1 })
  return true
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
