import { useEffect, useMemo, useRef } from 'react'
import { originsOfItems } from '../../openapi/text/arrange'
import { pathId } from '../model/expanded-ids'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import type { SchemaPath } from '../model/paths'

/**
 * A key for each row that goes where its node goes: others may come above the one that is being typed in. A renamed
 * node has the key of its place: it must keep its row, or the click that ended the typing would hit nothing.
 */
export function useRowKeys(nodes: readonly SchemaTreeNode[]): number[] {
  const last = useRef({ nodes: [] as readonly SchemaTreeNode[], keys: [] as number[] })
  const next = useRef(0)
  const rows = useMemo(() => {
    const { nodes: old, keys: oldKeys } = last.current
    const known = new Map<string | undefined, number>(old.map(({ path }, at) => [pathId(path), oldKeys[at]!]))
    const ids = formerIds(old, nodes)
    const present = new Set(ids)
    const ofPlace = (at: number) => (old[at] && !present.has(pathId(old[at].path)) ? oldKeys[at] : undefined)
    return {
      nodes,
      keys: ids.map((id, at) => known.get(id) ?? ofPlace(at) ?? next.current++),
    }
  }, [nodes])
  useEffect(() => {
    last.current = rows
  }, [rows])
  return rows.keys
}

/** What each row was called before: the number of an alternative changes when another one comes above it. */
function formerIds(old: readonly SchemaTreeNode[], now: readonly SchemaTreeNode[]): (string | undefined)[] {
  const [oldLists, lists] = [listsOf(old), listsOf(now)]
  const origins = new Map<string, (number | undefined)[]>()
  /** The rows around the present one, from the outermost. */
  const around: { path: SchemaPath; former: SchemaPath | undefined }[] = []
  const formerPath = ({ path, parentPath, depth }: SchemaTreeNode): SchemaPath | undefined => {
    const { path: outer, former: outerFormer } = around[depth - 1] ?? { path: [], former: [] }
    const former = outerFormer && [...outerFormer, ...path.slice(outer.length)]
    const id = pathId(parentPath)
    const list = lists.get(id)
    if (!former || !list) return former
    if (!origins.has(id))
      origins.set(id, originsOfItems(oldLists.get(pathId(former.slice(0, -1))) ?? [], list))
    const origin = origins.get(id)![Number(path.at(-1))]
    return origin === undefined ? undefined : former.with(-1, String(origin))
  }
  return now.map((node) => {
    const former = formerPath(node)
    around[node.depth] = { path: node.path, former }
    return former && pathId(former)
  })
}

/** The schemas that stand in lists, by the id of their list. */
function listsOf(nodes: readonly SchemaTreeNode[]): Map<string, unknown[]> {
  const lists = new Map<string, unknown[]>()
  for (const { kind, key, parentPath, value } of nodes) {
    if (kind !== 'items' || !key.endsWith(']')) continue
    const id = pathId(parentPath)
    const list = lists.get(id)
    if (list) list.push(value)
    else lists.set(id, [value])
  }
  return lists
}
