/*
 * Registers a hover provider that asks the session's engine to describe the place under the
 * pointer and shows the answer as Markdown. It is replaced when session, mode or schema changes.
 */
import { useEffect } from 'react'
import type { EditorMode } from '../engine/editor-mode'
import type { JsonSchema } from '../engine/schema/json-schema'
import { textOf } from '../monaco/model-text'
import { languages } from '../monaco/monaco'
import { editorRange } from './editor-range'
import type { EditorSession } from './use-editor-session'

/** Shows what the schema says about a key while the pointer rests on it. */
export function useHovers(session: EditorSession | null, mode: EditorMode, schema: JsonSchema | undefined) {
  useEffect(() => {
    const own = session?.instance.getModel()
    // Without a schema there is nothing to describe, so no provider is registered.
    if (!session || !own || !schema) return
    const provider = languages.registerHoverProvider(mode, {
      async provideHover(model, { lineNumber, column }) {
        // The provider is called for other editors of this language too.
        if (model !== own) return
        const cursor = { line: lineNumber, column }
        const found = await session.engine.ask('describe', { text: textOf(own), mode, cursor, schema })
        if (!found) return
        // Backticks show the detail as code; a missing part is dropped below.
        const contents = [found.detail && `\`${found.detail}\``, found.documentation]
        return {
          range: editorRange(found.range),
          contents: contents.flatMap((value) => (value ? { value } : [])),
        }
      },
    })
    return () => provider.dispose()
  }, [session, mode, schema])
}
