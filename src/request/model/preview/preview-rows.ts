/*
 * Works on a finished tree of preview nodes and ties its results together by node id. An index
 * gives each id its node and parent, and from it the ids above a node can be listed. Put into the
 * set of expanded ids, those ids make a node that a search found show up among the flattened rows.
 * Nothing here changes the nodes or keeps state between calls.
 */
import type { Translate } from '../translate'
import { nodesBeforeChildren, type PreviewNode } from './preview-nodes'

export interface PreviewRow {
  node: PreviewNode
  expandable: boolean
  expanded: boolean
}

/** What a tree shows, top to bottom. */
export function flattenPreviewRows(
  nodes: readonly PreviewNode[],
  expandedIds: ReadonlySet<string>,
): PreviewRow[] {
  const rows: PreviewRow[] = []
  // A stack in place of recursion, reversed because pop takes from the end. With a open over a1
  // and a2, and b beside it, it goes from [b, a] to [b, a2, a1], so the rows come out as a, a1,
  // a2, b.
  const waiting = nodes.toReversed()
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const expandable = Boolean(node.children?.length)
    // An id in the set counts only for a node that has children, so a leaf or an emptied branch is
    // not shown as open.
    const expanded = expandable && expandedIds.has(node.id)
    rows.push({ node, expandable, expanded })
    if (expanded) for (const child of node.children!.toReversed()) waiting.push(child)
  }
  return rows
}

export type PreviewIndex = ReadonlyMap<string, { node: PreviewNode; parentId?: string }>

/** All nodes of a tree by their ids. */
export function indexPreviewTree(nodes: readonly PreviewNode[]): PreviewIndex {
  const index = new Map<string, { node: PreviewNode; parentId?: string }>()
  for (const node of nodes) index.set(node.id, { node })
  // Only children get a parentId here; the nodes on top keep the entry without one, which is what
  // ends the climb in ancestorIds.
  for (const parent of nodesBeforeChildren(nodes)) {
    for (const node of parent.children ?? []) index.set(node.id, { node, parentId: parent.id })
  }
  return index
}

/** The ids of all nodes above one. */
export function ancestorIds(index: PreviewIndex, id: string): string[] {
  const ids: string[] = []
  // Nearest parent first. An id that is not in the index gives an empty list, as does a node on
  // top.
  for (let above = index.get(id)?.parentId; above; above = index.get(above)?.parentId) ids.push(above)
  return ids
}

/** The nodes whose key, value or path holds the query, closed branches included. */
export function searchPreviewTree(nodes: readonly PreviewNode[], query: string): PreviewNode[] {
  const wanted = query.trim().toLowerCase()
  // Without this a blank query would match every node, since each text includes the empty one.
  if (!wanted) return []
  const matches: PreviewNode[] = []
  for (const node of nodesBeforeChildren(nodes)) {
    const { label, value, path } = node
    if ([label, value, path].some((text) => text.toLowerCase().includes(wanted))) matches.push(node)
  }
  return matches
}

/** How much there is in a branch. */
export function previewNodeSummary({ kind, children = [] }: PreviewNode, t: Translate): string {
  // A node of kind "truncated" is a mark for what was left out and not an entry, so it does not
  // count.
  const has = children.filter((child) => child.kind !== 'truncated')
  if (kind === 'array') return t('dataPreview.items', { count: has.length })
  if (kind !== 'element') return t('dataPreview.keys', { count: has.length })
  const countOf = (wanted: PreviewNode['kind']) => has.filter((child) => child.kind === wanted).length
  const [attributes, elements, texts] = [countOf('attribute'), countOf('element'), countOf('text')]
  // A count of 0 stays a plain 0 and is filtered out, so an element with two attributes and
  // nothing else gets one part and no separator.
  return [
    attributes && t('dataPreview.attributes', { count: attributes }),
    elements && t('dataPreview.children', { count: elements }),
    texts && t('dataPreview.texts', { count: texts }),
  ]
    .filter(Boolean)
    .join(' · ')
}
