/*
 * Shows a window of a large tree in a grid and turns keys, clicks and searches into questions
 * about it. The virtualizer says which places are in view, usePreviewTree asks for rows that the
 * current view lacks, and the answer comes back as a new view prop. The focus stays on the table,
 * while the active row is only named through aria-activedescendant. Scrolling is kept in the
 * shared reading place, so a later mount can start from there.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react'
import { useTranslation } from 'react-i18next'
import { latinKey } from '../../../base/latin-key'
import type { PreviewView } from '../../../request/model/preview/preview-tree'
import { previewOverscan, previewRowHeight } from '../../../request/model/response-texts'
import { copyText } from '../../../ui-kit/copy-text'
import { IconButton } from '../../../ui-kit/icon-button'
import { ChevronDown, ChevronsDownUp, ChevronsUpDown, ChevronUp, X } from '../../../ui-kit/icons'
import { readingKey } from '../../../ui-kit/reading-direction'
import { TextInput } from '../../../ui-kit/text-input'
import { useSteadyCallbacks } from '../../../ui-kit/use-steady-callbacks'
import type { ReadingPlace } from '../reading-place'
import { copyMarked } from './copy-marked'
import { DataPreviewRow } from './data-preview-row'
import { PreviewHead, type PreviewHeadProps } from './preview-head'
import { useFindKey } from './use-find-key'
import type { AskPreview } from './use-preview'
import { usePreviewTree } from './use-preview-tree'

export interface PreviewTreeHandle {
  expandAll: () => void
  collapseAll: () => void
  /**
   * Works like typing into the field: the search begins again with its first match.
   */
  setSearch: (query: string) => void
  /** Opens the way to a node and shows it. */
  scrollToNodeId: (id: string) => void
}

interface PreviewTreeProps {
  ref?: Ref<PreviewTreeHandle>
  view: PreviewView
  ask: AskPreview
  head: PreviewHeadProps
  rowHeight?: number
  overscan?: number
  place: ReadingPlace
}

/**
 * A mere caret is a selection too, but its type is Caret, so it does not count.
 */
const isMarked = (): boolean => getSelection()?.type === 'Range'

