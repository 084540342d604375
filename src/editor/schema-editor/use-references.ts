import { useEffect } from 'react'
import type { EditorMode } from '../engine/editor-mode'
import { textOf } from '../monaco/model-text'
import { languages } from '../monaco/monaco'
import { editorRange } from './editor-range'
import type { EditorSession } from './use-editor-session'

/** Leads from a reference to its component: F12, or a click with Ctrl or Cmd. */
export function useReferences(session: EditorSession | null, mode: EditorMode) {
  useEffect(() => {
    const own = session?.instance.getModel()
    if (!session || !own || mode === 'javascript') return
    const provider = languages.registerDefinitionProvider(mode, {
      async provideDefinition(model, { lineNumber, column }) {
        if (model !== own) return
        const cursor = { line: lineNumber, column }
        const places = await session.engine.ask('followReference', { text: textOf(own), mode, cursor })
        if (!places) return
        const { reference, target } = places
        return [{ uri: own.uri, range: editorRange(target), originSelectionRange: editorRange(reference) }]
      },
    })
    return () => provider.dispose()
  }, [session, mode])
}
