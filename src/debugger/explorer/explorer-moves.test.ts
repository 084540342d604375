/*
 * Checks which nodes of the explorer can be dragged and dropped, what describeMove reads from a
 * tree after a move, and how a quick request is listed. The trees are built from YAML by
 * explorerTree, so the tests also depend on its ids and names.
 */
import { expect, test } from 'vitest'
import { moveTreeNode, reparentTreeNode } from '../../base/tree'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { createScratchRequest } from '../../request/model/scratch-request'
import { canDrag, canDrop, describeMove } from './explorer-moves'
import { type ExplorerNode, explorerTree } from './explorer-tree'

/**
 * The translator returns the key itself, which is why the root is found as
 * "apiNavigator.specGroup".
 */
const tree = (text: string) => explorerTree(parseSpecCached(text) as OpenApiDocument, [], (key) => key)
const shop = tree(`
tags: [{name: pets}, {name: dogs, parent: pets}, {name: admin}]
paths:
  /pets: {get: {tags: [pets]}, post: {tags: [pets]}}
  /health: {get: {}}
webhooks: {sold: {post: {}}}
`)
/**
 * Searches a level before its children, and returns the first match. Both operations of /pets have
 * the same name, so this cannot tell them apart.
 */
const find = (name: string, nodes = shop): ExplorerNode =>
  nodes.find((node) => node.name === name) ??
  nodes.map(({ children }) => children && find(name, children)).find(Boolean)!

test('only operations and folders are dragged, and only to places that a document can hold', () => {
  const nodes = ['apiNavigator.specGroup', 'pets', '/health', 'Webhooks'].map((name) => find(name))
  expect(nodes.map(canDrag)).toEqual([false, true, true, false])
  const allowed = nodes.map((target) =>
    (['before', 'child', 'after'] as const).filter((position) => canDrop(find('/health'), target, position)),
  )
  // One row per target, in the order of the names above: the root takes children only, a folder
  // takes all three positions, an operation only neighbours, and the webhooks section nothing.
  expect(allowed).toEqual([['child'], ['before', 'child', 'after'], ['before', 'after'], []])
})

test('a drop names the new folder, and the places when they matter', () => {
  const health = find('/health')
  const ref = { path: '/health', method: 'get' }
  // Without an index the node lands last in pets, so no siblingOrder is expected; toEqual treats
  // an undefined property as absent.
  const putInto = reparentTreeNode(shop, health.id, 'tag:pets')!
  expect(describeMove(putInto, health, 'tag:pets')).toEqual({
    kind: 'operation',
    ref,
    folder: 'pets',
    isReorder: false,
  })

  // Index 1 puts the node between dogs and the operations of /pets. It is not last there, so the
  // full order of the siblings must be given.
  const between = reparentTreeNode(shop, health.id, 'tag:pets', 1)!
  const [get, post] = ['get', 'post'].map((method) => ({ path: '/pets', method }))
  expect(describeMove(between, health, 'tag:pets')).toEqual({
    kind: 'operation',
    ref,
    folder: 'pets',
    isReorder: false,
    siblingOrder: ['dogs', ref, get, post],
  })

  const { nodes, moved, parentId } = moveTreeNode(shop, 'tag:admin', 5)!
  // admin ends up last, yet the order is given, because isReorder is set and the place is then the
  // whole point of the move. The parent is null since it is no folder.
  expect(describeMove(nodes, moved, parentId, true)).toEqual({
    kind: 'folder',
    name: 'admin',
    parent: null,
    siblingOrder: [ref, 'pets', 'admin'],
  })
})

test('a saved quick request is listed with the method that it has now', () => {
  const saved = createScratchRequest('d', 'http')
  const request = { ...saved.request, method: 'DELETE' }
  // An empty document contributes no sections, so the quick requests come first.
  const [quick] = explorerTree({}, [{ ...saved, request }], (key) => key)
  expect(quick?.children?.[0]?.metadata?.method).toBe('DELETE')
})
