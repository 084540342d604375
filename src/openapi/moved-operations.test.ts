/*
 * Checks which operations `movedOperations` finds again at new places, by taking marks from one
 * set of paths and looking for them in another.
 */
import { expect, test } from 'vitest'
import { atOnce } from '../base/steps'
import type { OpenApiDocument } from './document'
import { markOf, movedOperations } from './moved-operations'
import { findOperation, operationsOf } from './reading/operations'

const get = (operation: object) => ({ get: operation })
const plain = get({ responses: {} })

/** Where each operation of the first document is in the second. */
function moves(before: object, after: object) {
  const [old, now] = [before, after].map((paths) => ({ paths }) as OpenApiDocument) as [
    OpenApiDocument,
    OpenApiDocument,
  ]
  // The places come from the same document, so each has a mark.
  const marks = operationsOf(old).map((place) => markOf(old, place)!)
  // Places that the old document had too are no candidates, so an equal neighbour is not mistaken
  // for a moved operation.
  const moved = atOnce(movedOperations(marks, now, (place) => findOperation(old, place) !== undefined))
  return moved.map(([from, to]) => `${from.path} ${to.path}`)
}

// In the first case all three operations say the same, and the common end of the paths decides:
// `/pets` shares one part with `/v1/pets` and none with `/v1/pets/{id}`. In the last both
// candidates share none, so neither is chosen.
test.each<[string, object, object, string[]]>([
  [
    'paths with a new beginning',
    { '/pets': plain, '/pets/{id}': plain, '/shops': plain },
    { '/v1/pets': plain, '/v1/pets/{id}': plain, '/v1/shops': plain },
    ['/pets /v1/pets', '/pets/{id} /v1/pets/{id}', '/shops /v1/shops'],
  ],
  [
    'another text under the same id',
    { '/a': get({ operationId: 'a', summary: 'A' }) },
    { '/b': get({ summary: 'B' }), '/c': get({ operationId: 'a' }) },
    ['/a /c'],
  ],
  [
    'a letter that is being typed',
    { '/pets': plain, '/x': plain },
    { '/pet': plain, '/x': plain },
    ['/pets /pet'],
  ],
  [
    'an operation that is gone, beside one that says the same',
    { '/a': plain, '/b': plain },
    { '/b': plain },
    [],
  ],
  ['two that it may be', { '/a': plain }, { '/b': plain, '/c': plain }, []],
])('%s', (_, before, after, expected) => {
  expect(moves(before, after)).toEqual(expected)
})
