/*
 * Works out where a key leads from a given row, by arrows, Home, End or a typed name. It moves
 * nothing itself: the caller looks the place up, and in an empty tree it finds no row there.
 */
import type { KeyboardEvent } from 'react'
import type { TreeMetadata } from '../../base/tree'
import { readingKey } from '../reading-direction'
import { findTyped, useTypedText } from '../type-ahead'
import type { TreeRow } from './visible-rows'

/** Answers the row that a key moves to from another one; undefined when the key moves nowhere. */
export function useTreeKeys<M extends TreeMetadata>(rows: TreeRow<M>[], rowIndex: Map<string, number>) {
  const typedText = useTypedText()
  return (event: KeyboardEvent, from: number): number | undefined => {
    switch (readingKey(event)) {
      case 'ArrowDown':
        return Math.min(from + 1, rows.length - 1)
      case 'ArrowUp':
        return Math.max(from - 1, 0)
      case 'Home':
        return 0
      case 'End':
        return rows.length - 1
      case 'ArrowRight':
        // Children follow right below an open branch. A closed one does not get here, as the tree
        // has already used the key to open it.
        return rows[from]?.node.children?.length ? from + 1 : undefined
      case 'ArrowLeft':
        return rowIndex.get(rows[from]?.parentId ?? '')
    }
    const text = typedText(event)
    return text ? findTyped(text, rows, ({ node }) => node.name, from) : undefined
  }
}
