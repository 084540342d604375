import { useEffect, useEffectEvent } from 'react'
import type { EditorMode } from '../engine/editor-mode'
import { textOf } from '../monaco/model-text'
import { editor, languages } from '../monaco/monaco'
import { editorRange } from './editor-range'
import type { EditorSession } from './use-editor-session'

/** Leads from a reference to its component: F12, or a click with Ctrl or Cmd. `openFile` shows one in another file. */
export function useReferences(
  session: EditorSession | null,
  mode: EditorMode,
  openFile?: (reference: string) => void,
) {
  const open = useEffectEvent((reference: string) => openFile?.(reference))
  useEffect(() => {
    const own = session?.instance.getModel()
    if (!session || !own || mode === 'javascript') return
    /** Stands for another file: the component looks for the text of each place before it goes there. */
    const outside = editor.createModel('', 'plaintext')
    const provider = languages.registerDefinitionProvider(mode, {
      async provideDefinition(model, { lineNumber, column }) {
        if (model !== own) return
        const cursor = { line: lineNumber, column }
        const places = await session.engine.ask('followReference', { text: textOf(own), mode, cursor })
        if (!places || outside.isDisposed()) return
        const originSelectionRange = editorRange(places.reference)
        if (places.target) return [{ uri: own.uri, range: editorRange(places.target), originSelectionRange }]
        outside.setValue(places.outer!)
        return [{ uri: outside.uri, range: outside.getFullModelRange(), originSelectionRange }]
      },
    })
    const opener = editor.registerEditorOpener({
      openCodeEditor(source, resource) {
        if (source !== session.instance || resource.toString() !== outside.uri.toString()) return false
        open(outside.getValue())
        return true
      },
    })
    return () => {
      for (const part of [provider, opener, outside]) part.dispose()
    }
  }, [session, mode])
}
