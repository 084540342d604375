import { useEffect } from 'react'
import type { EditorVariable } from '../request/model/editor-variables'
import { completeReference } from '../request/model/variable-references'
import { languages } from './monaco/monaco'
import type { EditorSession } from './schema-editor/use-editor-session'

/** No name is longer, but the line may be a whole document. */
const longestName = 200

/** Offers the names of variables where braces open, as all fields do that know them. */
export function useVariableCompletions(
  session: EditorSession | null,
  variables: readonly EditorVariable[] | undefined,
): void {
  useEffect(() => {
    if (!session || !variables) return
    const own = session.instance.getModel()
    const provider = languages.registerCompletionItemProvider('*', {
      triggerCharacters: ['{'],
      provideCompletionItems(model, { lineNumber, column }) {
        // Providers serve every editor of their language.
        if (model !== own) return
        const start = Math.max(1, column - longestName)
        const text = model.getLineContent(lineNumber).slice(start - 1, column + 1)
        const found = completeReference(text, column - start, variables)
        if (!found) return
        const range = {
          startLineNumber: lineNumber,
          startColumn: start + found.from,
          endLineNumber: lineNumber,
          endColumn: start + found.to,
        }
        return {
          suggestions: found.options.map(({ variable, insert }, place) => ({
            label: { label: variable.name, description: variable.type },
            kind: languages.CompletionItemKind.Variable,
            insertText: insert,
            sortText: String(place).padStart(4, '0'),
            range,
          })),
        }
      },
    })
    return () => provider.dispose()
  }, [session, variables])
}
