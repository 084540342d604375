/*
 * Runs both tree builders to the end in one go and compares their results with literal outlines,
 * operation counts and warnings. The outline helper leaves out the root and indents its children
 * by depth, so one string list checks names, ids, order and nesting together. Most cases build
 * both trees from the same document, which shows where they differ: the navigator wraps everything
 * in sections, while the documentation puts tags at the top and untagged operations under "Other".
 */
import { expect, test } from 'vitest'
import { atOnce } from '../../base/steps'
import { type TreeNode, walkTree } from '../../base/tree'
import { parseSpecCached } from '../parse-spec'
import { buildDocsNavigationTree } from './build-docs-navigation-tree'
import { buildNavigationTree } from './build-navigation-tree'

/** One line a node: name and id, indented by depth. */
const outline = (root: TreeNode) =>
  [...walkTree(root.children ?? [])].map(
    ({ node, depth }) => `${'  '.repeat(depth - 1)}${node.name} <${node.id}>`,
  )

/**
 * The list operation names "pets" twice and has a blank tag, yet must appear once under Pets.
 * "shop" is used but not declared, and "empty" is declared but not used. The order 0 puts "Add a
 * pet" before its siblings that have no order. Only the boolean true hides an operation, so PUT
 * /health is hidden and DELETE /health, with the text "true", is not.
 */
const pets = {
  tags: [{ name: 'pets', 'x-displayName': 'Pets' }, { name: 'empty' }],
  paths: {
    '/pets': {
      get: { tags: ['pets', 'pets', ' '], operationId: 'list', responses: {} },
      post: { tags: ['shop', 'pets'], summary: ' Add a pet ', 'x-order': 0 },
      additionalOperations: { COPY: { tags: ['pets'] } },
    },
    '/health': {
      get: { operationId: 'health' },
      put: { 'x-internal': true },
      delete: { 'x-internal': 'true' },
    },
  },
  webhooks: { sold: { post: {} } },
  components: { schemas: { Zoo: {}, Ant: {}, Old: { 'x-korrindal-ignore': true } } },
}

test('a copied operation is a node of its own', () => {
  // The first operation keeps the id "a". The second finds it taken and falls back to method and
  // path, "get:/b", though both still show "a" as their name.
  const paths = { '/a': { get: { operationId: 'a' } }, '/b': { get: { operationId: 'a' } } }
  const { root } = atOnce(buildNavigationTree({ paths }))
  expect(outline(root)).toEqual(['APIs <section:apis>', '  a <op:root:a>', '  a <op:root:get:/b>'])
})

test('the navigator has a folder for each tag, and untagged operations beside them', () => {
  const { root, warnings } = atOnce(buildNavigationTree(pets))
  // The tag folders follow their indexes: pets 0, empty 1, shop 2. Operations without an order
  // come out by name, so "list" is last in Pets although the document has it first.
  expect(outline(root)).toEqual([
    'APIs <section:apis>',
    '  Pets <tag:pets>',
    '    Add a pet <op:pets:post:/pets>',
    '    COPY /pets <op:pets:copy:/pets>',
    '    list <op:pets:list>',
    '  empty <tag:empty>',
    '  shop <tag:shop>',
    '    Add a pet <op:shop:post:/pets>',
    '  DELETE /health <op:root:delete:/health>',
    '  health <op:root:health>',
    'Webhooks <section:webhooks>',
    '  POST sold <webhook:sold:post>',
    'Components <section:components>',
    '  Ant <schema:Ant>',
    '  Zoo <schema:Zoo>',
  ])
  expect(warnings).toEqual([])
  // COPY has neither summary nor operationId, so its name is made of method and path. The method
  // is in lower case, but the pointer keeps the key as the document writes it. toEqual passes over
  // keys that are undefined, such as order and summary here.
  expect(root.children![0]!.children![0]!.children![1]).toEqual({
    id: 'op:pets:copy:/pets',
    name: 'COPY /pets',
    metadata: {
      method: 'copy',
      path: '/pets',
      deprecated: false,
      pointer: '/paths/%2Fpets/additionalOperations/COPY',
      source: 'tag',
      kind: 'operation',
    },
  })
  const bare = atOnce(
    buildNavigationTree(pets, { showComponents: false, showWebhooks: false, showInternal: true }),
  )
  // With webhooks and components switched off, APIs is the one section left, and showInternal
  // brings back PUT /health.
  expect(bare.root.children).toHaveLength(1)
  expect(outline(bare.root)).toContain('  PUT /health <op:root:put:/health>')
})

