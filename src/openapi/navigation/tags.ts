/*
 * Turns the `tags` list of a document into a sorted forest of folders. Records come from the
 * declared tags and from names that operations merely use; `buildTagForest` links them by parent
 * name, so names have to be unique there. What doesn't fit the tree is dropped or made a root,
 * with a message pushed to the caller's `warnings`.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { sortTreeNodes } from '../../base/tree'
import type { Tag } from '../document'
import { parentOf } from '../tag-parent'
import type { NavigationNode } from './node'
import { readOrder, readText } from './read-members'

export type TagNode = NavigationNode & { children: NavigationNode[] }

export interface TagRecord {
  name: string
  displayName: string
  description?: string
  externalDocs?: unknown
  parent?: string
  order?: number
}

export function readTags(document: JsonObject): TagRecord[] {
  if (!Array.isArray(document.tags)) return []
  // Entries that are no object or have no readable name vanish here, so each record has a
  // non-empty name to serve as a key.
  return document.tags.flatMap((tag) => {
    const name = isRecord(tag) && readText(tag.name)
    if (!name) return []
    return {
      name,
      displayName: readText(tag['x-displayName']) ?? name,
      description: readText(tag.description),
      externalDocs: tag.externalDocs,
      parent: parentOf(tag),
      order: readOrder(tag),
    }
  })
}

/** Whether folders follow the tags' parents: beside groups of tags ("x-tagGroups"), only if the standard names them. */
export function nestsTags({ tags, 'x-tagGroups': groups }: JsonObject): boolean {
  // An empty list of groups counts as no groups.
  const isGrouped = Array.isArray(groups) && groups.length > 0
  const parentIn = (tag: Tag) => (isGrouped ? readText(tag?.parent) : parentOf(tag))
  return Array.isArray(tags) && tags.some((tag) => parentIn(tag) !== undefined)
}

/** Tags that operations use without a declaration, in order of first use. */
export const undeclaredTags = (declared: TagRecord[], used: Iterable<string>): TagRecord[] => {
  // Declared "a" and used "b", "a", "c" give "b" and "c". A name that `used` repeats is repeated
  // in the result.
  const names = new Set(declared.map(({ name }) => name))
  return [...used].filter((name) => !names.has(name)).map((name) => ({ name, displayName: name }))
}

/** The tags as trees, each under its parent; `toNode` gives a tag its node with the operations in it. */
export function buildTagForest(
  tags: TagRecord[],
  toNode: (tag: TagRecord) => TagNode,
  warnings: string[],
): NavigationNode[] {
  // The first declaration of a name wins, and the map keeps the order of declaration.
  const known = new Map<string, TagRecord>()
  for (const tag of tags) {
    if (known.has(tag.name)) warnings.push(`Duplicate tag "${tag.name}" was ignored.`)
    else known.set(tag.name, tag)
  }
  // Holds just links whose two ends are known; the `!` at `nodes.get(parent)` relies on that.
  const parents = new Map<string, string>()
  for (const { name, parent } of known.values()) {
    if (parent === undefined) continue
    if (known.has(parent)) parents.set(name, parent)
    else warnings.push(`Tag "${name}" references unknown parent "${parent}", treating as root.`)
  }
  // Has to come before the linking: tags in a circle all have a parent, so none would be a root
  // and the whole circle would be missing from the result.
  breakCircles(known.keys(), parents, warnings)

  const nodes = new Map([...known].map(([name, tag]) => [name, toNode(tag)]))
  const roots: NavigationNode[] = []
  for (const [name, node] of nodes) {
    const parent = parents.get(name)
    const siblings = parent === undefined ? roots : nodes.get(parent)!.children
    // Child tags go into the array that `toNode` returned, behind what it put there, so each node
    // needs an array of its own.
    siblings.push(node)
  }
  // Sorting waits until every node has its place, since a child may be declared before or after
  // its parent.
  for (const node of nodes.values()) node.children = sortTreeNodes(node.children)
  return sortTreeNodes(roots)
}

/**
 * Follows each tag upwards until a root, a cleared name or a repeated one. With a→b, b→c and c→b,
 * the walk from "a" meets "b" again and cuts b→c: "b" becomes a root with "a" and "c" below it.
 */
function breakCircles(names: Iterable<string>, parents: Map<string, string>, warnings: string[]): void {
  const cleared = new Set<string>()
  for (const name of names) {
    const walk = new Set<string>()
    for (let at: string | undefined = name; at !== undefined && !cleared.has(at); at = parents.get(at)) {
      if (walk.has(at)) {
        warnings.push(`Circular tag reference detected at "${at}". Breaking cycle.`)
        parents.delete(at)
        break
      }
      walk.add(at)
    }
    // Names are cleared after the walk, not during it: otherwise the loop condition would stop at
    // a repeated name before the circle is noticed.
    for (const visited of walk) cleared.add(visited)
  }
}
