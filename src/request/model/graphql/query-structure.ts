import { isUnderPath, listItemPath, parentFieldPath, type QueryPath } from './query-path'
import type { GraphqlField } from './schema-index'

/** One use of a field of the query or mutation type. */
export interface RootField {
  path: QueryPath
  field: GraphqlField
  alias: string
}

/** A query as ticked together. */
export interface QueryStructure {
  roots: readonly RootField[]
  /** How many fields the root has had since it was empty. */
  rootCount: number
  /** Ticked fields below the root. */
  selection: ReadonlySet<QueryPath>
  /** Input objects and fragments count only while they are open. */
  expanded: ReadonlySet<QueryPath>
  /** What was entered for an argument. */
  values: ReadonlyMap<QueryPath, string>
  lists: ReadonlyMap<QueryPath, readonly string[]>
  itemCount: number
}

export const emptyStructure: QueryStructure = {
  roots: [],
  rootCount: 0,
  selection: new Set(),
  expanded: new Set(),
  values: new Map(),
  lists: new Map(),
  itemCount: 0,
}

/** The same field once more gets a name of its own. */
export function addRootField(structure: QueryStructure, field: GraphqlField): QueryStructure {
  const { roots, rootCount } = structure
  const uses = roots.filter((root) => root.field.name === field.name).length
  const root = {
    path: `${field.name}#${rootCount + 1}`,
    field,
    alias: uses > 0 ? `${field.name}${uses + 1}` : '',
  }
  return { ...structure, roots: [...roots, root], rootCount: rootCount + 1 }
}

export function removeRootField(structure: QueryStructure, path: QueryPath): QueryStructure {
  const roots = structure.roots.filter((root) => root.path !== path)
  return roots.length > 0 ? prune({ ...structure, roots }, path) : emptyStructure
}

export const setAlias = (structure: QueryStructure, path: QueryPath, alias: string): QueryStructure => ({
  ...structure,
  roots: structure.roots.map((root) => (root.path === path ? { ...root, alias } : root)),
})

/** What was chosen below a field goes with it. */
export const tickField = (structure: QueryStructure, path: QueryPath, ticked: boolean): QueryStructure =>
  ticked ? { ...structure, selection: new Set([...structure.selection, path]) } : prune(structure, path)

export const expand = (structure: QueryStructure, path: QueryPath, open: boolean): QueryStructure =>
  open ? { ...structure, expanded: new Set([...structure.expanded, path]) } : prune(structure, path)

export const setValue = (structure: QueryStructure, path: QueryPath, value: string): QueryStructure => ({
  ...structure,
  values: new Map([...structure.values, [path, value]]),
})

export function addListItem(structure: QueryStructure, list: QueryPath): QueryStructure {
  const itemCount = structure.itemCount + 1
  const items = [...(structure.lists.get(list) ?? []), `it${itemCount}`]
  return { ...structure, itemCount, lists: new Map([...structure.lists, [list, items]]) }
}

export function removeListItem(structure: QueryStructure, list: QueryPath, id: string): QueryStructure {
  const left = prune(structure, listItemPath(list, id))
  const items = (structure.lists.get(list) ?? []).filter((each) => each !== id)
  return { ...left, lists: new Map([...left.lists, [list, items]]) }
}

/** Forgets all that stands at a place and below it. */
function prune(structure: QueryStructure, path: QueryPath): QueryStructure {
  const stays = (other: QueryPath) => !isUnderPath(other, path)
  return {
    ...structure,
    selection: new Set([...structure.selection].filter(stays)),
    expanded: new Set([...structure.expanded].filter(stays)),
    values: new Map([...structure.values].filter(([other]) => stays(other))),
    lists: new Map([...structure.lists].filter(([other]) => stays(other))),
  }
}

/** The fields above ticked ones: some of what is below them is chosen. */
export function ancestorsOf(selection: ReadonlySet<QueryPath>): ReadonlySet<QueryPath> {
  const ancestors = new Set<QueryPath>()
  for (const path of selection) {
    let parent = parentFieldPath(path)
    while (parent && !ancestors.has(parent)) {
      ancestors.add(parent)
      parent = parentFieldPath(parent)
    }
  }
  return ancestors
}
