import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { conversationsOf, useConversationStore } from '../../chat/history/conversation-store'
import { useDocumentStore } from '../../documents/use-document-store'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { readingKey } from '../../ui-kit/reading-direction'
import { ConversationRow } from './conversation-row'
import { DocumentRow } from './document-row'
import { type ListRow, listRows } from './list-rows'
import type { OpenRowMenu } from './use-row-menu'

const rowHeight = 28
const keyOf = (row: ListRow) => (row.kind === 'document' ? row.documentId : `chat ${row.conversationId}`)

/**
 * All documents, and the conversations of those that are expanded. For the keyboard the list is one stop: arrows
 * move between its rows, Tab goes through the buttons of one row and then on.
 */
export function DocumentRows({ documentIds, openMenu }: { documentIds: string[]; openMenu: OpenRowMenu }) {
  const activeId = useDocumentStore((state) => state.activeId)
  const conversations = useConversationStore()
  /** What the user has opened and closed; by itself only the active document is open. */
  const [toggled, setToggled] = useState<Record<string, boolean | undefined>>({})
  const [lastActive, setLastActive] = useState<string | null>(null)
  if (activeId !== lastActive) {
    setLastActive(activeId)
    if (activeId) setToggled({ ...toggled, [activeId]: undefined })
  }
  const isExpanded = (id: string) => toggled[id] ?? id === activeId

  const rows = listRows(documentIds, isExpanded, (id) => conversationsOf(conversations, id))
  const indexOf = (key: string | null) => rows.findIndex((row) => keyOf(row) === key)
  const activeAt = indexOf(activeId)
  const [focusedKey, setFocusedKey] = useState<string | null>(null)
  const focusedAt = indexOf(focusedKey)
  const stop = Math.max(0, focusedAt >= 0 ? focusedAt : activeAt)

  const list = useRef<HTMLDivElement>(null)
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    getItemKey: (index) => keyOf(rows[index]!),
    estimateSize: () => rowHeight,
    overscan: 8,
    // The row that holds the focus exists wherever the list is scrolled to.
    rangeExtractor: (range) => [...new Set([...defaultRangeExtractor(range), stop])].sort((a, b) => a - b),
  })
  useEffect(() => {
    // With the conversation under it.
    if (activeAt >= 0) virtualizer.scrollToIndex(Math.min(activeAt + 1, rows.length - 1))
  }, [activeId])

  const toggle = (id: string) => setToggled({ ...toggled, [id]: !isExpanded(id) })

  /** The row that a key leads to; a key may also do its work at once. */
  function destinationOf(key: string): number | undefined {
    const row = rows[stop]!
    const isOpen = row.kind === 'document' && row.isExpanded
    switch (key) {
      case 'ArrowDown':
        return Math.min(stop + 1, rows.length - 1)
      case 'ArrowUp':
        return Math.max(stop - 1, 0)
      case 'Home':
        return 0
      case 'End':
        return rows.length - 1
      case 'ArrowLeft':
        if (isOpen) toggle(row.documentId)
        return indexOf(row.documentId)
      case 'ArrowRight':
        if (isOpen) return stop + 1
        if (row.kind === 'document') toggle(row.documentId)
        return stop
    }
  }
  function onKeyDown(event: KeyboardEvent) {
    const to = destinationOf(readingKey(event))
    if (to === undefined) return
    event.preventDefault()
    changeAndFocus(
      () => setFocusedKey(keyOf(rows[to]!)),
      () => list.current!.querySelector('.kr-list-main[tabindex="0"]'),
    )
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it listens for its buttons
    <div ref={list} className="kr-document-rows" onKeyDown={onKeyDown}>
      <ul style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, key, start }) => {
          const row = rows[index]!
          const place = {
            style: { top: start },
            tabIndex: index === stop ? 0 : -1,
            onFocus: () => setFocusedKey(keyOf(row)),
            openMenu,
          }
          return row.kind === 'document' ? (
            <DocumentRow key={key} {...row} {...place} onToggle={() => toggle(row.documentId)} />
          ) : (
            <ConversationRow key={key} {...row} {...place} />
          )
        })}
      </ul>
    </div>
  )
}
