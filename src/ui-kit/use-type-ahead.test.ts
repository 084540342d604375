// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useTypeAhead } from './use-type-ahead'

const names = ['Books', 'gists', 'git', 'gitignore', 'issues']

test.each([
  ['git', 'git'],
  ['giti', 'gitignore'],
  ['b', 'Books'],
  ['ggg', 'gitignore'],
  ['gx', 'gists'],
])('typing "%s" leads to %s', (typed, expected) => {
  const { current: find } = renderHook(useTypeAhead).result
  // Begins at 'issues', so 'ggg' wraps round and steps through 1, 2 and 3. 'gx' finds 'gists',
  // then nothing, and stays there.
  let at = 4
  for (const letter of typed) at = find(letter, names, at) ?? at
  expect(names[at]).toBe(expected)
})
