/*
 * Edits folders, which are tags, and the requests in them, and checks the outcome in the text of
 * the specification or in the navigation tree. Most tests go through `edit`, which parses a text,
 * applies one step and writes the difference back, so that comments and layout are checked along
 * with the data. The others work on document objects directly, where order over many drags,
 * operations of other files or an unchanged result matter.
 */
import { expect, test } from 'vitest'
import { atOnce } from '../../base/steps'
import { randomSequence } from '../../base/test/random-sequence'
import { findTreeNode } from '../../base/tree'
import type { OpenApiDocument } from '../document'
import { buildNavigationTree } from '../navigation/build-navigation-tree'
import { parseSpecCached } from '../parse-spec'
import { readReferredFiles } from '../reading/other-files'
import { readWhole } from '../reading/whole-document'
import { updateSpecText } from '../update-spec'
import {
  createFolder,
  deleteFolder,
  dragFolder,
  dragOperation,
  moveFolder,
  moveOperationToFolder,
  renameFolder,
  type Sibling,
} from './folders'

/**
 * The same text serves as the base for parsing and for writing, so whatever the step leaves alone
 * should come back letter for letter.
 */
const edit = (text: string, step: (document: OpenApiDocument) => OpenApiDocument) =>
  updateSpecText(text, step(parseSpecCached(text) as OpenApiDocument))

/**
 * Block and flow style, comments and a webhook are mixed on purpose for the edits to meet. `admin`
 * is used by an operation but has no entry under `tags`, and `/health` is in no folder.
 */
const shop = `openapi: 3.2.0 # ours
tags:
  - name: pets # animals
    description: Dogs & cats
  - {name: dogs, parent: pets}
paths:
  /pets:
    get: {tags: [pets], summary: List}
    post:
      tags:
        - pets
        - admin
  /health:
    get:
      summary: Health
webhooks:
  sold:
    post: {tags: [pets]}
`

// Each row has a step and the pairs of old and new text that it may cause; an empty list means the
// text must not change. In the two rows with drags, only as many siblings get an `x-order` as the
// new order needs: 0 for `dogs` and 10 for the request, but none for `GET /pets` after them. Both
// drags also give `admin` an entry.
test.each<[string, (document: OpenApiDocument) => OpenApiDocument, [string, string][]]>([
  [
    'a new folder',
    (shop) => createFolder(shop, { name: ' cats ', parent: 'pets' }),
    [
      [
        '  - {name: dogs, parent: pets}\n',
        '  - {name: dogs, parent: pets}\n  - name: cats\n    parent: pets\n',
      ],
    ],
  ],
  [
    'a new name, wherever it is used',
    (shop) => renameFolder(shop, 'pets', 'animals'),
    [
      ['name: pets #', 'name: animals #'],
      ['parent: pets', 'parent: animals'],
      ['get: {tags: [pets]', 'get: {tags: [animals]'],
      ['- pets\n', '- animals\n'],
      ['post: {tags: [pets]', 'post: {tags: [animals]'],
    ],
  ],
  ['the same name', (shop) => renameFolder(shop, 'pets', 'pets '), []],
  [
    'a new name for a folder without an entry',
    (shop) => renameFolder(shop, 'admin', 'staff'),
    [['- admin', '- staff']],
  ],
  [
    'a deleted folder, whose requests and folders stay',
    (shop) => deleteFolder(shop, 'pets'),
    [
      ['  - name: pets # animals\n    description: Dogs & cats\n', ''],
      ['{name: dogs, parent: pets}', '{name: dogs}'],
      ['{tags: [pets], summary: List}', '{summary: List}'],
      ['        - pets\n', ''],
      ['post: {tags: [pets]}', 'post: {}'],
    ],
  ],
  [
    'a request dragged between others',
    (shop) =>
      dragOperation(shop, {
        ref: { path: '/health', method: 'GET' },
        folder: 'pets',
        siblingOrder: ['dogs', { path: '/health', method: 'get' }, { path: '/pets', method: 'get' }],
      }),
    [
      ['{name: dogs, parent: pets}\n', '{name: dogs, parent: pets, x-order: 0}\n  - name: admin\n'],
      ['summary: Health\n', 'tags:\n        - pets\n      summary: Health\n      x-order: 10\n'],
    ],
  ],
  [
    'a folder dragged to the root',
    (shop) => dragFolder(shop, { name: 'dogs', parent: null, siblingOrder: ['dogs', 'pets'] }),
    [['{name: dogs, parent: pets}\n', '{name: dogs, x-order: -10}\n  - name: admin\n']],
  ],
])('%s changes its own lines only', (_, step, changes) => {
  // `replace` swaps only the first match, and each pair works on the text that the pair before it
  // left. The pairs therefore have to be specific enough to hit the right line.
  expect(edit(shop, step)).toBe(changes.reduce((text, [old, changed]) => text.replace(old, changed), shop))
})

