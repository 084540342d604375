/*
 * Connects the engine's completions and inline suggestions to the code editor. Providers are
 * registered per language, so each request first checks that it concerns this editor's model; the
 * engine's answer is then translated into the editor's own item types. Accepting an item may run a
 * shared command that types what follows. Several small listeners open or close the list where the
 * editor would not do so itself, and the function returned by `addSuggestions` removes everything
 * but that command.
 */
import type { CompletionProposal } from '../engine/completions/proposal'
import type { SuggestionList, SuggestRequest } from '../engine/completions/suggest'
import { textOf } from '../monaco/model-text'
import { editor, type IDisposable, type IEvent, languages, type Position } from '../monaco/monaco'
import { editorRange } from './editor-range'
import { focusedEditor } from './focused-editor'
import { noteNewBlock } from './inline-brackets'
import { watchIdeas } from './smart-enter-key'
import type { EditorSession } from './use-editor-session'

/**
 * The omitted fields depend on the moment of asking and are filled in for each request.
 */
export type SuggestionSettings = Omit<SuggestRequest, 'text' | 'cursor' | 'indentSize' | 'onlyChoices'> & {
  enableCompletion: boolean
}

const { CompletionItemInsertTextRule, CompletionItemKind, CompletionItemTag, CompletionTriggerKind } =
  languages

const itemKinds: Record<CompletionProposal['kind'], languages.CompletionItemKind> = {
  property: CompletionItemKind.Property,
  value: CompletionItemKind.Value,
  snippet: CompletionItemKind.Snippet,
}

/** Types what follows a suggestion. */
const typeNext = 'schema-editor-type-next'
// Registered once when the module loads and shared by all editors, which is why it has to look up
// the focused one.
editor.addCommand({
  id: typeNext,
  run(_, text: string) {
    const instance = focusedEditor()
    // Goes in as typed text, so the editor reacts to it as to a key press. For a suggestion that
    // merely contains a line break the text is empty, and just the note below is made.
    if (text) instance?.trigger('keyboard', 'type', { text })
    if (instance) noteNewBlock(instance)
  },
})

/** Offers the engine's suggestions in one editor; the answer takes them away again. */
export function addSuggestions(
  { instance, engine }: EditorSession,
  { enableCompletion, ...settings }: SuggestionSettings,
): () => void {
  const own = instance.getModel()!
  // Providers serve every editor of their language.
  const serves = (model: editor.ITextModel) => model === own && !instance.getRawOptions().readOnly
  // Built at the time of each request, so text, indentation and cursor belong together.
  const request = ({ lineNumber, column }: Position): SuggestRequest => ({
    ...settings,
    text: textOf(own),
    indentSize: own.getOptions().indentSize,
    cursor: { line: lineNumber, column },
  })
  const ideas = watchIdeas(instance)
  const parts: IDisposable[] = [ideas]

  if (enableCompletion)
    parts.push(
      languages.registerCompletionItemProvider(settings.mode, {
        triggerCharacters: settings.mode === 'javascript' ? ['.'] : [' ', '"', "'", '['],
        async provideCompletionItems(model, position, { triggerKind }) {
          if (!serves(model)) return
          // A character such as a space or a quote opened the list, not a word or the writer's own
          // request.
          const onlyChoices = triggerKind === CompletionTriggerKind.TriggerCharacter
          const list = await engine.ask('suggest', { ...request(position), onlyChoices })
          // A word begun meanwhile deserves a list in which something is chosen.
          if (onlyChoices && !instance.getPosition()?.equals(position)) {
            // Waits until this request has returned without a list, then asks again for the word
            // that has been begun.
            setTimeout(openForWord, 0, instance)
            return
          }
          // Without a list this passes undefined, which `note` takes as false, so no earlier
          // answer lingers.
          ideas.note(list?.mayBeNew)
          return (
            list && { suggestions: list.suggestions.map((suggestion) => completionItem(suggestion, list)) }
          )
        },
      }),
      closeWithoutMatch(instance),
    )

  if (settings.enableInlineSuggestions)
    parts.push(
      languages.registerInlineCompletionsProvider(settings.mode, {
        async provideInlineCompletions(model, position) {
          const suggestion = serves(model) && (await engine.ask('suggestInline', request(position)))
          if (!suggestion) return
          return { items: [{ insertText: suggestion.insertText, range: editorRange(suggestion.range) }] }
        },
        // The provider interface asks for this method; there is nothing to release.
        disposeInlineCompletions() {},
      }),
      // Else it would wait for the first letter, and then be too late.
      instance.onDidFocusEditorText(() => {
        if (own.getValueLength() === 0)
          instance.trigger('schema-editor', 'editor.action.inlineSuggest.trigger', {})
      }),
    )

  if (enableCompletion && settings.mode === 'yaml')
    parts.push(
      own.onDidChangeContent(({ changes, isUndoing, isRedoing }) => {
        const [change] = changes
        // Looks at a single typed digit. Undo and redo bring back earlier text and should open no
        // list.
        if (!change || !/^\d$/.test(change.text) || isUndoing || isRedoing) return
        // To the code editor a number is no word that anybody could complete.
        const { startLineNumber, startColumn } = change.range
        // A digit counts where it begins the line: with `2` typed behind two blanks this is just
        // those blanks, while behind `port: ` it is not blank and nothing opens.
        const before = own.getLineContent(startLineNumber).slice(0, startColumn - 1)
        if (before.trim() === '') setTimeout(openForWord, 0, instance)
      }),
    )

  return () => {
    for (const part of parts) part.dispose()
  }
}

