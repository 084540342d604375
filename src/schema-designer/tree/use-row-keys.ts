import { useEffect, useMemo, useRef } from 'react'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'

/**
 * A key for each row that goes where its node goes: others may come above the one that is being typed in. A renamed
 * node has the key of its place: it must keep its row, or the click that ended the typing would hit nothing.
 */
export function useRowKeys(nodes: readonly SchemaTreeNode[]): number[] {
  const last = useRef({ ids: [] as string[], keys: [] as number[] })
  const next = useRef(0)
  const rows = useMemo(() => {
    const { ids: oldIds, keys: oldKeys } = last.current
    const known = new Map(oldIds.map((id, at) => [id, oldKeys[at]!]))
    const ids = nodes.map(({ id }) => id)
    const present = new Set(ids)
    const ofPlace = (at: number) => (present.has(oldIds[at] ?? '') ? undefined : oldKeys[at])
    return { ids, keys: ids.map((id, at) => known.get(id) ?? ofPlace(at) ?? next.current++) }
  }, [nodes])
  useEffect(() => {
    last.current = rows
  }, [rows])
  return rows.keys
}
