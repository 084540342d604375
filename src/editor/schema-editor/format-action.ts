/*
 * Lets the engine format the whole text and puts the answer in as one undoable edit. Since the
 * engine answers later, the result is dropped if the text has changed meanwhile. Cursor and scroll
 * position are then restored, so the line one was on stays where it was on the screen.
 */
import { maxAnalysedLength } from '../engine/editor-mode'
import { followLine } from '../engine/follow-line'
import { type IDisposable, KeyCode, KeyMod } from '../monaco/monaco'
import type { EditorSession } from './use-editor-session'

/**
 * Serves JSON too, despite its name; PlainFace finds the action by it.
 */
export const formatAction = 'schema-editor-format-yaml'

/** "Format YAML" or "Format JSON" in an editor's context menu and on the usual key. */
export const addFormatAction = ({ instance, engine }: EditorSession, mode: 'json' | 'yaml'): IDisposable =>
  instance.addAction({
    id: formatAction,
    label: `Format ${mode.toUpperCase()}`,
    precondition: '!editorReadonly',
    keybindings: [KeyMod.Shift | KeyMod.Alt | KeyCode.KeyF],
    contextMenuGroupId: '1_modification',
    contextMenuOrder: 1,
    async run() {
      const model = instance.getModel()!
      const version = model.getVersionId()
      const text = model.getValue()
      const formatted = await engine.ask('formatYaml', text)
      if (formatted === undefined || formatted === text || model.getVersionId() !== version) return
      const { lineNumber, column } = instance.getPosition()!
      // The cursor line's distance from the upper edge: at 1900 with a scroll of 1800 it is 100.
      // If the line moves to 2000, the scroll becomes 1900.
      const height = instance.getTopForLineNumber(lineNumber) - instance.getScrollTop()
      instance.pushUndoStop()
      instance.executeEdits('schema-editor-format', [{ range: model.getFullModelRange(), text: formatted }])
      instance.pushUndoStop()
      const cursor = { line: lineNumber, column }
      // For a text over the limit the cursor isn't followed; it keeps its line number and goes to
      // column 1.
      const place = text.length > maxAnalysedLength ? undefined : followLine(text, formatted, cursor)
      const position = { lineNumber: place?.line ?? lineNumber, column: place?.column ?? 1 }
      instance.setPosition(position)
      instance.setScrollTop(instance.getTopForLineNumber(position.lineNumber) - height)
      instance.revealPosition(position)
    },
  })