/** The code editor's list, for which it publishes no types. */
interface SuggestController extends editor.IEditorContribution {
  model: { onDidSuggest: IEvent<{ isFrozen: boolean }> }
  cancelSuggestWidget(): void
}

/**
 * A list that somebody asked for would stay as it was when a word is typed that it does not know, and Enter would
 * write something else over that word.
 */
function closeWithoutMatch(instance: editor.IStandaloneCodeEditor): IDisposable {
  const controller = instance.getContribution<SuggestController>('editor.contrib.suggestController')!
  // A frozen list is one that was kept although the typed word no longer matches anything in it.
  return controller.model.onDidSuggest(({ isFrozen }) => isFrozen && controller.cancelSuggestWidget())
}

/**
 * Called from timers, so focus and cursor are read afresh: the writer may have left the editor or
 * deleted the word by then.
 */
function openForWord(instance: editor.IStandaloneCodeEditor) {
  const cursor = instance.hasTextFocus() && instance.getPosition()
  if (cursor && instance.getModel()?.getWordUntilPosition(cursor).word)
    instance.trigger('schema-editor', 'editor.action.triggerSuggest', { auto: true })
}

function completionItem(
  { label, detail, documentation, insertText, behindCursor, thenTypes, ...suggestion }: CompletionProposal,
  { range, keepWhitespace, missingComma }: SuggestionList,
): languages.CompletionItem {
  // Start and end are the same place, so the edit inserts a comma and replaces nothing. It is
  // applied together with the suggestion.
  const comma = missingComma && {
    ...missingComma,
    endLine: missingComma.line,
    endColumn: missingComma.column,
  }
  // With `behindCursor` the item becomes a snippet whose `$0` marks where the cursor ends up: `"`
  // and `"` give `"$0"`. Both texts are escaped for that; without it the text goes in literally.
  // The insert rules are bit flags, so they can be combined.
  return {
    // As a part of the label it shows for every suggestion, not just the chosen one.
    label: { label, description: detail },
    detail,
    documentation: documentation ? { value: documentation } : undefined,
    filterText: suggestion.filterText,
    sortText: suggestion.sortText,
    range: editorRange(range),
    kind: itemKinds[suggestion.kind],
    tags: suggestion.deprecated ? [CompletionItemTag.Deprecated] : undefined,
    additionalTextEdits: comma && [{ range: editorRange(comma), text: ',' }],
    insertText: behindCursor ? `${asSnippet(insertText)}$0${asSnippet(behindCursor)}` : insertText,
    insertTextRules:
      (keepWhitespace ? CompletionItemInsertTextRule.KeepWhitespace : 0) |
      (behindCursor ? CompletionItemInsertTextRule.InsertAsSnippet : 0),
    command:
      thenTypes || insertText.includes('\n')
        ? { id: typeNext, title: '', arguments: [thenTypes ?? ''] }
        : undefined,
  }
}

/**
 * These characters have a meaning in snippets: `$ref` would be read as a variable and has to
 * become `\$ref`.
 */
const asSnippet = (text: string) => text.replaceAll(/[$}\\]/g, '\\$&')
