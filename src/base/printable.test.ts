import { expect, test } from 'vitest'
import { printable } from './printable'

test('what a stranger wrote leaves a terminal alone', () => {
  expect(printable('\x1b[31mred\x1b[0m \x1b]0;title\x07a\rb\x9b2Jc\u202ed\n\tend')).toBe('red ab2Jcd\n\tend')
})
