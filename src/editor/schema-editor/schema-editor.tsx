/*
 * Puts a text editor, its language features and a diagnostics panel together in one React
 * component. `TextEditor` hands its instance to `mount`, which yields the session; until then the
 * session is null and the effects here do nothing. With a session, the hooks and effects attach
 * diagnostics, hovers, suggestions and key handling, and take them away again when their
 * dependencies change. Findings flow from `useDiagnostics` both to the quick fixes and to the
 * panel, and `isCurrent` tells both whether they still fit the text.
 */
import { type CSSProperties, type Ref, useEffect, useImperativeHandle, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { EditorVariable } from '../../request/model/editor-variables'
import { classNames } from '../../ui-kit/class-names'
import type { AnalyseRequest } from '../engine/diagnostics/analyse'
import type { EditorDiagnostic } from '../engine/diagnostics/diagnostic'
import type { EditorMode } from '../engine/editor-mode'
import type { JsonSchema } from '../engine/schema/json-schema'
import type { editor } from '../monaco/monaco'
import { commonOptions, type TextEditorOptions } from '../monaco/options'
import { TextEditor } from '../monaco/text-editor'
import { useVariableCompletions } from '../use-variable-completions'
import { DiagnosticsPanel } from './diagnostics-panel'
import { addQuickFixes } from './quick-fixes'
import './schema-editor.css'
import { addClosingBrackets } from './closing-brackets'
import { addFormatAction } from './format-action'
import { addWayBack } from './go-back'
import { addInlineBrackets } from './inline-brackets'
import { addPastedLines } from './paste-lines'
import { addSmartEnter } from './smart-enter-key'
import { addSuggestions } from './suggestions'
import { addTypedDash } from './typed-dash'
import { useDiagnostics } from './use-diagnostics'
import { useEditorSession } from './use-editor-session'
import { useHovers } from './use-hovers'
import { type TextPlace, usePlace } from './use-place'
import { type TextProblem, useProblems } from './use-problems'
import { useReferences } from './use-references'

/**
 * Null stands for the time before the editor is mounted and after it is gone.
 */
type Instance = editor.IStandaloneCodeEditor | null

export interface SchemaEditorProps {
  value: string
  onChange?: (text: string) => void
  /** Names the document that `value` is: its undo history and scroll position then outlive the editor. */
  documentId?: string
  language?: EditorMode
  /** Drives diagnostics, completions and fixes. Keep the object while it means the same schema. */
  schema?: JsonSchema
  /** Offered in script mode. */
  snippets?: string[]
  /** Offered where braces open. Keep the object while nothing in it changes. */
  variables?: readonly EditorVariable[]
  /**
   * Also turns off diagnostics, quick fixes, suggestions and the placeholder.
   */
  readOnly?: boolean
  placeholder?: string
  showDiagnostics?: boolean
  enableInlineSuggestions?: boolean
  enableCompletion?: boolean
  /** Opens suggestions without being asked. */
  automaticSuggestions?: boolean
  /**
   * Milliseconds without a change before the text is checked; very large texts wait a fixed time
   * instead.
   */
  diagnosticsDebounceMs?: number
  diagnosticsMode?: AnalyseRequest['check']
  onDiagnostics?: (diagnostics: EditorDiagnostic[]) => void
  /** Marked besides what the editor finds itself. */
  problems?: readonly TextProblem[]
  /**
   * Receives the code editor itself, not this component's element.
   */
  editorRef?: Ref<Instance>
  /** What the editor has to show; a new place asks anew. */
  place?: TextPlace
  /** Shows what a reference to another file leads to. */
  onOpenFile?: (reference: string) => void
  /**
   * Wins over the defaults and the suggestion options, but not over `readOnly`.
   */
  options?: TextEditorOptions
  style?: CSSProperties
  className?: string
}

/**
 * One array for all renders. A literal as the default value would be a new object each time, and
 * the effect that depends on `snippets` would register the suggestions anew on every render.
 */
const noSnippets: string[] = []

function suggestionOptions(
  language: EditorMode,
  enabled: { completion: boolean; inline: boolean; automatic: boolean },
): TextEditorOptions {
  // The list opens by itself only if completion is on and automatic opening is allowed. With
  // `automatic` off, completion can still be asked for by key, while inline suggestions are off
  // altogether.
  const list = enabled.completion && enabled.automatic
  const inline = enabled.inline && enabled.automatic
  return {
    // Enter after a value that is written in full starts a new line.
    acceptSuggestionOnEnter: enabled.completion ? 'smart' : 'off',
    inlineSuggest: { enabled: inline, mode: 'subwordSmart' },
    quickSuggestions: { other: list, strings: list, comments: false },
    suggest: {
      // Until a word of a document is begun nothing is chosen, and Enter stays Enter.
      selectionMode: language === 'javascript' ? 'always' : 'whenQuickSuggestion',
      filterGraceful: false,
      showWords: false,
    },
    suggestOnTriggerCharacters: list,
    tabCompletion: 'off',
  }
}

export function SchemaEditor({
  value,
  onChange,
  documentId,
  language = 'json',
  schema,
  snippets = noSnippets,
  variables,
  readOnly = false,
  placeholder,
  showDiagnostics = true,
  enableInlineSuggestions = true,
  enableCompletion = true,
  automaticSuggestions = true,
  diagnosticsDebounceMs = 300,
  diagnosticsMode = 'schema',
  onDiagnostics,
  problems,
  editorRef,
  place,
  onOpenFile,
  options,
  style,
  className,
}: SchemaEditorProps) {
  const { t } = useTranslation()
  const { session, mount } = useEditorSession()
  // A text that can't be edited is not checked, and its panel is not rendered. `useDiagnostics`
  // still runs and then reports an empty list of findings.
  const checks = showDiagnostics && !readOnly
  // The session is the dependency, so the ref is set anew when an editor mounts and goes back to
  // null when it leaves.
  useImperativeHandle<Instance, Instance>(editorRef, () => session?.instance ?? null, [session])

  const { status, findings, isCurrent } = useDiagnostics(session, {
    enabled: checks,
    delay: diagnosticsDebounceMs,
    mode: language,
    schema,
    check: diagnosticsMode,
    onDiagnostics,
  })

  useHovers(session, language, schema)
  useReferences(session, language, onOpenFile)
  useVariableCompletions(session, variables)
  usePlace(session, language, value, place)
  useProblems(session, problems)

  // Fixes are offered while the findings are about exactly the present text. The first change sets
  // `isCurrent` to false, which removes the provider until a new check has finished.
  useEffect(() => {
    if (!session || !isCurrent || readOnly) return
    const fixes = addQuickFixes(session, findings)
    return () => fixes.dispose()
  }, [session, findings, isCurrent, readOnly])

  // `addSuggestions` returns its own cleanup function, so it is handed straight to React.
  // `readOnly` is no dependency here because the providers read that option from the editor at
  // each request.
  useEffect(() => {
    if (!session) return
    return addSuggestions(session, {
      mode: language,
      schema,
      snippets,
      enableCompletion,
      enableInlineSuggestions,
    })
  }, [session, language, schema, snippets, enableCompletion, enableInlineSuggestions])

  // Script mode gets none of these helpers. JSON gets the first three, and YAML four more that
  // deal with its indentation and line starts.
  useEffect(() => {
    if (!session || language === 'javascript') return
    const { instance } = session
    const parts = [addFormatAction(session, language), addClosingBrackets(instance), addWayBack(instance)]
    if (language === 'yaml')
      parts.push(
        addSmartEnter(instance),
        addTypedDash(instance),
        addPastedLines(instance),
        addInlineBrackets(instance),
      )
    // Runs before the effect sets up again, so a change of language never leaves two sets of
    // handlers on the same editor.
    return () => {
      for (const part of parts) part.dispose()
    }
  }, [session, language])

  // Later spreads win, so `options` can replace any default above it, while `readOnly` comes last
  // and holds whatever `options` says. The object stays the same until one of the dependencies
  // changes.
  const allOptions = useMemo(
    () => ({
      ...commonOptions,
      ariaLabel: t('codeEditor.codeEditor'),
      ...suggestionOptions(language, {
        completion: enableCompletion,
        inline: enableInlineSuggestions,
        automatic: automaticSuggestions,
      }),
      ...options,
      readOnly,
    }),
    [language, enableCompletion, enableInlineSuggestions, automaticSuggestions, options, readOnly, t],
  )

  // A new `documentId` is a new key, so React replaces the `TextEditor` rather than updating it,
  // and the features attach to the new session. The placeholder needs an entirely empty value: a
  // single blank hides it. The panel waits for the session because it works on the instance.
  return (
    <div className={classNames('kre-container', className)} style={style}>
      <div className="kre-editor-wrapper">
        <TextEditor
          key={documentId}
          documentId={documentId}
          value={value}
          onChange={onChange}
          language={language}
          options={allOptions}
          onMount={mount}
        />
        {placeholder && value === '' && !readOnly && (
          <div className="kre-placeholder" aria-hidden>
            {placeholder}
          </div>
        )}
      </div>
      {checks && session && (
        <DiagnosticsPanel
          instance={session.instance}
          mode={language}
          status={status}
          findings={findings}
          canFix={isCurrent}
        />
      )}
    </div>
  )
}
