/*
 * Builds small trees, passes them through the search, sorting and moving functions, and compares
 * the outcome mostly as one line of names with the children in brackets. Several tests also
 * compare node objects by identity, because a branch that did not change must come back as the
 * same object. The last test covers graphs that are no real trees, with a shared node and a loop.
 */
import { expect, test } from 'vitest'
import {
  collectExpandableIds,
  filterTree,
  findTreeNode,
  findTreePath,
  flattenTree,
  moveTreeNode,
  reparentTreeNode,
  sortTreeNodes,
  type TreeNode,
} from './tree'

/**
 * The id is the name in small letters, so tests look up "Cat" as "cat".
 */
const leaf = (name: string, order?: number): TreeNode => ({ id: name.toLowerCase(), name, order })
const branch = (name: string, ...children: TreeNode[]): TreeNode => ({ ...leaf(name), children })
/**
 * Null gives an empty text, so a refused move and an empty result look the same here.
 */
const outline = (nodes: TreeNode[] | null | undefined): string =>
  (nodes ?? [])
    .map(({ name, children }) => (children?.length ? `${name}(${outline(children)})` : name))
    .join(' ')

/**
 * Builds new objects on each call; a test that compares identity must keep one result and use it
 * throughout.
 */
const shop = () => [
  branch('Shop', branch('Pets', leaf('Cat'), leaf('Dog')), branch('Petrol', leaf('Diesel'))),
  branch('Staff', leaf('Anna')),
  leaf('About'),
]

// Without ancestors, a hit is lost when its parent is none: "cat" finds Cat, but Pets and Shop go,
// and Cat with them. For "s", Diesel is lost with Petrol in the same way.
test.each([
  [' PET ', true, 'Shop(Pets Petrol)'],
  ['cat', true, 'Shop(Pets(Cat))'],
  ['cat', false, ''],
  ['s', false, 'Shop(Pets) Staff'],
  ['zebra', true, ''],
  ['ne  an', false, ''],
  ['na an', true, 'Staff(Anna)'],
])('filtering by %j (ancestors kept: %s)', (query, keepAncestors, expected) => {
  expect(outline(filterTree(shop(), { query, keepAncestors }))).toBe(expected)
})

// These queries need different ways of `filterTree`. "/gists/42/star" is found as a word that is a
// path, the server's log line only by the request in it, "starGist" once it is split into words,
// and "gsit" as "gist" with two letters exchanged.
test.each([
  ...['/gists/{ID}', 'star owner', 'PUT /gists', 'grosse', 'stra größe'],
  ...['/gists/42/star', 'PUT https://api.test/v1/gists/a-b/star?page=2', 'PUT /api/gists/42/star'],
  '::1 - - [01/Jan/2027:10:00:00 +0000] "PUT /gists/42/star HTTP/1.1" 204 0',
  "curl -X PUT 'https://api.test/gists/42/star' -H 'Accept: application/json'",
  ...[
    'PUT /gists/42/star failed with status 422',
    '(see `/gists/{id}/star`).',
    'method=put path=/gists/42/star',
  ],
  ...['starGist', 'star_gist', 'star of a gist', 'gsit'],
])('an operation is found as it stands in documents, logs and heads: %s', (query) => {
  const metadata = { method: 'put', path: '/gists/{id}/star', fields: 'ownerName, Größe' }
  const node = { ...leaf('Star a gist'), metadata }
  // The second leaf has no path and must stay out, however loosely the query is read.
  expect(filterTree([node, leaf('Gists')], { query })).toEqual([node])
})

// The line has no spaces, so it is one word. Were it read as a path, its last two segments would
// fit "/staff/{id}" and the wrong operation would be found first. Its quotes prevent that, and
// then the method tells POST from GET.
test('a log line in JSON tells of its own request alone', () => {
  const operation = (method: string, path: string) => ({ ...leaf(path), metadata: { method, path } })
  const [one, signIn] = [operation('get', '/staff/{id}'), operation('post', '/staff/login')]
  const query = '{"level":"info","method":"POST","url":"/staff/login","status":401}'
  expect(filterTree([one, signIn], { query })).toEqual([signIn])
})

test('a blank query and untouched branches keep their identity', () => {
  const roots = shop()
  expect(filterTree(roots, { query: '  ' })).toBe(roots)
  expect(filterTree(roots, { query: 'anna' })[0]).toBe(roots[1])
})

