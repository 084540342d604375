import { useEffect, useEffectEvent } from 'react'
import type { EditorMode } from '../engine/editor-mode'
import type { EditorSession } from './use-editor-session'

/** Leads the editor to a key of its text. */
export function usePlace(session: EditorSession | null, mode: EditorMode, value: string, place?: string[]) {
  const text = useEffectEvent(() => value)
  useEffect(() => {
    if (!session || !place || mode === 'javascript') return
    const { instance, engine } = session
    let isOver = false
    const show = async () => {
      const before = instance.getPosition()
      const found = await engine.ask('findNearestKey', { text: text(), mode, path: place })
      // Who has put the cursor somewhere meanwhile wants to stay there.
      if (!found || isOver || !before?.equals(instance.getPosition()!)) return
      instance.setPosition({ lineNumber: found.line, column: found.column })
      instance.revealLineNearTop(found.line)
    }
    show().catch((error) => console.error('[schema-editor] The place could not be found', error))
    return () => {
      isOver = true
    }
  }, [session, mode, place])
}
