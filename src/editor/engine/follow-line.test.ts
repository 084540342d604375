/*
 * Checks that a cursor keeps its place when YAML is formatted; the bar marks it in the input and
 * is put back where it was followed to.
 */
import { expect, test } from 'vitest'
import { followLine } from './follow-line'
import { formatYaml } from './yaml/format'

test.each([
  ['a:\n    b:   1|\nc: 1', 'a:\n  b: 1|\nc: 1'],
  ['a: { x: 1 }\nb:\n    c: 1\nd:\n    c: |1', 'a:\n  x: 1\nb:\n  c: 1\nd:\n  c: |1'],
  ['a: { |x: 1 }', undefined],
])('the cursor stays in its line: %j', (marked, expected) => {
  const offset = marked.indexOf('|')
  const text = marked.replace('|', '')
  const above = marked.slice(0, offset).split('\n')
  const formatted = formatYaml(text)
  const place = followLine(text, formatted, { line: above.length, column: above.at(-1)!.length + 1 })
  const lines = formatted.split('\n')
  const line = place && lines[place.line - 1]!
  // In the first case column 11 becomes 9, past the six characters of `  b: 1`; `slice` tolerates
  // that and the bar lands at the line's end.
  if (place && line)
    lines[place.line - 1] = `${line.slice(0, place.column - 1)}|${line.slice(place.column - 1)}`
  expect(place && lines.join('\n')).toBe(expected)
})