/** A tree of keys, values and types. The grid has the focus, and its active row gets the keys. */
export function PreviewTree({ ref, view, ask, head, place: reading, ...rowProps }: PreviewTreeProps) {
  const { t } = useTranslation()
  const tree = usePreviewTree(view, ask)
  const { active, led, search } = tree
  // There is no dependency list, so the handle is made again with each render and its functions
  // work on the current view.
  useImperativeHandle(ref, () => ({
    expandAll: () => tree.openAll(true),
    collapseAll: () => tree.openAll(false),
    setSearch: search.setQuery,
    scrollToNodeId: tree.show,
  }))

  const region = useRef<HTMLTableElement>(null)
  const rowHeight = previewRowHeight(rowProps.rowHeight)
  // It counts all rows of the view, though view.rows may hold only some of them, so the scrollbar
  // fits the whole tree.
  const virtualizer = useVirtualizer({
    count: view.length,
    getScrollElement: () => region.current,
    estimateSize: () => rowHeight,
    overscan: previewOverscan(rowProps.overscan),
  })
  const items = virtualizer.getVirtualItems()
  // The end is exclusive: items 10 to 24 give 10 and 25. With no items the two fallbacks give 0
  // and 0.
  const [from, to] = [items[0]?.index ?? 0, (items.at(-1)?.index ?? -1) + 1]
  // Not when the view changes: one that leads elsewhere is there before the table has scrolled.
  useEffect(() => tree.see(from, to), [from, to])
  // Brings the active row to the middle when it is led to and not wholly in view. With rows of 24,
  // a box of 600 and a head of 24, 576 remain; row 100 begins at 2400, so the scroll becomes 2400
  // - 276 = 2124. As a layout effect it runs before the browser paints.
  useLayoutEffect(() => {
    if (!led || !active) return
    const box = region.current!
    const seenHeight = box.clientHeight - box.tHead!.offsetHeight
    const top = active.at * rowHeight
    // A row that is cut off at either edge counts as unseen.
    const isSeen = top >= box.scrollTop && top + rowHeight <= box.scrollTop + seenHeight
    if (!isSeen) box.scrollTop = top - (seenHeight - rowHeight) / 2
    // Only when it is asked for: whoever opens or closes a branch looks at that one.
  }, [led])

  // Runs once for each mount and after the effect above, so the kept place has the last word over
  // a row that the first view leads to.
  useLayoutEffect(() => {
    region.current!.scrollTop = reading.treeTop ?? 0
  }, [])

  // The functions of usePreviewTree are new with each render; passed on directly, they would make
  // every memoized row render again.
  const actions = useSteadyCallbacks({ toggle: tree.toggle, activate: tree.activate })
  const gridId = useId()
  // Made from the place and not from the id of the node, so the table and the row arrive at the
  // same id independently.
  const rowId = (place: number) => `${gridId}-${place}`
  // Without an active row this is -1, so ArrowDown leads to row 0 and ArrowUp to -2, which the
  // range check below refuses.
  const activeAt = active?.at ?? -1

  function onKeyDown(event: KeyboardEvent) {
    const row = active?.row
    const moves: Record<string, number> = {
      ArrowDown: activeAt + 1,
      ArrowUp: activeAt - 1,
      Home: 0,
      End: view.length - 1,
    }
    // The arrow depends on the row: an open one closes with ArrowLeft, any other opens with
    // ArrowRight.
    const isToggle =
      event.key === 'Enter' ||
      event.key === ' ' ||
      readingKey(event) === (row?.isOpen ? 'ArrowLeft' : 'ArrowRight')
    // A key that is no move gives -1 and so fails the check for a row in range.
    const next = moves[event.key] ?? -1
    // With marked text this is false and the key is left alone, so the browser goes on to fire the
    // copy event that onCopy handles.
    const isCopy = latinKey(event) === 'c' && (event.ctrlKey || event.metaKey) && !isMarked()
    // Only a leaf is copied this way. The value is asked for, since the row may hold just a piece
    // of it; if nothing comes back, an empty text is passed on.
    if (isCopy && row && !row.isBranch) void tree.valuesOf([row.id]).then(([value = '']) => copyText(value))
    else if (next >= 0 && next < view.length) tree.goTo(next)
    else if (isToggle && row?.isBranch) tree.toggle(row.id)
    else if (!(event.key in moves) && !isToggle) return
    // Also reached by moves that lead nowhere, such as ArrowDown on the last row, and by Enter on
    // a leaf; otherwise the table would scroll by itself.
    event.preventDefault()
  }

  function onCopy(event: ClipboardEvent) {
    // Without marked text the event keeps its default. With it, the default has to be stopped at
    // once, because the values arrive only later.
    if (!isMarked()) return
    event.preventDefault()
    // aria-rowindex counts from one, so 13 means place 12. A row without it gives -1, for which
    // rowAt finds nothing.
    const rowOf = (element: HTMLTableRowElement) =>
      tree.rowAt(element.ariaRowIndex ? Number(element.ariaRowIndex) - 1 : -1)
    void copyMarked(region.current!, getSelection()!.getRangeAt(0), rowOf, tree.valuesOf)
  }

  // aria-activedescendant must name an element that exists, and an active row that is scrolled far
  // away is not built.
  const isBuilt = items.some(({ index }) => index === activeAt)
  return (
    <>
      <PreviewHead {...head}>
        <PreviewSearch {...search} leave={() => region.current!.focus()} />
        <IconButton
          icon={<ChevronsUpDown />}
          label={t('common.tree.expandAll')}
          onClick={() => tree.openAll(true)}
        />
        <IconButton
          icon={<ChevronsDownUp />}
          label={t('common.tree.collapseAll')}
          onClick={() => tree.openAll(false)}
        />
      </PreviewHead>
      <table
        ref={region}
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: a table that keys lead through is a grid
        role="treegrid"
        tabIndex={0}
        className="kr-data-preview-grid"
        aria-label={t('debug.tabPreview')}
        aria-rowcount={view.length}
        aria-colcount={3}
        aria-activedescendant={isBuilt ? rowId(activeAt) : undefined}
        onKeyDown={onKeyDown}
        onCopy={onCopy}
        onScroll={({ currentTarget }) => {
          // Out of sight it has no place.
          if (currentTarget.clientHeight > 0) reading.treeTop = currentTarget.scrollTop
        }}
      >
        <thead>
          <tr>
            <th>{t('common.key')}</th>
            <th>{t('common.value')}</th>
            <th>{t('common.type')}</th>
          </tr>
        </thead>
        <tbody style={{ height: virtualizer.getTotalSize() }}>
          {items.map(({ index, start, size }) => {
            // A place whose row has not arrived yet stays blank; the range effect has asked for
            // it, and the next view fills it.
            const row = tree.rowAt(index)
            return (
              row && (
                <DataPreviewRow
                  key={row.id}
                  row={row}
                  id={rowId(index)}
                  index={index}
                  top={start}
                  height={size}
                  query={search.query}
                  isActive={index === activeAt}
                  onToggle={actions.toggle}
                  onActivate={actions.activate}
                />
              )
            )
          })}
        </tbody>
      </table>
      <footer className="kr-data-preview-foot">
        <span>{t('dataPreview.nodeCount', { shown: view.length, count: view.count })}</span>
        {view.isCut && <strong>{t('dataPreview.previewTruncated')}</strong>}
        <span>
          <kbd>Enter</kbd> {t('dataPreview.kbdNextMatch')}
        </span>
        {active && <code title={active.row.path}>{active.row.path}</code>}
      </footer>
    </>
  )
}

/**
 * Holds no search state of its own: query, position and steps come from usePreviewTree, and leave
 * gives the focus back to the grid. The field also takes the find key while it is visible.
 */
function PreviewSearch({
  query,
  setQuery,
  hasMatches,
  position,
  step,
  leave,
}: ReturnType<typeof usePreviewTree>['search'] & { leave: () => void }) {
  const { t } = useTranslation()
  const field = useRef<HTMLInputElement>(null)
  useFindKey(field)

  function onKeyDown(event: KeyboardEvent) {
    // Enter goes to the next match and Shift+Enter to the previous one. Other keys return early
    // and keep their default, or nothing could be typed.
    if (event.key === 'Enter') step(event.shiftKey ? -1 : 1)
    else if (event.key === 'Escape') {
      // Clearing asks for the tree without a query, so the highlights go as well.
      setQuery('')
      leave()
    } else return
    event.preventDefault()
  }

  return (
    <>
      <div className="kr-data-preview-search">
        <TextInput
          ref={field}
          type="search"
          size="xs"
          aria-label={t('dataPreview.searchKeysValues')}
          placeholder={t('dataPreview.searchKeysValues')}
          data-own-escape
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={onKeyDown}
        />
        {query && (
          <>
            <output>{position}</output>
            <IconButton icon={<X />} label={t('dataPreview.clearSearch')} onClick={() => setQuery('')} />
          </>
        )}
      </div>
      <IconButton
        icon={<ChevronUp />}
        label={t('dataPreview.previousMatch')}
        disabled={!hasMatches}
        onClick={() => step(-1)}
      />
      <IconButton
        icon={<ChevronDown />}
        label={t('dataPreview.nextMatch')}
        disabled={!hasMatches}
        onClick={() => step(1)}
      />
    </>
  )
}
