import { memo, useCallback, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui-kit/button'
import { classNames } from '../ui-kit/class-names'
import { useKeepAliveVisible } from '../ui-kit/keep-alive'
import './code-editor.css'
import { openEditorEngine } from './editor-engine'
import type { EditorMode } from './engine/editor-mode'
import type { JsonSchema } from './engine/schema/json-schema'
import type { editor } from './monaco/monaco'
import { commonOptions, type TextEditorOptions } from './monaco/options'
import { addScriptApiTypings } from './monaco/script-api'
import { TextEditor } from './monaco/text-editor'
import { addFormatAction, formatAction } from './schema-editor/format-action'
import { SchemaEditor } from './schema-editor/schema-editor'

export interface CodeEditorProps {
  /** "javascript" stands for request scripts. */
  mode?: EditorMode | 'text' | 'xml' | 'ndjson'
  /** A language of the code editor component; wins over `mode` and does without schema help. */
  language?: string
  value: string
  /** Called for the user's edits only; a long text comes once the typing pauses (see `flushEdits`). */
  onChange?: (text: string) => void
  readOnly?: boolean
  /** Keep the object while it means the same schema. */
  schema?: JsonSchema
  snippets?: string[]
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
  fixedOverflowWidgets?: boolean
  onMount?: (instance: editor.IStandaloneCodeEditor) => void
}

const languages: Record<NonNullable<CodeEditorProps['mode']>, string> = {
  json: 'json',
  yaml: 'yaml',
  javascript: 'javascript',
  text: 'plaintext',
  xml: 'xml',
  ndjson: 'json',
}

const isSchemaMode = (mode: CodeEditorProps['mode']): mode is EditorMode =>
  mode === 'json' || mode === 'yaml' || mode === 'javascript'

/** The one code editor of all screens: with schema help for JSON, YAML and scripts that can be edited, plain otherwise. */
export const CodeEditor = memo(function CodeEditor(props: CodeEditorProps) {
  const { mode, language, readOnly = false, className, ariaLabel, height, framed, invalid } = props
  const { t } = useTranslation()
  // A text that turns read-only for a while keeps its face, and with it the undo history.
  const [wasEditable] = useState(!readOnly)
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

export default CodeEditor

function useOptions({
  ariaLabel,
  contextMenu = true,
  fontSize = 13,
  lineNumbers = true,
  readOnly = false,
}: CodeEditorProps): TextEditorOptions {
  const { t } = useTranslation()
  const name = ariaLabel ?? t('codeEditor.codeEditor')
  return useMemo(
    () => ({
      ...commonOptions,
      ariaLabel: name,
      contextmenu: contextMenu,
      fontSize,
      readOnly,
      domReadOnly: readOnly,
      folding: false,
      glyphMargin: false,
      renderLineHighlight: readOnly ? 'none' : 'line',
      lineNumbers: lineNumbers ? 'on' : 'off',
      lineDecorationsWidth: lineNumbers ? 10 : 8,
      lineNumbersMinChars: lineNumbers ? 4 : 0,
    }),
    [name, contextMenu, fontSize, lineNumbers, readOnly],
  )
}

function SchemaFace(props: CodeEditorProps & { mode: EditorMode }) {
  const { mode, value, onChange, schema, snippets, scriptApi, readOnly } = props
  const options = useOptions(props)
  if (scriptApi) addScriptApiTypings()
  return (
    <SchemaEditor
      className="kr-code-editor-text"
      value={value}
      onChange={onChange}
      language={mode}
      schema={schema}
      snippets={snippets}
      readOnly={readOnly}
      options={options}
    />
  )
}

function PlainFace(props: CodeEditorProps) {
  const {
    mode,
    language = mode ? languages[mode] : 'plaintext',
    value,
    onChange,
    readOnly,
    label,
    onMount,
  } = props
  const { t } = useTranslation()
  const options = useOptions(props)
  const [instance, setInstance] = useState<editor.IStandaloneCodeEditor | null>(null)
  const isVisible = useKeepAliveVisible()
  // What can only be read, and isn't seen yet, can wait.
  const [isNeeded, setIsNeeded] = useState(false)
  if (!isNeeded && (isVisible || !readOnly)) setIsNeeded(true)
  const formatted = !readOnly && (mode === 'json' || mode === 'yaml') ? mode : undefined
  const mount = useCallback(
    (created: editor.IStandaloneCodeEditor) => {
      setInstance(created)
      onMount?.(created)
      return () => setInstance(null)
    },
    [onMount],
  )
  useEffect(() => {
    if (!instance || !formatted) return
    const engine = openEditorEngine()
    const action = addFormatAction({ instance, engine }, formatted)
    return () => {
      action.dispose()
      engine.close()
    }
  }, [instance, formatted])

  return (
    <>
      {!readOnly && (formatted || label) && (
        <div className="kr-code-editor-bar">
          <span>{label}</span>
          {formatted && (
            <Button variant="ghost" size="xs" onClick={() => instance?.getAction(formatAction)?.run()}>
              {t('codeEditor.formatCode')}
            </Button>
          )}
        </div>
      )}
      <div className="kr-code-editor-text">
        {isNeeded && (
          <TextEditor
            value={value}
            onChange={onChange}
            language={language}
            options={options}
            onMount={mount}
          />
        )}
      </div>
    </>
  )
}
