/*
 * Draws the row of controls for a tree: a search field, the host's extra content, and buttons to
 * expand or collapse everything and to refresh. Each part appears only when its prop is given. The
 * row keeps no state, so the query comes in as a prop and each change goes back out through a
 * callback.
 */
import type { ReactNode } from 'react'
import { IconButton } from '../icon-button'
import { ChevronsDownUp, ChevronsUpDown, RefreshCw, Search } from '../icons'
import { TextInput } from '../text-input'
import type { TreeLabels } from './tree-labels'

interface TreeSearchRowProps {
  labels: TreeLabels
  /** The element that a search changes. */
  controls: string
  search?: {
    query: string
    placeholder: string
    onChange: (query: string) => void
    /** Goes on to what was found. */
    onLeave: () => void
    /** Opens the first of it. */
    onEnter: () => void
  }
  /**
   * The button offers the opposite of the current state: collapse when all is expanded, expand
   * otherwise.
   */
  expandAll?: { isAllExpanded: boolean; onToggle: () => void }
  onRefresh?: () => void
  extra?: ReactNode
}

export function TreeSearchRow({ labels, controls, search, expandAll, onRefresh, extra }: TreeSearchRowProps) {
  return (
    <div className="kre-tree-searchRow">
      {search && (
        <div className="kre-tree-searchInputWrap">
          <Search className="kre-tree-searchIcon" />
          <TextInput
            type="search"
            size="xs"
            className="kre-tree-searchInput"
            aria-label={labels.searchTree}
            aria-controls={controls}
            placeholder={search.placeholder}
            value={search.query}
            onChange={(event) => search.onChange(event.target.value)}
            onKeyDown={(event) => {
              // Other keys find nothing here and keep their normal effect in the field.
              const go = { ArrowDown: search.onLeave, Enter: search.onEnter }[event.key]
              // While an input method is composing text, Enter and the arrows belong to it, for
              // example to pick a candidate.
              if (!go || event.nativeEvent.isComposing) return
              // Keeps the arrow from moving the caret and Enter from submitting a form around the
              // field.
              event.preventDefault()
              go()
            }}
          />
        </div>
      )}
      {extra}
      {expandAll && (
        <IconButton
          className="kre-tree-iconButton"
          label={expandAll.isAllExpanded ? labels.collapseAll : labels.expandAll}
          icon={expandAll.isAllExpanded ? <ChevronsDownUp /> : <ChevronsUpDown />}
          onClick={expandAll.onToggle}
        />
      )}
      {onRefresh && (
        <IconButton
          className="kre-tree-iconButton"
          label={labels.refresh}
          icon={<RefreshCw />}
          onClick={onRefresh}
        />
      )}
    </div>
  )
}
