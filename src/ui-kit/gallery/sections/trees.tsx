/*
 * Tries the tree in four cases: one that can be edited, a very long one, a deep one and an empty
 * one. In the first, a move comes back as new nodes, which are renumbered and stored, and the
 * patch is printed below as JSON. The other trees get data that never changes.
 */
import { useState } from 'react'
import type { TreeNode } from '../../../base/tree'
import { Copy, Pencil, Trash2 } from '../../icons'
import type { TreeMenuItem } from '../../tree/tree-context-menu'
import { TreeView } from '../../tree/tree-view'
import { Specimen } from '../specimen'

/**
 * The id joins method and name, as in 'get:List pets', so a pair may occur once in a tree.
 */
const operation = (method: string, name: string, more = {}): TreeNode => ({
  id: `${method}:${name}`,
  name,
  metadata: { method, kind: 'operation', ...more },
})

/**
 * A function, so that a refresh gets a fresh tree in the first order. The path holds the tag's
 * position: Pets has ['tags', 0] and Staff ['tags', 3].
 */
const tags = (): TreeNode[] =>
  Object.entries({
    Pets: [
      operation('get', 'List pets'),
      operation('post', 'Add a pet', { required: true }),
      operation('delete', 'Remove a pet', { deprecated: true }),
    ],
    Orders: [operation('get', 'List orders'), operation('patch', 'Change an order')],
    Customers: [operation('get', 'Find a customer by telephone number, e-mail address or name')],
    Staff: [operation('get', 'List staff')],
  }).map(([name, children], position) => ({
    id: name,
    name,
    children,
    metadata: { kind: 'tag', jsonPath: ['tags', position] },
  }))

/** The places in the document follow the new order, as they would after the patch. */
const renumbered = (nodes: TreeNode[]) =>
  nodes.map((node, position) => ({ ...node, metadata: { ...node.metadata, jsonPath: ['tags', position] } }))

const rows = (count: number): TreeNode[] =>
  Array.from({ length: count }, (_, row) => ({ id: `row-${row}`, name: `Row ${row + 1}` }))
/**
 * Built once when the module loads, so renders reuse the same array.
 */
const longList = rows(100_000)

/**
 * Calls itself down to level 30, which gets no children. From level 1 that makes 30 levels and 29
 * leaves.
 */
const nested = (depth: number): TreeNode => ({
  id: `level-${depth}`,
  name: `Level ${depth}`,
  children: depth < 30 ? [nested(depth + 1), { id: `leaf-${depth}`, name: 'Leaf' }] : [],
})
const deep = [nested(1)]

const menu = (): TreeMenuItem[] => [
  { label: 'Rename', icon: <Pencil />, onClick() {} },
  { label: 'Duplicate', icon: <Copy />, disabled: true, onClick() {} },
  { label: 'Delete', icon: <Trash2 />, danger: true, separator: true, confirm: true, onClick() {} },
]

export default function Trees() {
  // Passes the function itself, so React calls it for the first render only.
  const [nodes, setNodes] = useState(tags)
  const [report, setReport] = useState('Drag a tag by its handle, or press Alt with an arrow key.')
  return (
    <>
      <Specimen title="Operations">
        <div id="tree-operations" style={{ width: 320, height: 360 }}>
          <TreeView
            nodes={nodes}
            defaultExpandDepth={2}
            searchable
            showExpandAll
            showRefresh
            onRefresh={() => setNodes(tags())}
            draggable
            contextMenuItems={menu}
            renderSuffix={({ node }) => node.children?.length}
            onReorder={(move) => setNodes(renumbered(move.nodes))}
            onMove={(moved) => setNodes(renumbered(moved))}
            onPatch={(patch) => setReport(JSON.stringify(patch))}
          />
        </div>
        <output id="tree-report">{report}</output>
      </Specimen>
      <Specimen title="100,000 rows">
        <div id="tree-long" style={{ width: 320, height: 400 }}>
          <TreeView nodes={longList} contextMenuItems={menu} />
        </div>
      </Specimen>
      <Specimen title="Deep, extra small">
        <div style={{ width: 320, height: 240 }}>
          <TreeView nodes={deep} defaultExpandDepth={99} size="xs" />
        </div>
      </Specimen>
      <Specimen title="Empty">
        <div style={{ width: 320, height: 120 }}>
          <TreeView nodes={[]} searchable />
        </div>
      </Specimen>
    </>
  )
}