// Spreading `'abc'` gives three single letters, which become folders within `all`. The second row
// starts without tags and gets its folders at the root instead.
test.each([
  [
    'with folders in folders',
    {
      tags: [{ name: 'all' }, ...'abc'].map((tag) =>
        typeof tag === 'string' ? { name: tag, parent: 'all' } : tag,
      ),
    },
  ],
  ['with folders side by side', { tags: [] }],
])('%s, the navigator shows all as they were dropped, one after the other', (_, head) => {
  const random = randomSequence(1)
  const isNested = head.tags.length > 0
  // Ten requests lie beside the three folders, so both kinds have to share one order.
  const paths = Array.from('qwertzuiop', (name) => [`/${name}`, { get: { tags: isNested ? ['all'] : [] } }])
  let document = { openapi: '3.2.0', ...head, paths: Object.fromEntries(paths) } as OpenApiDocument
  if (!isNested) for (const name of 'abc') document = createFolder(document, { name })
  // Reads the order back from the navigation tree and not from `x-order`, as the user would see
  // it. `slice(4)` cuts `tag:` from the id, which leaves the name of the folder.
  const shown = (): Sibling[] => {
    const { root } = atOnce(buildNavigationTree(document))
    const parent = findTreeNode([root], isNested ? 'tag:all' : 'section:apis')!
    return parent.children!.map(({ id, metadata }) =>
      metadata?.kind === 'tag' ? id.slice(4) : { path: metadata!.path!, method: 'get' },
    )
  }
  // Every drag starts from the document that the last one left, so orders given earlier pile up
  // and have to make room for later ones.
  for (let drag = 0; drag < 60; drag++) {
    const siblingOrder = shown()
    // Takes one sibling out and puts it back elsewhere, possibly where it was. The list then holds
    // the wanted order, with the moved one in it, as both drag functions are given it.
    const [moved] = siblingOrder.splice(Math.floor(random() * siblingOrder.length), 1)
    siblingOrder.splice(Math.floor(random() * siblingOrder.length), 0, moved!)
    const parent = isNested ? 'all' : null
    document =
      typeof moved === 'string'
        ? dragFolder(document, { name: moved, parent, siblingOrder })
        : dragOperation(document, { ref: moved!, folder: parent, isReorder: true, siblingOrder })
    // Compares all siblings and not just the moved one, so a drag that shifts a neighbour fails
    // too.
    expect(shown()).toEqual(siblingOrder)
  }
})

test('a request that is put into a folder changes no other, and forgets its old place', () => {
  // Only the input has an `x-order`. The expected text is built from `shop`, which has none, so
  // the test fails if the old place survives the move.
  const placed = shop.replace('summary: Health\n', 'summary: Health\n      x-order: 3\n')
  const ref = { path: '/health', method: 'get' }
  const text = edit(placed, (document) => dragOperation(document, { ref, folder: 'admin' }))
  expect(text).toBe(
    shop
      .replace('parent: pets}\n', 'parent: pets}\n  - name: admin\n')
      .replace('summary: Health\n', 'tags:\n        - admin\n      summary: Health\n'),
  )
})

test('a request that is moved within its folder keeps its other folders', () => {
  const ref = { path: '/pets', method: 'post' }
  // `isReorder` keeps `admin` beside `pets`; the same call without it would be a move. As the only
  // sibling, the request gets the order 0.
  const text = edit(shop, (document) =>
    dragOperation(document, { ref, folder: 'pets', isReorder: true, siblingOrder: [ref] }),
  )
  expect(text).toContain('        - pets\n        - admin\n      x-order: 0\n')
})

test('a request that leaves its only folder has no list of them', () => {
  const ref = { path: '/pets', method: 'get' }
  // The whole `tags` member goes; an empty list is not left behind.
  expect(edit(shop, (document) => dragOperation(document, { ref, folder: null }))).toContain(
    'get: {summary: List}',
  )
})

