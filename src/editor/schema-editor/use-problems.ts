import { useEffect } from 'react'
import { i18n } from '../../locales/i18n'
import { movedRanges } from '../engine/moved-ranges'
import type { TextRange } from '../engine/text-range'
import { textOf } from '../monaco/model-text'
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

/** How long the text rests before places are looked for anew: somebody may have moved what they are about. */
const pause = 1000

/** Marks problems at their places, and keeps them there. */
export function useProblems(session: EditorSession | null, problems: readonly TextProblem[] | undefined) {
  useEffect(() => {
    const model = session?.instance.getModel()
    if (!session || !model || !problems) return
    let isOver = false
    let found: (TextRange & { message: string })[] = []
    const mark = () => {
      const markers = found.map(({ message, ...range }) => ({
        message,
        severity: MarkerSeverity.Error,
        ...editorRange(range),
      }))
      editor.setModelMarkers(model, markerOwner, markers.map(saidMarker))
    }
    const find = async () => {
      const version = model.getVersionId()
      const paths = problems.map(({ keys }) => keys)
      const ranges = await session.engine.ask('locate', { text: textOf(model), paths })
      // Typed in meanwhile: the places may be others by now, and are looked for after the next pause.
      if (!ranges || isOver || model.getVersionId() !== version) return
      found = problems.flatMap(({ message }, index) => {
        const range = ranges[index]
        return range ? [{ message, ...range }] : []
      })
      mark()
    }
    const findSafely = () =>
      void find().catch((error) => console.error('[schema-editor] Problems could not be marked', error))
    let timer: ReturnType<typeof setTimeout> | undefined
    const changes = model.onDidChangeContent((event) => {
      const moved = movedRanges(found, event.changes)
      if (moved !== found) {
        found = moved
        mark()
      }
      clearTimeout(timer)
      if (problems.length > 0) timer = setTimeout(findSafely, pause)
    })
    i18n.on('languageChanged', mark)
    if (problems.length === 0) mark()
    else findSafely()
    return () => {
      isOver = true
      clearTimeout(timer)
      changes.dispose()
      i18n.off('languageChanged', mark)
    }
  }, [session, problems])
}
