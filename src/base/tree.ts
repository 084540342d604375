import { hasNearly, isAddressOf, looseWords, requestIn, searchable, wordsOf } from './search'

/** What a tree view reads of a node; producers add members of their own. */
export interface TreeMetadata {
  method?: string
  /** Of an operation; a search finds it by this too. */
  path?: string
  /** The names of what it takes and answers, for a search as well. */
  fields?: string
  deprecated?: boolean
  required?: boolean
  /** "section" nodes stay where they are when others are dragged. */
  kind?: string
  section?: string
  /** Where the node's value stands in its JSON document. */
  jsonPath?: (string | number)[]
  [key: string]: unknown
}

export interface TreeNode<M extends TreeMetadata = TreeMetadata> {
  id: string
  name: string
  /** Place among the siblings; a node without one comes after those that have one. */
  order?: number
  children?: TreeNode<M>[]
  metadata?: M
}

export interface TreeEntry<M extends TreeMetadata = TreeMetadata> {
  node: TreeNode<M>
  parent: TreeEntry<M> | null
  /** 1 for roots. */
  depth: number
}

export interface TreePath<M extends TreeMetadata = TreeMetadata> {
  /** From the root down to the target. */
  nodes: TreeNode<M>[]
  target: TreeNode<M>
  parent?: TreeNode<M>
  ancestorIds: string[]
}

export interface TreeMove<M extends TreeMetadata = TreeMetadata> {
  nodes: TreeNode<M>[]
  moved: TreeNode<M>
  parentId: string | null
  fromIndex: number
  toIndex: number
}

/** Depth first, a node before its children; a node object that is reachable twice comes once. */
export function* walkTree<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  maxDepth = Number.POSITIVE_INFINITY,
): Generator<TreeEntry<M>> {
  const visited = new Set<TreeNode<M>>()
  const stack: TreeEntry<M>[] = []
  const push = (nodes: TreeNode<M>[], parent: TreeEntry<M> | null, depth: number) => {
    for (let index = nodes.length - 1; index >= 0; index--) stack.push({ node: nodes[index]!, parent, depth })
  }
  push(roots, null, 1)
  for (let entry = stack.pop(); entry; entry = stack.pop()) {
    if (entry.depth > maxDepth || visited.has(entry.node)) continue
    visited.add(entry.node)
    yield entry
    if (entry.node.children) push(entry.node.children, entry, entry.depth + 1)
  }
}

export function findTreeNode<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  id: string,
): TreeNode<M> | undefined {
  for (const { node } of walkTree(roots)) if (node.id === id) return node
  return undefined
}

export function findTreePath<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  id: string,
  prefix: TreeNode<M>[] = [],
): TreePath<M> | null {
  for (const entry of walkTree(roots)) {
    if (entry.node.id !== id) continue
    const chain: TreeNode<M>[] = []
    for (let at: TreeEntry<M> | null = entry; at; at = at.parent) chain.push(at.node)
    const nodes = [...prefix, ...chain.reverse()]
    return {
      nodes,
      target: entry.node,
      parent: nodes.at(-2),
      ancestorIds: nodes.slice(0, -1).map((node) => node.id),
    }
  }
  return null
}

const byName = new Intl.Collator('en-US', { numeric: true, sensitivity: 'base' })
const byId = new Intl.Collator()

export function sortTreeNodes<M extends TreeMetadata>(nodes: TreeNode<M>[]): TreeNode<M>[] {
  const order = (node: TreeNode<M>) => node.order ?? Number.MAX_SAFE_INTEGER
  return nodes.toSorted(
    (a, b) => order(a) - order(b) || byName.compare(a.name, b.name) || byId.compare(a.id, b.id),
  )
}

export function filterTree<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  { query, keepAncestors = true }: { query: string; keepAncestors?: boolean },
): TreeNode<M>[] {
  const words = wordsOf(query)
  if (words.length === 0) return roots
  const texts = new Map<TreeNode<M>, string>()
  function textOf(node: TreeNode<M>): string {
    const { method, path, fields } = node.metadata ?? {}
    const text = texts.get(node) ?? searchable([node.name, node.id, method, path, fields].join('\n'))
    texts.set(node, text)
    return text
  }
  const request = requestIn(query)
  const loose = looseWords(query)
  // Each is asked only where the one before has found nothing.
  const ways: ((node: TreeNode<M>) => unknown)[] = [
    (node) => words.every((word) => textOf(node).includes(word) || (isPath(word) && isAt(node, word))),
    (node) =>
      request &&
      (request.method ?? node.metadata?.method?.toLowerCase()) === node.metadata?.method?.toLowerCase() &&
      isAt(node, request.address),
    (node) => loose.every((word) => textOf(node).includes(word)),
    (node) => loose.every((word) => textOf(node).includes(word) || hasNearly(textOf(node), word)),
  ]
  for (const isFound of ways) {
    const found = mapTree(roots, (node) =>
      isFound(node) || (keepAncestors && node.children?.length) ? node : null,
    )
    if (found.length > 0) return found
  }
  return []
}