test('the documentation counts operations and puts untagged ones last', () => {
  const { root } = atOnce(buildDocsNavigationTree(pets, { showComponents: true }))
  // The empty tag has no operations and no description, so it is dropped here, unlike in the
  // navigator. Components has an order one below that of Other and Webhooks, which share the
  // highest order and therefore come out by name.
  expect(outline(root)).toEqual([
    'Pets <tag:pets>',
    '  Add a pet <op:pets:post:/pets>',
    '  COPY /pets <op:pets:copy:/pets>',
    '  list <op:pets:list>',
    'shop <tag:shop>',
    '  Add a pet <op:shop:post:/pets>',
    'Components <section:components>',
    '  Ant <schema:Ant>',
    '  Zoo <schema:Zoo>',
    'Other <tag:Other>',
    '  DELETE /health <op:Other:delete:/health>',
    '  health <op:Other:health>',
    'Webhooks <section:webhooks>',
    '  POST sold <op:Webhooks:post:sold>',
  ])
  // The post operation counts in both Pets and shop, because it stands under each of its tags.
  // Schemas are no operations, so Components counts 0.
  expect(root.children!.map(({ metadata }) => metadata!.operationCount)).toEqual([3, 1, 0, 2, 1])
})

/**
 * Here "a" and "b" are each other's parent, "c" names a parent that does not exist, "b" is
 * declared twice, and "new" is used without being declared.
 */
const nested = {
  tags: [
    { name: 'a', parent: 'b' },
    { name: 'b', parent: 'a' },
    { name: 'c', parent: 'missing' },
    { name: 'b' },
  ],
  paths: { '/x': { get: { tags: ['b', 'new'] }, put: {} } },
}

test('tags nest under their parents, whatever is wrong with them', () => {
  const { root, warnings } = atOnce(buildNavigationTree(nested))
  expect(outline(root)).toEqual([
    'APIs <section:apis>',
    '  a <tag:a>',
    '    b <tag:b>',
    '      GET /x <op:b:get:/x>',
    '  c <tag:c>',
    '  new <tag:new>',
    '    GET /x <op:new:get:/x>',
    '  PUT /x <op:root:put:/x>',
  ])
  // The cycle is cut at "a", which becomes a root and keeps "b" below it. The second "b" adds
  // nothing, so its operation is listed once.
  expect(warnings).toEqual([
    'Duplicate tag "b" was ignored.',
    'Tag "c" references unknown parent "missing", treating as root.',
    'Circular tag reference detected at "a". Breaking cycle.',
  ])
  const docs = atOnce(buildDocsNavigationTree(nested))
  // Both builders share the folder code, so the warnings must be the same, in the same order.
  expect(docs.warnings).toEqual(warnings)
  expect(outline(docs.root).slice(-2)).toEqual(['Other <tag:Other>', '  PUT /x <op:Other:put:/x>'])
})

