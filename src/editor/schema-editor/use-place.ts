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
    // Who has put the cursor somewhere meanwhile wants to stay there.
    const moves = instance.onDidChangeCursorPosition(() => {
      isOver = true
    })
    const show = async () => {
      const found = await engine.ask('findNearestKey', { text: text(), mode, path: place })
      if (!found || isOver) return
      instance.setPosition({ lineNumber: found.line, column: found.column })
      instance.revealPositionNearTop(instance.getPosition()!)
    }
    show().catch((error) => console.error('[schema-editor] The place could not be found', error))
    return () => {
      isOver = true
      moves.dispose()
    }
  }, [session, mode, place])
}