/** A word with quotes inside is a whole line, as programs write them that log JSON. */
const isPath = (word: string) => word.includes('/') && !/["'`]/.test(word)

const isAt = ({ metadata }: TreeNode, address: string): boolean =>
  metadata?.path !== undefined && isAddressOf(metadata.path, address)

export function collectExpandableIds<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  { maxDepth, onlyWithChildren = true }: { maxDepth?: number; onlyWithChildren?: boolean } = {},
): string[] {
  const ids: string[] = []
  for (const { node } of walkTree(roots, maxDepth)) {
    if (!onlyWithChildren || node.children?.length) ids.push(node.id)
  }
  return ids
}

export function flattenTree<M extends TreeMetadata>(
  roots: TreeNode<M>[],
): { node: TreeNode<M>; depth: number }[] {
  return Array.from(walkTree(roots), ({ node, depth }) => ({ node, depth }))
}

/** Moves a node among its siblings; `targetIndex` counts in their list without the node. */
export function moveTreeNode<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  id: string,
  targetIndex: number,
): TreeMove<M> | null {
  const path = findTreePath(roots, id)
  if (!path) return null
  const { target: moved, parent } = path
  const siblings = parent?.children ?? roots
  const fromIndex = siblings.indexOf(moved)
  const toIndex = clampIndex(targetIndex, siblings.length - 1)
  const move = { moved, parentId: parent?.id ?? null, fromIndex, toIndex }
  if (toIndex === fromIndex) return { nodes: roots, ...move }

  const reordered = siblings.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, moved)
  const nodes = parent
    ? updateTreeNode(roots, parent.id, (node) => ({ ...node, children: reordered }))
    : reordered
  return { nodes, ...move }
}

/** Moves a node with its subtree under another parent; null when that is impossible. */
export function reparentTreeNode<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  id: string,
  newParentId: string | null,
  index?: number,
): TreeNode<M>[] | null {
  const moved = findTreeNode(roots, id)
  if (!moved) return null
  if (newParentId !== null && (!findTreeNode(roots, newParentId) || findTreeNode([moved], newParentId))) {
    return null
  }
  const rest = updateTreeNode(roots, id, () => null)
  const insert = (nodes: TreeNode<M>[]) =>
    nodes.toSpliced(index === undefined ? nodes.length : clampIndex(index, nodes.length), 0, moved)
  return newParentId === null
    ? insert(rest)
    : updateTreeNode(rest, newParentId, (node) => ({ ...node, children: insert(node.children ?? []) }))
}

const clampIndex = (index: number, max: number) => Math.min(Math.max(Math.trunc(index) || 0, 0), max)

function updateTreeNode<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  id: string,
  update: (node: TreeNode<M>) => TreeNode<M> | null,
): TreeNode<M>[] {
  return mapTree(
    roots,
    (node) => (node.id === id ? update(node) : node),
    (node) => node.id !== id,
  )
}

interface Frame<M extends TreeMetadata> {
  source: TreeNode<M>[]
  output: TreeNode<M>[]
  position: number
  owner: TreeNode<M> | null
}

/**
 * Rebuilds a tree from its leaves up. A node keeps its identity unless something below it changed;
 * null drops it; a node that lies on its own path is left out there.
 */
function mapTree<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  transform: (node: TreeNode<M>) => TreeNode<M> | null,
  goInto: (node: TreeNode<M>) => boolean = () => true,
): TreeNode<M>[] {
  const results = new Map<TreeNode<M>, TreeNode<M> | null>()
  const open = new Set<TreeNode<M>>()
  const frames: Frame<M>[] = [{ source: roots, output: [], position: 0, owner: null }]
  for (;;) {
    const frame = frames.at(-1)!
    const node = frame.source[frame.position++]
    if (node) {
      if (open.has(node)) continue
      if (!results.has(node)) {
        if (node.children?.length && goInto(node)) {
          open.add(node)
          frames.push({ source: node.children, output: [], position: 0, owner: node })
          continue
        }
        results.set(node, transform(node))
      }
      const result = results.get(node)
      if (result) frame.output.push(result)
      continue
    }

    const { source, output, owner } = frame
    const unchanged = output.length === source.length && output.every((item, index) => item === source[index])
    if (!owner) return unchanged ? source : output
    frames.pop()
    open.delete(owner)
    // The parent's frame takes the owner again and finds its result.
    results.set(owner, transform(unchanged ? owner : { ...owner, children: output }))
    frames.at(-1)!.position--
  }
}
