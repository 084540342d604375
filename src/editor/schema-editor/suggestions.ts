import type { CompletionProposal } from '../engine/completions/proposal'
import type { SuggestRequest } from '../engine/completions/suggest'
import { maxAnalysedLength } from '../engine/editor-mode'
import type { Position as EnginePosition } from '../engine/text-range'
import { type IDisposable, languages, type Position } from '../monaco/monaco'
import { editorRange } from './editor-range'
import type { EditorSession } from './use-editor-session'

export type SuggestionSettings = Omit<SuggestRequest, 'text' | 'cursor'> & {
  /** Open suggestions without being asked. */
  automatic: boolean
}

const restBeforeOpening = 60

const itemKinds: Record<CompletionProposal['kind'], languages.CompletionItemKind> = {
  property: languages.CompletionItemKind.Property,
  value: languages.CompletionItemKind.Value,
  snippet: languages.CompletionItemKind.Snippet,
}

const report = (error: unknown) => console.error('[schema-editor] Suggestions failed', error)

const commaEdit = (at: EnginePosition | undefined) =>
  at && [{ range: editorRange({ ...at, endLine: at.line, endColumn: at.column }), text: ',' }]

/** Offers the engine's suggestions in one editor; the answer takes them away again. */
export function addSuggestions(
  { instance, engine }: EditorSession,
  { automatic, ...settings }: SuggestionSettings,
): () => void {
  const own = instance.getModel()!
  const isOpen = () => !instance.getRawOptions().readOnly && own.getValueLength() <= maxAnalysedLength
  const request = ({ lineNumber, column }: Position): SuggestRequest => ({
    ...settings,
    text: own.getValue(),
    cursor: { line: lineNumber, column },
  })
  const parts: IDisposable[] = []

  if (settings.enableCompletion)
    parts.push(
      languages.registerCompletionItemProvider(settings.mode, {
        triggerCharacters: ['.', ':', '"', "'", ' ', '/'],
        async provideCompletionItems(model, position) {
          // Providers serve every editor of their language.
          if (model !== own || !isOpen()) return
          const list = await engine.ask('suggest', request(position))
          if (!list) return
          const range = editorRange(list.range)
          return {
            suggestions: list.suggestions.map(
              ({ kind, label, documentation, deprecated, ...suggestion }) => ({
                ...suggestion,
                // As a part of the label it shows for every suggestion, not just the chosen one.
                label: { label, description: suggestion.detail },
                range,
                kind: itemKinds[kind],
                documentation: documentation ? { value: documentation } : undefined,
                tags: deprecated ? [languages.CompletionItemTag.Deprecated] : undefined,
                additionalTextEdits: commaEdit(list.missingComma),
                insertTextRules: list.keepWhitespace
                  ? languages.CompletionItemInsertTextRule.KeepWhitespace
                  : undefined,
              }),
            ),
          }
        },
      }),
    )

  if (settings.enableInlineSuggestions)
    parts.push(
      languages.registerInlineCompletionsProvider(settings.mode, {
        async provideInlineCompletions(model, position) {
          if (model !== own || !isOpen()) return
          const suggestion = await engine.ask('suggestInline', request(position))
          if (!suggestion) return
          const { insertText, range, missingComma } = suggestion
          return {
            items: [{ insertText, range: editorRange(range), additionalTextEdits: commaEdit(missingComma) }],
          }
        },
        disposeInlineCompletions() {},
      }),
    )

  const open = (command: string) => instance.trigger('schema-editor', command, {})
  let ended = false
  let timer: ReturnType<typeof setTimeout> | undefined
  async function openByItself() {
    const cursor = instance.getPosition()
    if (!cursor || !instance.hasTextFocus() || !isOpen()) return
    const version = own.getVersionId()
    const what = await engine.ask('suggestAutomatically', request(cursor)).catch(report)
    if (!what || ended || !instance.hasTextFocus()) return
    if (own.getVersionId() !== version || !instance.getPosition()?.equals(cursor)) return
    switch (what) {
      case 'list':
        return open('editor.action.triggerSuggest')
      case 'inline':
        open('hideSuggestWidget')
        // The request fails when the editor goes before it ends.
        return instance
          .getAction('editor.action.inlineSuggest.trigger')
          ?.run()
          .catch((error) => ended || report(error))
      case 'nothing':
        return open('hideSuggestWidget')
      case 'leave':
    }
  }
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(openByItself, restBeforeOpening)
  }
  if (automatic) {
    parts.push(
      instance.onDidChangeCursorPosition(wait),
      instance.onDidFocusEditorText(wait),
      instance.onDidChangeModelContent(wait),
    )
    wait()
  } else {
    open('hideSuggestWidget')
    open('editor.action.inlineSuggest.hide')
  }

  return () => {
    ended = true
    clearTimeout(timer)
    for (const part of parts) part.dispose()
  }
}