test('a request that is moved to another of its folders leaves the first', () => {
  const ref = { path: '/pets', method: 'post' }
  // Without `from`, the target replaces the folders the request had. It was in `admin` already,
  // which is listed once.
  const text = edit(shop, (document) => dragOperation(document, { ref, folder: 'admin' }))
  expect(text).toContain('    post:\n      tags:\n        - admin\n  /health')
})

test('a request leaves the folder that it is dragged from, and stays in its others', () => {
  const ref = { path: '/pets', method: 'post' }
  // `from` limits the move to one folder: only `pets` is taken away, whatever else the request is
  // in.
  const drag = (folder: string | null) =>
    edit(shop, (document) => dragOperation(document, { ref, folder, from: 'pets' }))
  // `admin` is neither source nor target and stays, with the new folder behind it.
  expect(drag('new')).toContain('    post:\n      tags:\n        - admin\n        - new\n')
  // Source and target were both listed, so the target must not appear twice.
  expect(drag('admin'), 'where it is already').toContain('    post:\n      tags:\n        - admin\n  /health')
  expect(drag(null)).toContain('    post:\n      tags:\n        - admin\n  /health')
})

test('before 3.2, folders nest by an extension, with or without groups of tags', () => {
  const old = 'openapi: 3.0.3\ntags:\n  - name: pets\npaths: {}\n'
  const nest = (document: OpenApiDocument) => createFolder(document, { name: 'cats', parent: 'pets' })
  const nested = edit(old, nest)
  // Version 3.0 has no `parent` for tags, so the nesting is written as `x-parent`, and the new
  // folder stands right after its parent.
  expect(nested).toBe(old.replace('- name: pets\n', '- name: pets\n  - name: cats\n    x-parent: pets\n'))
  const groups = 'x-tagGroups:\n  - name: Shop\n    tags: [pets]\n'
  // With groups, the new folder is also listed in the group of its parent, besides having its
  // `x-parent`.
  expect(edit(old + groups, nest)).toBe(nested + groups.replace('[pets]', '[pets, cats]'))
  // Both texts must look alike in the navigator, whether groups exist or not.
  for (const text of [nested, edit(old + groups, nest)]) {
    const { root } = atOnce(buildNavigationTree(parseSpecCached(text)))
    expect(findTreeNode([root], 'tag:pets')!.children!.map(({ name }) => name)).toEqual(['cats'])
  }
  expect(edit(nested, (document) => moveFolder(document, 'cats', null))).toBe(
    nested.replace('    x-parent: pets\n', ''),
  )
  // Somebody has raised the version by hand.
  const raised = nested.replace('3.0.3', '3.2.0').replace('paths', '  - name: zoo\npaths')
  for (const [parent, line] of [
    ['zoo', '    parent: zoo\n'],
    [null, ''],
  ] as const)
    expect(edit(raised, (document) => moveFolder(document, 'cats', parent))).toBe(
      raised.replace('    x-parent: pets\n', line),
    )
})

test('folders of grouped tags stay in their groups', () => {
  // `pets` and `admin` lie in different groups, so the results show which group a name ends up in.
  // `dogs` is in none.
  const groups = 'x-tagGroups:\n  - name: Shop\n    tags: [pets]\n  - name: Staff\n    tags: [admin]\n'
  // A group lists folders by name, so a rename has to reach it as well.
  const renamed = edit(shop + groups, (document) => renameFolder(document, 'pets', 'animals'))
  expect(renamed).toContain('tags: [animals]\n  - name: Staff')
  // `cats` is new and joins the group of `pets`, the folder that the request came from.
  const moved = edit(shop + groups, (document) =>
    moveOperationToFolder(document, { path: '/pets', method: 'get' }, 'cats'),
  )
  expect(moved).toContain('tags: [pets, cats]\n  - name: Staff')
  // `admin` has a group already and isn't added to `Shop`. `cats` stays listed there although its
  // request has left.
  const again = edit(moved, (document) =>
    moveOperationToFolder(document, { path: '/pets', method: 'get' }, 'admin'),
  )
  expect(again, 'it is listed already').toContain('tags: [pets, cats]\n  - name: Staff\n    tags: [admin]\n')
  // A new folder at the root has no parent whose group it could join; here it goes into the last
  // group.
  const made = edit(shop + groups, (document) => createFolder(document, { name: 'cats' }))
  expect(made, 'it would be shown nowhere').toContain('tags: [admin, cats]')
})

