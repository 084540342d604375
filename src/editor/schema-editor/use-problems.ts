import { useEffect, useEffectEvent } from 'react'
import { i18n } from '../../locales/i18n'
import { editor, MarkerSeverity } from '../monaco/monaco'
import { editorRange } from './editor-range'
import { saidMarker } from './said-marker'
import type { EditorSession } from './use-editor-session'

/** What somebody else knows to be wrong with the text. */
export interface TextProblem {
  message: string
  /** The keys that lead there, positions in lists included. */
  keys: readonly string[]
}

const markerOwner = 'document-problems'

/** Marks problems at their places. */
export function useProblems(
  session: EditorSession | null,
  value: string,
  problems: readonly TextProblem[] | undefined,
) {
  const text = useEffectEvent(() => value)
  useEffect(() => {
    const model = session?.instance.getModel()
    if (!session || !model || !problems) return
    let isOver = false
    let found: editor.IMarkerData[] = []
    const mark = () => editor.setModelMarkers(model, markerOwner, found.map(saidMarker))
    i18n.on('languageChanged', mark)
    const find = async () => {
      const version = model.getVersionId()
      const paths = problems.map(({ keys }) => keys)
      const ranges = await session.engine.ask('locate', { text: text(), paths })
      if (!ranges || isOver) return
      // Typed in meanwhile: the places may be others by now.
      if (model.getVersionId() !== version) return void setTimeout(find, 500)
      found = problems.flatMap(({ message }, index) => {
        const range = ranges[index]
        return range ? [{ message, severity: MarkerSeverity.Error, ...editorRange(range) }] : []
      })
      mark()
    }
    if (problems.length === 0) mark()
    else find().catch((error) => console.error('[schema-editor] Problems could not be marked', error))
    return () => {
      isOver = true
      i18n.off('languageChanged', mark)
    }
  }, [session, problems])
}
