import { useEffect, useEffectEvent } from 'react'
import type { EditorMode } from '../engine/editor-mode'
import type { Position } from '../engine/text-range'
import type { EditorSession } from './use-editor-session'

/** The keys that lead to it, or where it stands. */
export type TextPlace = string[] | Position

/** Leads the editor to a place in its text. */
export function usePlace(session: EditorSession | null, mode: EditorMode, value: string, place?: TextPlace) {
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
      const found = Array.isArray(place)
        ? await engine.ask('findNearestKey', { text: text(), mode, path: place })
        : place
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