test('a deleted folder between two others leaves the inner one in the outer, and its groups', () => {
  const text = `openapi: 3.2.0
tags:
  - name: shop
  - {name: pets, parent: shop}
  - {name: dogs, parent: pets}
x-tagGroups:
  - name: All
    tags: [shop, pets, dogs]
paths: {}
`
  // `dogs` moves up to `shop`, the parent of the deleted folder, and doesn't fall to the root. The
  // deleted name also leaves the group.
  expect(edit(text, (document) => deleteFolder(document, 'pets'))).toBe(
    text
      .replace('  - {name: pets, parent: shop}\n', '')
      .replace('parent: pets', 'parent: shop')
      .replace('[shop, pets, dogs]', '[shop, dogs]'),
  )
})

// `shop` nests `dogs` in `pets`, which makes the move of `pets` into `dogs` a circle. A name of
// blanks counts as empty.
test.each<[string, (document: OpenApiDocument) => OpenApiDocument]>([
  ['Folder name is required.', (shop) => createFolder(shop, { name: ' ' })],
  ['Folder "dogs" already exists.', (shop) => createFolder(shop, { name: 'dogs' })],
  ['Parent folder "cats" does not exist.', (shop) => createFolder(shop, { name: 'a', parent: 'cats' })],
  ['Folder "dogs" already exists.', (shop) => renameFolder(shop, 'pets', 'dogs')],
  ['Folder "cats" does not exist.', (shop) => deleteFolder(shop, 'cats')],
  ['Folder "cats" does not exist.', (shop) => renameFolder(shop, 'cats', 'lions')],
  ['Cannot move a folder into its own descendant.', (shop) => moveFolder(shop, 'pets', 'dogs')],
  ['A folder cannot be its own parent.', (shop) => moveFolder(shop, 'pets', 'pets')],
  [
    'Operation no longer exists.',
    (shop) => moveOperationToFolder(shop, { path: '/gone', method: 'get' }, 'pets'),
  ],
])('refuses: %s', (message, step) => {
  // Given a string, `toThrow` looks for it within the message, so the rows may hold just a part of
  // it.
  expect(() => edit(shop, step)).toThrow(message)
})

test('a folder that also holds operations of another file is neither split by a new name nor half deleted', async () => {
  // The webhooks are cut out so that `paths` is the last member; only then does the line added at
  // the end become a path.
  const text = `${shop}  /cats: {$ref: cats.yaml}\n`.replace(
    'webhooks:\n  sold:\n    post: {tags: [pets]}\n',
    '',
  )
  const document = parseSpecCached(text) as OpenApiDocument
  // The function stands in for reading the file: it gives one operation tagged `pets`, which makes
  // that folder span two files.
  const files = await readReferredFiles(['cats.yaml'], 'api.yaml', async () => ({ get: { tags: ['pets'] } }))
  atOnce(readWhole(document, files))
  // These steps get the very object that `readWhole` was given. Renaming here would leave the old
  // name in `cats.yaml`, so both steps refuse before changing anything.
  expect(() => renameFolder(document, 'pets', 'animals')).toThrow('stand in another file')
  expect(() => deleteFolder(document, 'pets')).toThrow('Take them out of it there first')
  // The other file doesn't use `admin`, so this folder can be renamed as usual.
  const renamed = renameFolder(document, 'admin', 'staff')
  expect(renamed.paths!['/pets']).toMatchObject({ post: { tags: ['pets', 'staff'] } })
})

test('an operation that is dropped where it lies keeps its place', () => {
  const get = { tags: ['cats'], 'x-order': 2 }
  const document = { tags: [{ name: 'cats' }], paths: { '/pets': { get } } } as unknown as OpenApiDocument
  // A move to another folder would drop `x-order`; the target is the folder it has, so the 2
  // stays.
  expect(moveOperationToFolder(document, { path: '/pets', method: 'get' }, 'cats')).toEqual(document)
})

test('a folder that is dropped where it lies keeps its place among the others', () => {
  const tags = [
    { name: 'pets', 'x-order': 2 },
    { name: 'dogs', parent: 'pets', 'x-order': 5 },
  ]
  const document = { openapi: '3.2.0', tags, paths: {} } as unknown as OpenApiDocument
  // The parent is compared without the blanks around it, so this counts as no move.
  expect(moveFolder(document, 'dogs', ' pets ')).toEqual(document)
  expect(moveFolder(document, 'pets', null)).toEqual(document)
  // Here the parent does change, so `x-order` goes along with `parent`: the number 5 only meant
  // something among the old siblings.
  expect(moveFolder(document, 'dogs', null).tags).toEqual([tags[0], { name: 'dogs' }])
})
