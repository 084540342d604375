/*
 * Checks that a word counts as a text's own in an enum, a property name or prose, but not as a
 * password's value or inside "unavailable".
 */
import { expect, test } from 'vitest'
import { saysByItself } from './says-word'

test.each([
  ['status: { enum: [sold, available] }', true],
  ['"enum":["sold","available"]', true],
  ['description: available means new', true],
  ['properties:\n  available: { type: boolean }', true],
  ['summary: Find what is available.', true],
  ['password: { type: string, example: available }', false],
  ['"password": "available"', false],
  ['summary: unavailable', false],
])('%s says "available" by itself: %s', (text, says) => {
  expect(saysByItself(text, 'available')).toBe(says)
})
