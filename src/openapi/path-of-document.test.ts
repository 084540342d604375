/*
 * Checks how called addresses turn into path templates when the document, an empty object, has no
 * paths to match. One table maps addresses to templates, the other lists addresses that must come
 * back unchanged.
 */
import { expect, test } from 'vitest'
import { pathOfDocument } from './path-of-document'

test('ids of every make become places of a path; words with a number in them stay', () => {
  // A second id in the same path becomes {id2}, so the places keep distinct names.
  const paths = {
    '/v1/customers/cus_9s6XKzkNRiz8i3/cards/card_1MvoiELkdIwHu7ix': '/v1/customers/{id}/cards/{id2}',
    '/users/01ARZ3NDEKTSV4RRFFQ69G5FAV': '/users/{id}',
    '/users/ann@shop.test/posts': '/users/{id}/posts',
    '/videos/dQw4w9WgXcQ': '/videos/{id}',
    '/issues/ABC-123': '/issues/{id}',
    '/hook/XQxh3k2Lm9pQ8rT7uV6wX5yZ': '/hook/{id}',
  }
  const words = [
    ...['/services/v2/list', '/api/v1beta1/getUserByIdV2', '/songs/top10', '/2015-03-31/functions'],
    ...['/accounts/oauth2/token', '/pets/findByStatus', '/files/report-2024.pdf'],
  ]
  const read = (path: string) => pathOfDocument({}, path)
  expect(Object.keys(paths).map(read)).toEqual(Object.values(paths))
  expect(words.map(read)).toEqual(words)
})
