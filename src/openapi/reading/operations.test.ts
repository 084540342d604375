/*
 * Checks how operations are found and edited when a path only refers to the item that holds them.
 * The documents are parsed from text, read through operationsOf and findOperation, and changed
 * through the edit functions, whose results are compared with the text or with the expected error.
 * The cases cover shared items, references in a circle, inherited parameters and servers, and
 * items in another file.
 */
import { expect, test } from 'vitest'
import { atOnce } from '../../base/steps'
import type { OpenApiDocument } from '../document'
import { deletePart } from '../edit/delete-part'
import { moveOperationToFolder, renameFolder } from '../edit/folders'
import { moveOperation } from '../move-operation'
import { buildNavigationTree } from '../navigation/build-navigation-tree'
import { formatOperationRef } from '../operation-ref'
import { parseSpecCached } from '../parse-spec'
import { replaceOperation, replaceOperationInText } from '../replace-operation'
import { updateSpecText } from '../update-spec'
import { findOperation, operationParameters, operationServers, operationsOf } from './operations'

/**
 * GET stands only in the shared item, while POST stands in both: the path's own is met first and
 * hides the other.
 */
const text = `openapi: 3.1.0
paths:
  /pets:
    $ref: '#/components/pathItems/Pets'
    post: {summary: Own}
components:
  pathItems:
    Pets:
      get: # shared
        tags: [pets]
      post: {summary: Hidden}
`
const document = parseSpecCached(text) as OpenApiDocument
const read = { path: '/pets', method: 'GET' }

test('operations behind the reference of a path are listed, and change where they stand', () => {
  const [apis] = atOnce(buildNavigationTree(document)).root.children!
  const [pets, own] = apis!.children!
  expect([pets!.children![0]!.name, own!.name]).toEqual(['GET /pets', 'Own'])
  const { pointer } = pets!.children![0]!.metadata!

  // Each entry holds an edited text, then the piece of the original that should differ and what
  // should replace it. Since the rest must match, the comment beside get has to survive the first
  // three edits, and the path must keep its reference.
  const edits: [string, string, string][] = [
    [
      replaceOperationInText(text, '/pets', 'get', { tags: ['pets'], deprecated: true }),
      '[pets]',
      '[pets]\n        deprecated: true',
    ],
    [updateSpecText(text, renameFolder(document, 'pets', 'cats')), '[pets]', '[cats]'],
    [updateSpecText(text, moveOperationToFolder(document, read, 'cats')), '[pets]', '[cats]'],
    [updateSpecText(text, deletePart(document, pointer!)), '      get: # shared\n        tags: [pets]\n', ''],
  ]
  for (const [edited, before, after] of edits) expect(edited).toContain(text.replace(before, after))
})

test('an operation that two paths share is not deleted from both', () => {
  const shared = text.replace(
    'components:',
    "  /animals:\n    $ref: '#/components/pathItems/Pets'\ncomponents:",
  )
  const both = parseSpecCached(shared) as OpenApiDocument
  // GET stands in the item that both paths refer to, so deleting it for one would take it from the
  // other. POST below is written at /pets itself and can go.
  expect(() => deletePart(both, '/paths/%2Fpets/get')).toThrow('/pets, /animals share')
  expect(deletePart(both, '/paths/%2Fpets/post').paths!['/pets']).not.toHaveProperty('post')
})

/**
 * The items of /round refer to each other, so reading must stop once it meets an item again.
 */
const shop = parseSpecCached(`openapi: 3.1.0
servers: [{url: https://shop.example}]
paths:
  /pets/{id}:
    $ref: '#/components/pathItems/Pet'
    parameters: [{name: trace, in: header}]
    post: {servers: [{url: https://own.example}]}
    put: {$ref: '#/components/x-operations/Put'}
  /round:
    $ref: '#/components/pathItems/Round'
components:
  parameters:
    Id: {name: id, in: path, required: true}
  pathItems:
    Pet:
      parameters: [{$ref: '#/components/parameters/Id'}, {name: trace, in: header, description: Hidden}]
      servers: [{url: https://pets.example}]
      get:
        parameters: [{name: limit, in: query}, {name: id, in: path, description: Chip}, {$ref: 'other.yaml#/Gone'}, {in: query}]
    Round:
      $ref: '#/paths/~1round'
      delete: {servers: []}
  x-operations:
    Put: {summary: Elsewhere}
`) as OpenApiDocument

test('an operation has what its path says, wherever that stands', () => {
  const read = operationsOf(shop).map((found) => ({
    ref: formatOperationRef(found.method, found.path),
    parameters: operationParameters(shop, found).map(
      ({ name, description, $ref }) => description ?? name ?? $ref,
    ),
    servers: operationServers(shop, found).map(({ url }) => url),
  }))
  // For GET, the shared item is merged first and gives id and trace; the path's own trace then
  // replaces the hidden one, and the operation's id replaces the first, both keeping their
  // position. Next come limit and the reference that leads nowhere, while the parameter without a
  // name is dropped. DELETE has an empty list of servers, which counts as none, so it falls back
  // to the document's.
  expect(read).toEqual([
    { ref: 'PUT /pets/{id}', parameters: ['id', 'trace'], servers: ['https://pets.example'] },
    { ref: 'POST /pets/{id}', parameters: ['id', 'trace'], servers: ['https://own.example'] },
    {
      ref: 'GET /pets/{id}',
      parameters: ['Chip', 'trace', 'limit', 'other.yaml#/Gone'],
      servers: ['https://pets.example'],
    },
    { ref: 'DELETE /round', parameters: [], servers: ['https://shop.example'] },
  ])
  expect(findOperation(shop, { path: '/pets/{id}', method: 'PUT' })?.operation.summary).toBe('Elsewhere')
})

test('an operation of another file is not changed from here, and nobody calls it gone', () => {
  // The file is not joined here, so no operation can be found below the path, though one may well
  // exist.
  const split = { paths: { '/pets': { $ref: './pets.yaml' } } } as OpenApiDocument
  const edits = [
    () => replaceOperation(split, read, {}),
    () => moveOperation(split, read, read, {}),
    () => moveOperationToFolder(split, read, 'cats'),
    () => deletePart(split, '/paths/%2Fpets/get'),
  ]
  for (const edit of edits) expect(edit).toThrow('This operation stands in another file.')
})
