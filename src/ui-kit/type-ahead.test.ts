// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { findTyped, useTypedText } from './type-ahead'

const names = ['Books', 'gists', 'git', 'gitignore', 'issues', 'time-zone', 'time']

// The walk starts at "issues" and wraps around: "ggg" passes gists and git before gitignore.
// "time" stops at time-zone until the whole name matches.
test.each([
  ['git', 'git'],
  ['giti', 'gitignore'],
  ['b', 'Books'],
  ['ggg', 'gitignore'],
  ['gx', 'gists'],
  ['time', 'time'],
])('typing "%s" leads to %s', (typed, expected) => {
  const { current: typedText } = renderHook(useTypedText).result
  let at = 4
  for (const key of typed) {
    const text = typedText(new KeyboardEvent('keydown', { key }))!
    // "gx" matches nothing, so the place that "g" found stays.
    at = findTyped(text, names, (name) => name, at) ?? at
  }
  expect(names[at]).toBe(expected)
})
