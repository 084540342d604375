/*
 * Checks that operations which a path takes over by `$ref` show up in the navigation, and that
 * edits reach the shared description instead of the path. One fixture goes through the tree
 * builder and several editing functions; the results are compared as text.
 */
import { expect, test } from 'vitest'
import { atOnce } from '../base/steps'
import type { OpenApiDocument } from './document'
import { deletePart } from './edit/delete-part'
import { moveOperationToFolder, renameFolder } from './edit/folders'
import { buildNavigationTree } from './navigation/build-navigation-tree'
import { parseSpecCached } from './parse-spec'
import { replaceOperationInText } from './replace-operation'
import { updateSpecText } from './update-spec'

/**
 * The path's own `post` comes before the shared one, so "Hidden" must not be listed.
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
  // The `get` has no summary and goes by its method and path; the untagged "Own" stands beside the
  // folder, not in it.
  expect([pets!.children![0]!.name, own!.name]).toEqual(['GET /pets', 'Own'])
  const { pointer } = pets!.children![0]!.metadata!

  // Each row holds the edited text, a fragment of the original and its replacement. Everything
  // else, the comment included, has to survive.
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
  // The first "components:" is the top-level key, because the `$ref` has a slash after the word.
  // So the second path lands at the end of `paths`.
  const shared = text.replace(
    'components:',
    "  /animals:\n    $ref: '#/components/pathItems/Pets'\ncomponents:",
  )
  const both = parseSpecCached(shared) as OpenApiDocument
  // Removing the shared `get` would take it from both paths, whereas `post` belongs to "/pets"
  // itself.
  expect(() => deletePart(both, '/paths/%2Fpets/get')).toThrow('/pets, /animals share')
  expect(deletePart(both, '/paths/%2Fpets/post').paths!['/pets']).not.toHaveProperty('post')
})
