import { useCallback, useState } from 'react'
import { type EditorEngine, openEditorEngine } from '../editor-engine'
import type { editor } from '../monaco/monaco'

/** An editor on the page and the engine that thinks for it; both live equally long. */
export interface EditorSession {
  instance: editor.IStandaloneCodeEditor
  engine: EditorEngine
}

/** The session of a `TextEditor`, once that has called `mount`. */
export function useEditorSession() {
  const [session, setSession] = useState<EditorSession | null>(null)
  const mount = useCallback((instance: editor.IStandaloneCodeEditor) => {
    const engine = openEditorEngine()
    setSession({ instance, engine })
    return () => {
      setSession(null)
      engine.close()
    }
  }, [])
  return { session, mount }
}
