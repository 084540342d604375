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
const gap = 28
/** Room for the arrows between the selected module and its neighbours. */
const focusGap = 120
const mostInColumn = 6

type Places = Map<string, { x: number; y: number }>

/** Where each module stands: in a square, or, with one selected, its users before and its own needs behind it. */
export function placeModules({ nodes, edges }: ModuleMap, selected: string): Places {
  const places: Places = new Map()
  /** In columns of equal height, around the height 0. Answers how wide they are. */
  const place = (modules: readonly ModuleNode[], left: number, rows: number): number => {
    const [stepX, stepY] = [moduleSize.width + gap, moduleSize.height + gap]
    const columns = Math.ceil(modules.length / rows)
    const shown = Math.ceil(modules.length / Math.max(1, columns))
    for (const [index, { id }] of modules.entries()) {
      const column = Math.floor(index / shown)
      const inColumn = Math.min(shown, modules.length - column * shown)
      places.set(id, { x: left + column * stepX, y: ((index % shown) - (inColumn - 1) / 2) * stepY })
    }
    return columns * stepX
  }

  const center = nodes.filter(({ id }) => id === selected)
  if (center.length === 0) {
    place(nodes, 0, Math.ceil(Math.sqrt(nodes.length)))
    return places
  }
  const users = new Set(edges.flatMap(({ source, target }) => (target === selected ? [source] : [])))
  const others = nodes.filter(({ id }) => id !== selected)
  const before = others.filter(({ id }) => users.has(id))
  let left = place(before, 0, mostInColumn) + focusGap
  left += place(center, left, 1) + focusGap
  place(
    others.filter(({ id }) => !users.has(id)),
    left,
    mostInColumn,
  )
  return places
}
