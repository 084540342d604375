/*
 * Checks what reading a specification yields and refuses: YAML is held to values that JSON knows,
 * hostile nesting fails quickly, and errors fit on one line.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../base/test/processor-time'
import { parseSpecCached } from './parse-spec'

test('YAML gives what JSON can hold', () => {
  // The date and `yes` stay text, and the merge key is resolved into ordinary members.
  expect(
    parseSpecCached('version: 2024-01-31\nbase: &base {a: 1}\nboth:\n  <<: *base\n  200: yes\n'),
  ).toEqual({ version: '2024-01-31', base: { a: 1 }, both: { a: 1, 200: 'yes' } })
  expect(parseSpecCached('')).toBeUndefined()
  expect(parseSpecCached('# Nothing yet')).toBeUndefined()
})

/**
 * Each level names the one before nine times, so thirty short lines stand for 9^29 copies of "ha"
 * at the last level.
 */
const laughs = Array.from({ length: 30 }, (_, level) => {
  const items = level === 0 ? 'ha' : Array(9).fill(`*a${level - 1}`)
  return `a${level}: &a${level} [${items}]`
})

// The brackets are balanced and thus valid JSON, while the unclosed braces can only be tried as
// YAML: the two depth limits report differently.
test.each([
  ['aliases that expand to gigabytes', laughs.join('\n'), /expand to too much data/],
  ['a list that contains itself', 'paths: &a [*a]', /contains itself/],
  ['deep brackets', '['.repeat(10_000) + ']'.repeat(10_000), /levels deep/],
  ['deep YAML', `x: ${'{a: '.repeat(10_000)}`, /nesting exceeded/],
  ['an unknown type', 'a: !!js/function "x"', /unknown tag/],
])('refuses %s at once', (_, text, message) => {
  const refuse = () => expect(() => parseSpecCached(text)).toThrow(message)
  expect(processorTime(refuse)).toBeLessThan(1000)
})

test('a member called __proto__ is a member', () => {
  for (const text of ['{"__proto__": {"polluted": true}}', '__proto__: {polluted: true}']) {
    const document = parseSpecCached(text)
    expect(Object.keys(document as object)).toEqual(['__proto__'])
    // Had the key set the prototype, `polluted` would be readable through it.
    expect((document as { polluted?: boolean }).polluted).toBeUndefined()
  }
})

test('says in one line what is wrong', () => {
  // The anchors make sure that the excerpt which the YAML parser appends is cut off.
  expect(() => parseSpecCached('info:\n  title: Pets\n  title: Cats\n')).toThrow(
    /^duplicated mapping key \(3:3\)$/,
  )
})
