/*
 * Checks which route path, if any, is read from a regular expression's source text, slashes and
 * flags included.
 */
import { expect, test } from 'vitest'
import { pathOfPattern } from './pattern-path'

// A named group uses up no number, so `(\w+)` after `(?<from>\w+)` is still `:0`. Its condition is
// dropped because `\w+` allows nearly anything, while `\d+` is kept.
test.each([
  [String.raw`/^\/files\/(\d+)$/`, String.raw`/files/:0(\d+)`],
  [String.raw`/^\/(@[\w\-.]+\/[^\/]+)\/-\/(.+\.tgz)\/?$/`, String.raw`/:0(@[\w\-.]+/[^/]+)/-/:1(.+\.tgz)`],
  [String.raw`/^\/commits\/(?<from>\w+)(?:\.\.(\w+))?$/i`, '/commits/:from(){..:0()}'],
  [String.raw`/^\/static\/.*/`, '/static/*'],
  [String.raw`/^\/remove\/(\w+)\/((.+?)(?:\/(.+))?)$/`, '/remove/:0()/:1()'],
  [String.raw`/^\/shops\/[a-z][a-z0-9]+(\/.*)?$/`, '/shops/*'],
  [String.raw`/^\/reset.*/`, '/reset'],
  ['/^\\/main.js$/', '/main.js'],
  // These are more than one path, or no whole one.
  [String.raw`/^\/(?:a|b)$/`, undefined],
  ['/.*fly$/', undefined],
  [String.raw`/^\/(?!api).*/`, undefined],
])('%s is the path %s', (pattern, path) => {
  expect(pathOfPattern(pattern)).toBe(path)
})
