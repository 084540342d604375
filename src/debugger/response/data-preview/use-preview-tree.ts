import { useDeferredValue, useEffect, useMemo, useState } from 'react'
import { expandableIds, type PreviewNode } from '../../../request/model/preview/preview-nodes'
import {
  ancestorIds,
  flattenPreviewRows,
  indexPreviewTree,
  searchPreviewTree,
} from '../../../request/model/preview/preview-rows'

import type { ReadingPlace } from '../reading-place'

/** What of a tree is open, searched and chosen. */
export function usePreviewTree(
  nodes: readonly PreviewNode[],
  defaultExpandDepth: number,
  place: ReadingPlace,
) {
  const [expandedIds, setExpandedIds] = useState<ReadonlySet<string>>(
    () => place.open ?? new Set(expandableIds(nodes, Math.max(0, defaultExpandDepth))),
  )
  useEffect(() => {
    place.open = expandedIds
  }, [expandedIds])
  const index = useMemo(() => indexPreviewTree(nodes), [nodes])
  const rows = useMemo(() => flattenPreviewRows(nodes, expandedIds), [nodes, expandedIds])

  const [active, setActive] = useState<PreviewNode>()
  /** Another object each time that a row is to come into view. */
  const [wanted, setWanted] = useState<{ id: string }>()
  const show = (node: PreviewNode) => {
    setActive(node)
    setWanted({ id: node.id })
  }
  const open = (branches: Iterable<string>) => setExpandedIds((ids) => new Set([...ids, ...branches]))

  const [query, setQuery] = useState('')
  // Typing goes first: the search may have thousands of nodes to look at.
  const searched = useDeferredValue(query)
  const matches = useMemo(() => searchPreviewTree(nodes, searched), [nodes, searched])
  const matchIds = useMemo(() => new Set(matches.map(({ id }) => id)), [matches])
  const [cursor, setCursor] = useState(0)
  const [followed, setFollowed] = useState(searched)
  if (followed !== searched) {
    setFollowed(searched)
    setCursor(0)
    open(matches.flatMap(({ id }) => ancestorIds(index, id)))
    if (matches[0]) show(matches[0])
  }

  return {
    rows,
    active,
    wanted,
    show,
    activate: setActive,
    toggle: (id: string) =>
      setExpandedIds((ids) => {
        const changed = new Set(ids)
        if (!changed.delete(id)) changed.add(id)
        return changed
      }),
    expandAll: () => setExpandedIds(new Set(expandableIds(nodes))),
    collapseAll: () => setExpandedIds(new Set()),
    /** Opens the branches above a node. */
    reveal: (id: string) => {
      const node = index.get(id)?.node
      if (!node) return
      open(ancestorIds(index, id))
      show(node)
    },
    search: {
      query,
      setQuery,
      matchIds,
      /** "2/7". */
      position: matches.length > 0 ? `${Math.min(cursor + 1, matches.length)}/${matches.length}` : '0',
      step: (by: 1 | -1) => {
        const next = (cursor + by + matches.length) % matches.length
        const match = matches[next]
        if (!match) return
        setCursor(next)
        // The user may have closed its branch meanwhile.
        open(ancestorIds(index, match.id))
        show(match)
      },
    },
  }
}
