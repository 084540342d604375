/*
 * Draws the section around a code editor and decides which of two faces fills it. `SchemaFace`
 * hands the props on to `SchemaEditor`, while `PlainFace` takes whatever has no schema mode. The
 * choice rests on `language`, `mode` and whether the editor was editable when it mounted.
 */
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { classNames } from '../ui-kit/class-names'
import type { CodeEditorProps } from './code-editor-props'
import './code-editor.css'
import type { EditorMode } from './engine/editor-mode'
import { addScriptApiTypings } from './monaco/script-api'
import { PlainFace } from './plain-face'
import { SchemaEditor } from './schema-editor/schema-editor'
import { useCodeEditorOptions } from './use-code-editor-options'

/**
 * As a type guard it narrows `mode` for `SchemaFace`; `text`, `xml`, `ndjson` and undefined fail
 * it.
 */
const isSchemaMode = (mode: CodeEditorProps['mode']): mode is EditorMode =>
  mode === 'json' || mode === 'yaml' || mode === 'javascript'

/** The one code editor of all screens: with schema help for JSON, YAML and scripts that can be edited, plain otherwise. */
export const CodeEditor = memo(function CodeEditor(props: CodeEditorProps) {
  const { mode, language, readOnly = false, className, ariaLabel, height, framed, invalid } = props
  const { t } = useTranslation()
  // A text that turns read-only for a while keeps its face, and with it the undo history.
  const [wasEditable] = useState(!readOnly)
  // One mounted read-only with `yaml` starts plain, gets the schema face once it becomes editable,
  // and falls back to plain when read-only again, because `wasEditable` keeps its first value.
  // Each switch mounts another component.
  const schemaMode =
    language === undefined && (!readOnly || wasEditable) && isSchemaMode(mode) ? mode : undefined

  return (
    <section
      className={classNames(
        'kr-code-editor',
        framed ? 'framed' : undefined,
        invalid ? 'invalid' : undefined,
        className,
      )}
      style={{ height }}
      aria-label={ariaLabel ?? t('codeEditor.codeEditorPanel')}
    >
      {schemaMode ? <SchemaFace {...props} mode={schemaMode} /> : <PlainFace {...props} />}
    </section>
  )
})

/**
 * Expects the narrowed `mode`, which the caller sets after spreading its props so that it wins.
 */
function SchemaFace(props: CodeEditorProps & { mode: EditorMode }) {
  const { mode, value, onChange, historyId, schema, snippets, variables, scriptApi, readOnly } = props
  const options = useCodeEditorOptions(props)
  // Runs during each render while `scriptApi` is set, so it must bear being called repeatedly.
  if (scriptApi) addScriptApiTypings()
  return (
    <SchemaEditor
      className="kr-code-editor-text"
      value={value}
      onChange={onChange}
      documentId={historyId}
      language={mode}
      schema={schema}
      snippets={snippets}
      variables={variables}
      readOnly={readOnly}
      options={options}
    />
  )
}
