/*
 * Runs `changedParts` on texts built from the same 100,000 lines: with scattered edits, as JSON in
 * a single line, and with every line but the last altered. The results must stay short and keep
 * the line numbers of the full texts.
 */
import { expect, test } from 'vitest'
import { changedParts } from './changed-parts'

const lines = Array.from({ length: 100_000 }, (_, index) => `line ${index + 1}`)
/**
 * Keys are line numbers from 1. `in` tells a line mapped to undefined, which is dropped, from one
 * that isn't mentioned.
 */
const withChanges = (changes: Record<number, string | undefined>) =>
  lines.flatMap((line, index) => (index + 1 in changes ? (changes[index + 1] ?? []) : [line])).join('\n')

test('of two long texts only what differs is shown, with its surroundings and line numbers', () => {
  const { original, modified } = changedParts(
    lines.join('\n'),
    withChanges({ 1: 'first', 50000: undefined, 50010: 'ten later', 100000: 'last\nand one more' }),
  )
  const shown = modified.text.split('\n')
  expect(shown).toHaveLength(modified.lineNumbers.length)
  expect(shown.slice(0, 3)).toEqual(['first', 'line 2', 'line 3'])
  expect(shown.slice(-2)).toEqual(['last', 'and one more'])
  // Four edits make three parts: only nine lines lie between 50000 and 50010, so their
  // surroundings touch and merge.
  expect(shown.filter((line) => line === '⋯')).toHaveLength(2)
  expect(shown.length).toBeLessThan(60)
  expect(modified.lineNumbers[shown.indexOf('ten later')]).toBe(50_009)
  expect(original.lineNumbers[original.text.split('\n').indexOf('line 50000')]).toBe(50_000)
  expect(modified.lineNumbers.at(-1)).toBe(100_000)
})

test('a text in one line is broken into readable ones', () => {
  const json = JSON.stringify(lines)
  const { original, modified } = changedParts(json, json.replace('line 50000"', 'changed"'))
  // A line of over 2000 characters is split behind its commas, so each entry stands alone.
  expect(original.text).toContain('\n"line 50000",\n')
  expect(modified.text).toContain('\n"changed",\n')
  expect(modified.text.length).toBeLessThan(3000)
})

test('texts without anything in common are cut', () => {
  const { original } = changedParts(lines.join('\n'), lines.join('!\n'))
  // No 100 characters match within reach, so one range spans nearly everything and is cut at
  // `longestExcerpt`.
  expect(original.text.length).toBe(200_000)
})
