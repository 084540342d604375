/*
 * Checks which `path()`-style addresses `pathsOfPattern` gives for regular expressions, and that
 * extreme patterns stay within bounds.
 */
import { expect, test } from 'vitest'
import { pathsOfPattern } from './django-patterns'

test.each([
  [String.raw`^users/(?P<id>\d+)/$`, ['users/<int:id>/']],
  [String.raw`^book/(?P<id>\d+)(.json)?/?$`, ['book/<int:id>/']],
  ['^connect/create?$', ['connect/create']],
  ['^(?P<version>(v2))/hosts/', ['v2/hosts/']],
  ['^reports/(?P<state>open|closed)?/?$', ['reports//', 'reports/<state>/']],
  ['^hosts/((?P<host>[^/]+)/)?apps$', ['hosts/apps', 'hosts/<host>/apps']],
  ['^user/(shelf|books)/', ['user/<part>/']],
  ['^(?:a|b(?:c|d))/x$', ['a/x', 'bc/x', 'bd/x']],
  [String.raw`^\.well-known/(?!acme)(?P<rest>[^/]+(?:/[^/]+)*)$`, ['.well-known/<rest>']],
  ['files/<path:rest>', ['files/<path:rest>']],
])('%s means %j', (pattern, paths) => {
  expect(pathsOfPattern(pattern)).toEqual(paths)
})

// Each `(?:a|b)` doubles the addresses, 1, 2, 4, 8; a further doubling would exceed the limit, so
// later groups add only their first way. Unclosed brackets collapse into one variable.
test('a pattern that nobody can read comes to its end', () => {
  expect(pathsOfPattern('('.repeat(2000)).length).toBe(1)
  expect(pathsOfPattern('(?:a|b)'.repeat(200)).length).toBeLessThanOrEqual(8)
})
