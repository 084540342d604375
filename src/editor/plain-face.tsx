/*
 * Shows a text in the editor component, with a bar for label and formatting above it when the text
 * can be edited. The mode picks the colouring, and JSON and YAML also get schema marks, hovers and
 * formatting. TextEditor calls mount, which fills the session; the hooks and effects here take
 * that session and do their work once it exists.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui-kit/button'
import { useKeepAliveVisible } from '../ui-kit/keep-alive'
import type { CodeEditorProps } from './code-editor-props'
import { TextEditor } from './monaco/text-editor'
import { addFormatAction, formatAction } from './schema-editor/format-action'
import { useDiagnostics } from './schema-editor/use-diagnostics'
import { useEditorSession } from './schema-editor/use-editor-session'
import { useHovers } from './schema-editor/use-hovers'
import { useCodeEditorOptions } from './use-code-editor-options'
import { useVariableCompletions } from './use-variable-completions'

/**
 * NDJSON borrows the colours of JSON but none of its help: a file of many values is not one JSON
 * document, and the notation below stays undefined for it.
 */
const languages: Record<NonNullable<CodeEditorProps['mode']>, string> = {
  json: 'json',
  yaml: 'yaml',
  javascript: 'javascript',
  text: 'plaintext',
  xml: 'xml',
  ndjson: 'json',
}

/** What can only be read, and texts without schema help. A given schema still marks and explains JSON and YAML. */
export function PlainFace(props: CodeEditorProps) {
  const { mode, language = mode ? languages[mode] : 'plaintext', value, onChange, readOnly = false } = props
  const { schema, label, onMount } = props
  const { t } = useTranslation()
  const options = useCodeEditorOptions(props)
  const { session, mount } = useEditorSession()
  useVariableCompletions(session, readOnly ? undefined : props.variables)
  const isVisible = useKeepAliveVisible()
  // What can only be read, and isn't seen yet, can wait.
  const [isNeeded, setIsNeeded] = useState(false)
  // Setting state while rendering makes React start this render over, and the condition is false
  // from then on. Nothing sets it back, so an editor that was shown once stays mounted when it is
  // hidden again.
  if (!isNeeded && (isVisible || !readOnly)) setIsNeeded(true)

  const notation = mode === 'json' || mode === 'yaml' ? mode : undefined
  // Hooks can't be skipped, so other modes switch this one off by its arguments; the 'json' is
  // then only a filler.
  useDiagnostics(session, {
    enabled: notation !== undefined && schema !== undefined,
    delay: 300,
    mode: notation ?? 'json',
    schema,
    check: 'schema',
  })
  useHovers(session, notation ?? 'json', notation && schema)
  useEffect(() => {
    if (!session || !notation || readOnly) return
    const action = addFormatAction(session, notation)
    return () => action.dispose()
  }, [session, notation, readOnly])
  // Runs again for each new onMount function, so pass a stable one.
  useEffect(() => {
    if (session) onMount?.(session.instance)
  }, [session, onMount])

  return (
    <>
      {!readOnly && (notation || label) && (
        <div className="kr-code-editor-bar">
          <span>{label}</span>
          {notation && (
            <Button
              variant="ghost"
              size="xs"
              onClick={() => session?.instance.getAction(formatAction)?.run()}
            >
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
            documentId={props.historyId}
            language={language}
            options={options}
            onMount={mount}
          />
        )}
      </div>
    </>
  )
}
