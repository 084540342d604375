/*
 * Checks that withWholeServers makes server addresses whole, by the address of the document, at
 * the top, in paths and in operations.
 */
import { expect, test } from 'vitest'
import { withWholeServers } from './at-address'

const address = 'https://api.example/docs/v2/openapi.json?x=1'

// Two steps up from /docs/v2/ lead to the root, so "../../v2/{tenant}" ends at /v2/{tenant} with
// its braces kept.
test.each([
  ['/v2', 'https://api.example/v2'],
  ['/', 'https://api.example'],
  ['../../v2/{tenant}', 'https://api.example/v2/{tenant}'],
  ['//other.example/a', 'https://other.example/a'],
  ['http://other.example/a', 'http://other.example/a'],
  ['{scheme}://other.example', '{scheme}://other.example'],
])('the server %s of a document at an address is %s', (url, whole) => {
  const servers = [{ url }]
  const document = withWholeServers({ servers, paths: { '/a': { servers, get: { servers } } } }, address)
  const same = [{ url: whole }]
  expect(document).toEqual({ servers: same, paths: { '/a': { servers: same, get: { servers: same } } } })
})

test('a document without servers is served by its own', () => {
  expect(withWholeServers({}, address).servers).toEqual([{ url: 'https://api.example' }])
})