// A node without an order counts as the highest safe integer, which puts it after First and
// Second.
test('siblings sort by order, then name with numbers read as numbers, then id', () => {
  const sorted = sortTreeNodes([
    leaf('Second', 2),
    leaf('Item 10'),
    leaf('b'),
    leaf('First', 1),
    leaf('item 9'),
    leaf('A'),
  ])
  expect(outline(sorted)).toBe('First Second A b item 9 Item 10')
})

// Shop has two children, so 99 is cut to 1 and -5 raised to 0. NaN becomes 0, and 0.9 loses its
// fraction, which leaves Pets where it was.
test.each([
  ['pets', 99, 'Petrol Pets', 1],
  ['petrol', -5, 'Petrol Pets', 0],
  ['petrol', Number.NaN, 'Petrol Pets', 0],
  ['pets', 0.9, 'Pets Petrol', 0],
])('moving %s to index %d', (id, index, expected, toIndex) => {
  const roots = shop()
  const move = moveTreeNode(roots, id, index)!
  expect(move.nodes[0]!.children!.map((node) => node.name).join(' ')).toBe(expected)
  expect(move).toMatchObject({ parentId: 'shop', toIndex })
  expect(move.nodes[1]).toBe(roots[1])
  // Only the list around a moved node is rebuilt; the node itself is not copied.
  expect(findTreeNode(move.nodes, 'pets')).toBe(findTreeNode(roots, 'pets'))
  if (move.fromIndex === toIndex) expect(move.nodes).toBe(roots)
})

test('top-level nodes move too', () => {
  expect(moveTreeNode(shop(), 'about', 0)!.nodes.map((node) => node.id)).toEqual(['about', 'shop', 'staff'])
  expect(moveTreeNode(shop(), 'nobody', 0)).toBeNull()
})

// Without an index the node goes to the end. Shop can't go under Cat or itself, since the target
// would lie in the subtree that moves.
test.each([
  ['cat', 'staff', 0, 'Shop(Pets(Dog) Petrol(Diesel)) Staff(Cat Anna) About'],
  ['cat', 'about', undefined, 'Shop(Pets(Dog) Petrol(Diesel)) Staff(Anna) About(Cat)'],
  ['pets', null, undefined, 'Shop(Petrol(Diesel)) Staff(Anna) About Pets(Cat Dog)'],
  ['shop', 'cat', 0, ''],
  ['shop', 'shop', 0, ''],
  ['shop', 'nobody', 0, ''],
  ['nobody', null, 0, ''],
])('%s under %s', (id, parentId, index, expected) => {
  expect(outline(reparentTreeNode(shop(), id, parentId, index))).toBe(expected)
})

// The prefix stands before the roots and counts among the ancestors; without one, a root has no
// parent.
test('a path names its ancestors, with a prefix from outside', () => {
  const path = findTreePath(shop(), 'cat', [leaf('Root')])!
  expect(path.ancestorIds).toEqual(['root', 'shop', 'pets'])
  expect(path.parent?.id).toBe('pets')
  expect(findTreePath(shop(), 'shop')!.parent).toBeUndefined()
})

test('expandable ids stop at a depth', () => {
  expect(collectExpandableIds(shop())).toEqual(['shop', 'pets', 'petrol', 'staff'])
  expect(collectExpandableIds(shop(), { maxDepth: 1 })).toEqual(['shop', 'staff'])
  expect(collectExpandableIds(shop(), { maxDepth: 1, onlyWithChildren: false })).toHaveLength(3)
})

// Walking yields Shared only under Loop, where it is met first. Filtering keeps a result for each
// node and uses it again, so Shared stays under both parents, while Loop is left out inside
// itself.
test('shared and cyclic nodes are met once', () => {
  const shared = leaf('Shared')
  const cyclic = branch('Loop', shared)
  cyclic.children!.push(cyclic)
  const roots = [cyclic, branch('Other', shared)]
  expect(flattenTree(roots).map(({ node, depth }) => `${node.id} ${depth}`)).toEqual([
    'loop 1',
    'shared 2',
    'other 1',
  ])
  expect(outline(filterTree(roots, { query: 'shared' }))).toBe('Loop(Shared) Other(Shared)')
  // Taking a node out removes it under each parent, and it is put back once.
  expect(outline(reparentTreeNode(roots, 'shared', null))).toBe('Loop Other Shared')
})
