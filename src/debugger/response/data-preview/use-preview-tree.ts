import { useRef, useState } from 'react'
import type { PreviewQuestion, PreviewRow, PreviewView } from '../../../request/model/preview/preview-tree'
import type { AskPreview } from './use-preview'

/** What of a tree is in view, searched and chosen. */
export function usePreviewTree(view: PreviewView, askPreview: AskPreview) {
  /** Where its reader has gone since the view was made. */
  const [moved, setMoved] = useState<{ view: PreviewView; active: PreviewView['active'] }>()
  const isMoved = moved?.view === view
  const active = isMoved ? moved.active : view.active
  const range = useRef({ from: view.from, to: view.from })
  const [query, setQuery] = useState('')
  const [cursor, setCursor] = useState(0)

  const ask = (question: Partial<PreviewQuestion> = {}) =>
    askPreview({ ...range.current, active: active?.row.id, query, ...question })
  const activate = (row: PreviewRow, at: number) => setMoved({ view, active: { at, row } })

  return {
    active,
    /** Another object each time that the active row is to come into view. */
    led: isMoved ? moved : view.isLedThere ? view : undefined,
    activate,
    rowAt: (place: number): PreviewRow | undefined => view.rows[place - view.from],
    goTo(place: number) {
      const row = view.rows[place - view.from]
      if (row) activate(row, place)
      else void ask({ step: { show: place } })
    },
    /** These are in view now. */
    see(from: number, to: number) {
      range.current = { from, to }
      const isThere = from >= view.from && to <= view.from + view.rows.length
      if (!isThere) void ask()
    },
    toggle: (id: string) => void ask({ active: id, step: { toggle: id } }),
    openAll: (open: boolean) => void ask({ step: { open } }),
    show: (id: string) => void ask({ step: { show: id } }),
    /** Their values as they were received, however much of them is shown. */
    valuesOf: async (copy: readonly string[]) => (await ask({ copy }))?.view?.copied ?? [],
    search: {
      query,
      setQuery(next: string) {
        setQuery(next)
        setCursor(0)
        void ask({ query: next, step: { match: 0 } })
      },
      hasMatches: view.matches > 0,
      /** "2/7". */
      position: view.matches > 0 ? `${Math.min(cursor + 1, view.matches)}/${view.matches}` : '0',
      step(by: 1 | -1) {
        if (view.matches === 0) return
        const next = (cursor + by + view.matches) % view.matches
        setCursor(next)
        void ask({ step: { match: next } })
      },
    },
  }
}
