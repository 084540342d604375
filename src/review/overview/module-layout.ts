import type { ImportGraph } from '../model/records'
import { structureModuleOf } from './modules'

export type ModuleNode = {
  id: string
  /** Of its files. */
  count: number
  /** Imports of its files by those of other modules. */
  incoming: number
  outgoing: number
}

export type ModuleEdge = {
  source: string
  target: string
  /** Of the imports from one to the other. */
  count: number
}

export interface ModuleMap {
  nodes: ModuleNode[]
  edges: ModuleEdge[]
}

/** How the parts of a project depend on each other, those first that have most to do with others. */
export function moduleMap(paths: readonly string[], { dependencies }: ImportGraph): ModuleMap {
  const known = new Set(paths)
  const nodes = new Map<string, ModuleNode>()
  const edges = new Map<string, ModuleEdge>()
  for (const path of paths) {
    const id = structureModuleOf(path)
    const node = nodes.get(id) ?? { id, count: 0, incoming: 0, outgoing: 0 }
    nodes.set(id, { ...node, count: node.count + 1 })
  }
  for (const path of paths) {
    const source = structureModuleOf(path)
    for (const imported of new Set(dependencies[path])) {
      const target = structureModuleOf(imported)
      if (!known.has(imported) || source === target) continue
      const key = JSON.stringify([source, target])
      const edge = edges.get(key) ?? { source, target, count: 0 }
      edges.set(key, { ...edge, count: edge.count + 1 })
      nodes.get(source)!.outgoing++
      nodes.get(target)!.incoming++
    }
  }
  const weight = ({ incoming, outgoing }: ModuleNode) => incoming + outgoing
  return {
    nodes: [...nodes.values()].sort((a, b) => weight(b) - weight(a) || a.id.localeCompare(b.id)),
    edges: [...edges.values()],
  }
}

/** What a module has to do with others, and nothing else. */
export function aroundModule({ nodes, edges }: ModuleMap, selected: string): ModuleMap {
  const own = edges.filter(({ source, target }) => source === selected || target === selected)
  const near = new Set([selected, ...own.flatMap(({ source, target }) => [source, target])])
  return { nodes: nodes.filter(({ id }) => near.has(id)), edges: own }
}

/** Of the box of a module, in pixels. */
export const moduleSize = { width: 150, height: 68 }
const columnGap = 32
const rowGap = 36
const focusGap = 96
const mostColumns = 4

/** Where each module stands: in a grid, or, with one selected, its users before and its own needs behind it. */
export function placeModules(
  { nodes, edges }: ModuleMap,
  selected: string,
): Map<string, { x: number; y: number }> {
  const { width, height } = moduleSize
  if (!nodes.some(({ id }) => id === selected)) {
    const columns = Math.min(mostColumns, Math.max(1, Math.ceil(Math.sqrt(nodes.length))))
    return new Map(
      nodes.map(({ id }, index) => [
        id,
        {
          x: (index % columns) * (width + columnGap),
          y: Math.floor(index / columns) * (height + rowGap),
        },
      ]),
    )
  }
  const users = new Set(edges.flatMap(({ source, target }) => (target === selected ? [source] : [])))
  const columnOf = (id: string) => (id === selected ? 1 : users.has(id) ? 0 : 2)
  const columns = [0, 1, 2].map((column) => nodes.filter(({ id }) => columnOf(id) === column))
  return new Map(
    columns.flatMap((column, place) =>
      column.map(({ id }, index): [string, { x: number; y: number }] => [
        id,
        {
          x: place * (width + focusGap),
          // Each column is centred on the selected module.
          y: (index - (column.length - 1) / 2) * (height + columnGap),
        },
      ]),
    ),
  )
}
