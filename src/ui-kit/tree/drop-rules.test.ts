/*
 * Runs the drop rules against a small tree of four tags, some with leaves below them. Each case
 * builds fresh nodes and indexes those same objects, because the rules find nodes through the
 * index and compare them by identity. The cases follow a drop from the pointer's height over a
 * row, through the check that permits it, to the new order or parent and the JSON Patch.
 */
import { expect, test } from 'vitest'
import type { TreeNode } from '../../base/tree'
import { canDropNode, type DropRules, dropNode, dropPositionAt } from './drop-rules'
import { indexNodes } from './node-index'

/**
 * Tags 0 and 1 are in group a, tags 2 and 3 in group b. Leaves made without metadata count as
 * members of the group of the tag above them.
 */
const tag = (position: number, ...children: TreeNode[]): TreeNode => ({
  id: `tag${position}`,
  name: `Tag ${position}`,
  children,
  metadata: { jsonPath: ['tags', position], group: position < 2 ? 'a' : 'b' },
})
const leaf = (id: string, metadata?: TreeNode['metadata']): TreeNode => ({ id, name: id, metadata })

const rulesFor = (nodes: TreeNode[], more: Partial<DropRules> = {}): DropRules => ({
  nodes,
  index: indexNodes(nodes),
  draggable: true,
  ...more,
})
const tags = () => [tag(0, leaf('x'), leaf('y')), tag(1, leaf('z')), tag(2), tag(3, leaf('w'))]

test('the third of four tags dragged to the top is one move in the document', () => {
  const result = dropNode(rulesFor(tags()), 'tag2', 'tag0', 'before')
  expect(result).toMatchObject({
    kind: 'reorder',
    move: { fromIndex: 2, toIndex: 0, parentId: null },
    patch: [{ op: 'move', from: ['tags', 2], path: ['tags', 0] }],
  })
})

test('a reorder downwards counts the place without the moved node', () => {
  // Without tag0 in the list, tag2 stands at 1, so the place after it is 2 and not 3.
  expect(dropNode(rulesFor(tags()), 'tag0', 'tag2', 'after')).toMatchObject({
    patch: [{ op: 'move', from: ['tags', 0], path: ['tags', 2] }],
  })
  // The place before tag1 is the one that tag0 already has, so nothing changes.
  expect(dropNode(rulesFor(tags()), 'tag0', 'tag1', 'before')).toBeNull()
})

test('siblings that are not the items of one array reorder without a patch', () => {
  // The extra root says index 9 but stands at place 4, which is enough to leave the patch empty
  // for all of its siblings.
  const nodes = [...tags(), leaf('elsewhere', { jsonPath: ['tags', 9] })]
  expect(dropNode(rulesFor(nodes), 'tag2', 'tag0', 'before')).toMatchObject({ kind: 'reorder', patch: [] })
})

test.each([
  ['x', 'tag3', 'child', 'tag3', ['w', 'x']],
  ['x', 'w', 'before', 'tag3', ['x', 'w']],
  ['x', 'tag1', 'after', null, ['tag0', 'tag1', 'x', 'tag2', 'tag3']],
] as const)('%s dropped on %s (%s) goes under %s', (dragged, target, position, parentId, siblings) => {
  const result = dropNode(rulesFor(tags()), dragged, target, position)
  if (result?.kind !== 'move') throw new Error('no move')
  expect(result.parentId).toBe(parentId)
  const list = parentId ? result.nodes.find(({ id }) => id === parentId)!.children! : result.nodes
  expect(list.map(({ id }) => id)).toEqual(siblings)
})

// Here x is in group a through tag0, z in a through tag1, and w in b through tag3. A group key
// that no node carries restricts nothing.
test.each<[string, string, number, Partial<DropRules>, string | null]>([
  ['tag2', 'tag0', 0.1, {}, 'before'],
  ['tag2', 'tag0', 0.5, {}, 'child'],
  ['tag2', 'tag0', 0.9, {}, 'after'],
  ['tag2', 'x', 0.4, {}, 'before'],
  ['tag2', 'x', 0.6, {}, 'after'],
  ['tag2', 'x', 0.5, { canDrop: () => true }, 'child'],
  ['tag2', 'tag0', 0.1, { canDrop: (_, __, position) => position === 'after' }, 'after'],
  ['tag0', 'x', 0.5, {}, null],
  ['tag0', 'tag1', 0.5, { draggable: false }, null],
  ['tag0', 'tag1', 0.5, { canDrag: () => false }, null],
  ['x', 'z', 0.1, { dragGroupKey: 'group' }, 'before'],
  ['x', 'w', 0.1, { dragGroupKey: 'group' }, null],
  ['x', 'w', 0.1, { dragGroupKey: 'unknown' }, 'before'],
])('%s over %s at %d of its height', (dragged, target, ratio, more, expected) => {
  expect(dropPositionAt(rulesFor(tags(), more), dragged, target, ratio)).toBe(expected)
})

test('sections stay where they are', () => {
  const rules = rulesFor([leaf('apis', { kind: 'section' }), ...tags()])
  expect(canDropNode(rules, 'apis', 'tag0', 'after')).toBe(false)
})
