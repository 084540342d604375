import { type KeyboardEvent, useRef } from 'react'
import type { TreeMetadata } from '../../base/tree'
import type { TreeRow } from './visible-rows'

const typeAheadPause = 600

/** Answers the row that a key moves to from another one; undefined when the key moves nowhere. */
export function useTreeKeys<M extends TreeMetadata>(rows: TreeRow<M>[], rowIndex: Map<string, number>) {
  const typed = useRef({ text: '', time: 0 })

  const typedMatch = (key: string, from: number): number | undefined => {
    const now = Date.now()
    const text = (now - typed.current.time < typeAheadPause ? typed.current.text : '') + key.toLowerCase()
    typed.current = { text, time: now }
    for (let step = 1; step <= rows.length; step++) {
      const at = (from + step) % rows.length
      if (rows[at]!.node.name.toLowerCase().startsWith(text)) return at
    }
    return undefined
  }

  return (event: KeyboardEvent, from: number): number | undefined => {
    switch (event.key) {
      case 'ArrowDown':
        return Math.min(from + 1, rows.length - 1)
      case 'ArrowUp':
        return Math.max(from - 1, 0)
      case 'Home':
        return 0
      case 'End':
        return rows.length - 1
      case 'ArrowRight':
        return rows[from]?.node.children?.length ? from + 1 : undefined
      case 'ArrowLeft':
        return rowIndex.get(rows[from]?.parentId ?? '')
    }
    const isText = event.key.length === 1 && event.key !== ' '
    return isText && !event.ctrlKey && !event.metaKey && !event.altKey
      ? typedMatch(event.key, from)
      : undefined
  }
}
