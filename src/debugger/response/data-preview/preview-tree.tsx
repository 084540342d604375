import { useVirtualizer } from '@tanstack/react-virtual'
import { ChevronDown, ChevronsDownUp, ChevronsUpDown, ChevronUp, X } from 'lucide-react'
import { type KeyboardEvent, type Ref, useId, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { PreviewResult } from '../../../request/model/preview/parse-preview'
import { previewOverscan, previewRowHeight } from '../../../request/model/response-texts'
import { IconButton } from '../../../ui-kit/icon-button'
import { readingKey } from '../../../ui-kit/reading-direction'
import { TextInput } from '../../../ui-kit/text-input'
import { useSteadyCallbacks } from '../../../ui-kit/use-steady-callbacks'
import type { ReadingPlace } from '../reading-place'
import { DataPreviewRow } from './data-preview-row'
import { PreviewHead, type PreviewHeadProps } from './preview-head'
import { useFindKey } from './use-find-key'
import { usePreviewTree } from './use-preview-tree'

export interface PreviewTreeHandle {
  expandAll: () => void
  collapseAll: () => void
  setSearch: (query: string) => void
  /** Opens the way to a node and shows it. */
  scrollToNodeId: (id: string) => void
}

interface PreviewTreeProps {
  ref?: Ref<PreviewTreeHandle>
  result: PreviewResult
  head: PreviewHeadProps
  defaultExpandDepth: number
  rowHeight?: number
  overscan?: number
  place?: ReadingPlace | undefined
}

/** A tree of keys, values and types. The grid has the focus, and its active row gets the keys. */
export function PreviewTree({
  ref,
  result,
  head,
  defaultExpandDepth,
  place: reading = {},
  ...rowProps
}: PreviewTreeProps) {
  const { t } = useTranslation()
  const tree = usePreviewTree(result.nodes, defaultExpandDepth, reading)
  const { rows, active, wanted, search } = tree
  useImperativeHandle(ref, () => ({
    expandAll: tree.expandAll,
    collapseAll: tree.collapseAll,
    setSearch: search.setQuery,
    scrollToNodeId: tree.reveal,
  }))

  const region = useRef<HTMLTableElement>(null)
  const rowHeight = previewRowHeight(rowProps.rowHeight)
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => region.current,
    estimateSize: () => rowHeight,
    overscan: previewOverscan(rowProps.overscan),
  })
  useLayoutEffect(() => {
    const box = region.current!
    const place = rows.findIndex(({ node }) => node.id === wanted?.id)
    const seenHeight = box.clientHeight - box.tHead!.offsetHeight
    const top = place * rowHeight
    const isSeen = top >= box.scrollTop && top + rowHeight <= box.scrollTop + seenHeight
    if (place >= 0 && !isSeen) box.scrollTop = top - (seenHeight - rowHeight) / 2
    // Only when it is asked for: whoever opens or closes a branch looks at that one.
  }, [wanted])

  useLayoutEffect(() => {
    region.current!.scrollTop = reading.treeTop ?? 0
  }, [])

  const actions = useSteadyCallbacks({ toggle: tree.toggle, activate: tree.activate })
  const gridId = useId()
  const rowId = (place: number) => `${gridId}-${place}`
  const activeAt = rows.findIndex(({ node }) => node.id === active?.id)

  function onKeyDown(event: KeyboardEvent) {
    const row = rows[activeAt]
    const moves: Record<string, number> = {
      ArrowDown: activeAt + 1,
      ArrowUp: activeAt - 1,
      Home: 0,
      End: rows.length - 1,
    }
    const isToggle =
      event.key === 'Enter' ||
      event.key === ' ' ||
      readingKey(event) === (row?.expanded ? 'ArrowLeft' : 'ArrowRight')
    const next = rows[moves[event.key] ?? -1]
    if (next) tree.show(next.node)
    else if (isToggle && row?.expandable) tree.toggle(row.node.id)
    else if (!(event.key in moves) && !isToggle) return
    event.preventDefault()
  }

  const items = virtualizer.getVirtualItems()
  const isBuilt = items.some(({ index }) => index === activeAt)
  return (
    <>
      <PreviewHead {...head}>
        <PreviewSearch {...search} />
        <IconButton icon={<ChevronsUpDown />} label={t('common.tree.expandAll')} onClick={tree.expandAll} />
        <IconButton
          icon={<ChevronsDownUp />}
          label={t('common.tree.collapseAll')}
          onClick={tree.collapseAll}
        />
      </PreviewHead>
      <table
        ref={region}
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: a table that keys lead through is a grid
        role="treegrid"
        tabIndex={0}
        className="kr-data-preview-grid"
        aria-label={t('debug.tabPreview')}
        aria-rowcount={rows.length}
        aria-colcount={3}
        aria-activedescendant={isBuilt ? rowId(activeAt) : undefined}
        onKeyDown={onKeyDown}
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
            const row = rows[index]!
            return (
              <DataPreviewRow
                key={row.node.id}
                {...row}
                id={rowId(index)}
                index={index}
                top={start}
                height={size}
                query={search.query}
                isMatch={search.matchIds.has(row.node.id)}
                isActive={index === activeAt}
                onToggle={actions.toggle}
                onActivate={actions.activate}
              />
            )
          })}
        </tbody>
      </table>
      <footer className="kr-data-preview-foot">
        <span>{t('dataPreview.nodeCount', { shown: rows.length, count: result.count })}</span>
        {result.truncated && <strong>{t('dataPreview.previewTruncated')}</strong>}
        <span>
          <kbd>Enter</kbd> {t('dataPreview.kbdNextMatch')}
        </span>
        {active && <code title={active.path}>{active.path}</code>}
      </footer>
    </>
  )
}

function PreviewSearch({
  query,
  setQuery,
  matchIds,
  position,
  step,
}: ReturnType<typeof usePreviewTree>['search']) {
  const { t } = useTranslation()
  const field = useRef<HTMLInputElement>(null)
  useFindKey(field)

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Enter') step(event.shiftKey ? -1 : 1)
    else if (event.key === 'Escape') {
      setQuery('')
      field.current?.blur()
    } else return
    event.preventDefault()
  }

  return (
    <>
      <div className="kr-data-preview-search">
        <TextInput
          ref={field}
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
        disabled={matchIds.size === 0}
        onClick={() => step(-1)}
      />
      <IconButton
        icon={<ChevronDown />}
        label={t('dataPreview.nextMatch')}
        disabled={matchIds.size === 0}
        onClick={() => step(1)}
      />
    </>
  )
}
