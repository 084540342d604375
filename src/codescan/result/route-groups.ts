/*
 * Turns a flat list of operations into a two-level tree of groups and routes. Groups appear in the
 * order in which their names first occur, and routes keep the order of the list.
 */
import { isFilled } from '../../base/record'
import type { TreeMetadata, TreeNode } from '../../base/tree'
import type { ScanOperation } from '../model/records'
import { referenceOf } from '../model/routes'

/**
 * Groups carry no metadata, so a present `operation` is what tells a route from a group.
 */
export interface RouteMetadata extends TreeMetadata {
  operation?: ScanOperation
}
export type RouteNode = TreeNode<RouteMetadata>

/** Operations below their first tag, or where their path begins. */
export function routeGroups(operations: readonly ScanOperation[]): RouteNode[] {
  const groups = new Map<string, RouteNode[]>()
  for (const operation of operations) {
    const { path, method, tags } = operation
    const tag = tags?.[0]
    // Without a tag, `/pets/{id}` goes to `pets`, the first part that is not empty, and `/` goes
    // to `/`. A tag `pets` shares that group.
    const name = isFilled(tag) ? tag : (path.split('/').find(Boolean) ?? '/')
    const node = { id: referenceOf(operation), name: path, metadata: { method, path, operation } }
    const group = groups.get(name)
    if (group) group.push(node)
    else groups.set(name, [node])
  }
  // The prefix keeps a group's id apart from the references that identify routes.
  return [...groups].map(([name, children]) => ({ id: `group:${name}`, name, children }))
}
