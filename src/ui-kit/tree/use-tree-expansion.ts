/*
 * Holds the ids of the open branches and the search text, and derives the roots and open ids to
 * show. The filter follows a deferred copy of the text, so that typing does not wait for the rows.
 * A search puts the ids aside and gives them back when the text is blank again, whereas `open`
 * ends it without giving them back. Changes to the ids pass through setExpandedIds, which also
 * tells the host.
 */
import { useDeferredValue, useMemo, useState } from 'react'
import { collectExpandableIds, filterTree, type TreeMetadata, type TreeNode } from '../../base/tree'

interface ExpansionOptions<M extends TreeMetadata> {
  nodes: TreeNode<M>[]
  defaultExpandedIds?: string[]
  defaultExpandDepth: number
  onExpandedChange?: (ids: string[]) => void
}

/** Which branches are open, and what a search shows instead: its matches, with every branch open. */
export function useTreeExpansion<M extends TreeMetadata>(options: ExpansionOptions<M>) {
  const { nodes, onExpandedChange } = options
  const [expandedIds, storeExpandedIds] = useState(() => initialIds(options))
  const [beforeSearch, setBeforeSearch] = useState<string[] | null>(null)
  const [query, storeQuery] = useState('')
  const shownQuery = useDeferredValue(query)
  const isSearching = shownQuery.trim() !== ''

  const branchIds = useMemo(() => collectExpandableIds(nodes), [nodes])
  const roots = useMemo(() => filterTree(nodes, { query: shownQuery }), [nodes, shownQuery])
  const openIds = useMemo(
    () => new Set(isSearching ? branchIds : (beforeSearch ?? expandedIds)),
    [isSearching, branchIds, beforeSearch, expandedIds],
  )
  const isAllExpanded = useMemo(() => {
    const expanded = new Set(expandedIds)
    // `every` alone would call a tree without branches fully expanded.
    return branchIds.length > 0 && branchIds.every((id) => expanded.has(id))
  }, [branchIds, expandedIds])

  const setExpandedIds = (ids: string[]) => {
    storeExpandedIds(ids)
    onExpandedChange?.(ids)
  }

  return {
    expandedIds,
    setExpandedIds,
    openIds,
    isAllExpanded,
    query,
    shownQuery,
    isSearching,
    roots,
    toggle: (id: string) =>
      setExpandedIds(
        expandedIds.includes(id) ? expandedIds.filter((other) => other !== id) : [...expandedIds, id],
      ),
    expandAll: () => setExpandedIds(branchIds),
    collapseAll: () => setExpandedIds([]),
    expandToDepth: (maxDepth: number) => setExpandedIds(collectExpandableIds(nodes, { maxDepth })),
    setQuery(next: string) {
      // Blank is judged without spaces. Going from "a" to "ab" is neither a start nor an end, so
      // the ids saved at the start are not overwritten.
      const wasBlank = query.trim() === ''
      const isBlank = next.trim() === ''
      storeQuery(next)
      if (wasBlank && !isBlank) setBeforeSearch(expandedIds)
      if (!wasBlank && isBlank && beforeSearch) {
        setExpandedIds(beforeSearch)
        setBeforeSearch(null)
      }
    },
    /** Ends a search and opens the way to a node. */
    open(ancestorIds: string[]) {
      storeQuery('')
      // Left in place, the saved ids would win over expandedIds in `openIds` and hide the way that
      // is opened here.
      setBeforeSearch(null)
      const added = ancestorIds.filter((id) => !expandedIds.includes(id))
      // The host hears nothing if the way was already open.
      if (added.length > 0) setExpandedIds([...expandedIds, ...added])
    },
  }
}

function initialIds<M extends TreeMetadata>(options: ExpansionOptions<M>): string[] {
  const { nodes, defaultExpandedIds, defaultExpandDepth } = options
  if (defaultExpandedIds) return [...defaultExpandedIds]
  // A depth of 2 becomes a maxDepth of 1, the roots.
  return defaultExpandDepth > 1 ? collectExpandableIds(nodes, { maxDepth: defaultExpandDepth - 1 }) : []
}