test('tag groups show only the tags that they list', () => {
  // No tag has a parent, so the groups decide the folders. The entry "text" is no object and has
  // no name, so it yields no group.
  const document = {
    ...pets,
    'x-tagGroups': [
      { name: 'Zoo', tags: ['pets', 'empty'], groups: [{ name: 'Inner', tags: ['shop'] }] },
      { name: 'Bare', tags: [] },
      'text',
    ],
  }
  // Inner comes before the tags of Zoo because a group takes its index as order, here 0, while
  // tags within a group have none and go by name.
  expect(
    outline(atOnce(buildNavigationTree(document, { showWebhooks: false, showComponents: false })).root),
  ).toEqual([
    'APIs <section:apis>',
    '  Zoo <tag-group:Zoo>',
    '    Inner <tag-group:Inner>',
    '      shop <tag:shop>',
    '        Add a pet <op:shop:post:/pets>',
    '    empty <tag:empty>',
    '    Pets <tag:pets>',
    '      Add a pet <op:pets:post:/pets>',
    '      COPY /pets <op:pets:copy:/pets>',
    '      list <op:pets:list>',
    '  Bare <tag-group:Bare>',
    '  DELETE /health <op:root:delete:/health>',
    '  health <op:root:health>',
  ])
  const docs = atOnce(buildDocsNavigationTree(document))
  // Zoo counts 4: three operations in Pets and one in shop, through Inner. Bare stays with 0,
  // since only plain tags are dropped for being empty.
  expect(docs.root.children!.map(({ name, metadata }) => [name, metadata!.operationCount])).toEqual([
    ['Zoo', 4],
    ['Bare', 0],
    ['Other', 2],
    ['Webhooks', 1],
  ])
})

test('a group list that contains itself, or too many groups, ends with a warning', () => {
  const groups: object[] = [{ name: 'Loop', tags: [] }]
  // The list now contains itself through "Again". Reading meets it a second time while it is still
  // open, stops there and warns once.
  groups.push({ name: 'Again', tags: [], groups })
  const truncated = 'Nested tag groups were truncated at a cycle or the 128-level limit.'
  expect(atOnce(buildNavigationTree({ 'x-tagGroups': groups })).warnings).toEqual([truncated])
  expect(atOnce(buildDocsNavigationTree({ 'x-tagGroups': groups })).warnings).toEqual([truncated])

  // One group more than the limit: the first 10,000 use it up, and the last one causes a single
  // warning.
  const many = Array.from({ length: 10_001 }, (_, index) => ({ name: `${index}`, tags: [] }))
  const { root, warnings } = atOnce(buildDocsNavigationTree({ 'x-tagGroups': many }))
  expect(root.children).toHaveLength(10_000)
  expect(warnings).toEqual(['Tag group limit (10,000) reached; remaining groups were omitted.'])
})

test('the documentation can list the details of an operation', () => {
  // The second parameter is a reference without a name, so the outline has no line for it. The 404
  // and default responses have no content and stand without children.
  const document = parseSpecCached(`
paths:
  /pets/{id}:
    get:
      summary: Pet
      parameters:
        - {name: id, in: path, required: true}
        - $ref: '#/components/parameters/Page'
      requestBody: {content: {text/plain: {}}}
      responses: {default: {}, '404': {description: None}, '200': {content: {application/json: {}}}}
`)
  const { root } = atOnce(buildDocsNavigationTree(document, { expandOperationDetails: true }))
  // Slashes and braces in the path are percent-encoded, so the whole path is one key of the
  // pointer. Each detail's id begins with this pointer.
  const pointer = '/paths/%2Fpets%2F%7Bid%7D/get'
  expect(outline(root)).toEqual([
    'Other <tag:Other>',
    '  Pet <op:Other:get:/pets/{id}>',
    `    Parameters <${pointer}/parameters>`,
    `      id <${pointer}/parameters/path%3Aid>`,
    `    Request Body <${pointer}/requestBody>`,
    `      text/plain <${pointer}/requestBody/content/text%2Fplain>`,
    `    Responses <${pointer}/responses>`,
    `      200 <${pointer}/responses/200>`,
    `        application/json <${pointer}/responses/200/content/application%2Fjson>`,
    `      404 <${pointer}/responses/404>`,
    `      default <${pointer}/responses/default>`,
  ])
})

test('what is no document gives an empty tree', () => {
  for (const build of [buildNavigationTree, buildDocsNavigationTree]) {
    // The check comes before any collecting, so null gives a root without children and one warning
    // instead of an exception.
    const { root, warnings } = atOnce(build(null))
    expect(root.children).toEqual([])
    expect(warnings).toEqual(['Document is null or not an object.'])
  }
})
