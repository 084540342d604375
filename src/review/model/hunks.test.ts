/*
 * Tests how two texts are cut into hunks, and what builds on that: counting lines, aligning rows,
 * marking changed words and recognizing renamed files. Besides fixed examples, generated texts are
 * rebuilt from their hunks, and a large file has to be compared within a limit of processor time.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../base/test/processor-time'
import { alignHunkRows, pairHunkRows } from './aligned-rows'
import { hunksOf } from './hunks'
import { lineInHunk, splitLines } from './lines'
import type { Hunk } from './records'
import { withRenames } from './renames'
import { change, lines } from './test/records'
import { wordDiff } from './word-diff'

const placesOf = (before: string, after: string) =>
  hunksOf(before, after).map(({ oldStart, oldCount, newStart, newCount }) => [
    oldStart,
    oldCount,
    newStart,
    newCount,
  ])

test.each([
  ['a\nb\nc\n', 'a\nB\nc\n', [[2, 1, 2, 1]]],
  ['a\nc\n', 'a\nb\nc\n', [[1, 0, 2, 1]]],
  ['a\nb\nc\n', 'a\nc\n', [[2, 1, 1, 0]]],
  ['', 'a\nb\n', [[0, 0, 1, 2]]],
  ['a\nb\n', '', [[1, 2, 0, 0]]],
  ['a\nb', 'a\nb\n', [[2, 1, 2, 1]]],
  ['a\n\n', 'a\n', [[2, 1, 1, 0]]],
  ['a\r\nb\r\n', 'a\nb\r\n', [[1, 1, 1, 1]]],
  ['a\n', 'a\n', []],
])('%j to %j', (before, after, hunks) => {
  expect(placesOf(before, after)).toEqual(hunks)
})

test('a new function is shown from its first line, not from the end of its neighbour', () => {
  const one = (name: string) => `function ${name}() {\n  return 1\n}\n\n`
  expect(placesOf(one('a') + one('c'), one('a') + one('b') + one('c'))).toEqual([[4, 0, 5, 4]])
})

/** What the hunks say, applied to the old text. */
function applied(before: string, after: string, hunks: Hunk[]): string {
  const [old, now] = [before.split('\n'), after.split('\n')]
  const result: string[] = []
  let at = 0
  for (const { oldStart, oldCount, newStart, newCount } of hunks) {
    // Turns the start into an index from zero. For an insertion the start already names the last
    // line to copy, so [1, 0, 2, 1] copies one old line first, where subtracting 1 would copy
    // none.
    const start = oldCount ? oldStart - 1 : oldStart
    result.push(
      ...old.slice(at, start),
      ...(newCount ? now.slice(newStart - 1, newStart - 1 + newCount) : []),
    )
    at = start + oldCount
  }
  return [...result, ...old.slice(at)].join('\n')
}

test('whatever was edited, the hunks lead from one text to the other', () => {
  // The fixed seed yields the same 400 rounds on every run, so a failure can be repeated.
  let seed = 7
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % below
  }
  for (let round = 0; round < 400; round++) {
    // Few different lines, so that they stand for each other in many ways.
    const before = Array.from({ length: random(30) }, () => 'abc}'[random(4)]!)
    // About three of four lines stay as they are; the others are dropped or get a random line in
    // front.
    const after = before.flatMap((line) => (random(4) ? [line] : random(2) ? [] : ['abc}'[random(4)]!, line]))
    const [old, now] = [before, after].map((all) => all.map((line) => `${line}\n`).join('')) as [
      string,
      string,
    ]
    const hunks = hunksOf(old, now)
    expect(applied(old, now, hunks)).toBe(now)
    expect(new Set(hunks.map(({ id }) => id)).size).toBe(hunks.length)
  }
})

test('a file of 20,000 lines that was mostly written anew is compared in good time', () => {
  const before = lines(20_000, (line) => `value ${line % 7} of ${line}`)
  const after = lines(20_000, (line) => (line % 3 ? `value ${line % 7} of ${line}` : `other ${line}`))
  // Every third line differs and stands between equal ones, so each makes a hunk of its own:
  // 20,000 / 3, rounded down.
  const compare = () => expect(hunksOf(before, after)).toHaveLength(6666)
  expect(processorTime(compare)).toBeLessThan(3000)
})

test('a hunk keeps its name when lines are added above it', () => {
  const ids = (before: string, after: string) => hunksOf(before, after).map(({ id }) => id)
  const [only] = ids('a\nb\nc\n', 'a\nB\nc\n')
  // The first hunk is now the added line, so the edit of b is the second.
  expect(ids('a\nb\nc\n', 'new\na\nB\nc\n')[1]).toBe(only)
})

test('lines are counted as an editor counts them', () => {
  expect([splitLines(''), splitLines('a\nb\n'), splitLines('a\n\n'), splitLines('a\r\nb')]).toEqual([
    [],
    ['a', 'b'],
    ['a', ''],
    ['a\r', 'b'],
  ])
  const edited = change('a', 'a\nb\nc\n', 'a\nc\n')
  expect([1, 2, 3].map((line) => lineInHunk(edited, 'old', line))).toEqual([false, true, false])
  expect(lineInHunk(edited, 'new', 1)).toBe(false)
})

test('an edited line stands below its old version, with the words that changed', () => {
  const before = 'start()\nconst limit = 5\nend()\n'
  const after = 'start()\nconst limit = readLimit(user)\nend()\n'
  // Emphasis gives offsets into the text, the end excluded: 'const limit = ' has 14 characters, so
  // '5' is [14, 15] and 'readLimit(user)' is [14, 29].
  expect(alignHunkRows(change('a.ts', before, after))).toEqual([
    { old: 1, current: 1, text: 'start()', kind: 'same' },
    { old: 2, text: 'const limit = 5', kind: 'delete', block: 0, emphasis: [[14, 15]] },
    { current: 2, text: 'const limit = readLimit(user)', kind: 'add', block: 0, emphasis: [[14, 29]] },
    { old: 3, current: 3, text: 'end()', kind: 'same' },
  ])
  const row = (kind: 'delete' | 'add') => (text: string) => ({ kind, text })
  // Rows with nothing in common are not interleaved: all deleted ones stay before the added ones.
  const unlike = pairHunkRows(['a', 'b', 'c'].map(row('delete')), ['x', 'y'].map(row('add')))
  expect(unlike.map(({ text }) => text).join('')).toBe('abcxy')
  expect(wordDiff('a b', 'a  b')).toEqual({ old: [[1, 2]], current: [[1, 3]] })
})

test('a file that got another name is one change, with what was edited; a copy beside it is new', () => {
  const text = lines(6)
  const edited = text.replace('line 3', 'another')
  // Both new files resemble the old one, but new.ts differs from it in one line and copy.ts in
  // two, so the closer one takes over the name.
  const changes = [
    change('old.ts', text, ''),
    change('copy.ts', '', edited.replace('line 4', 'another, too')),
    change('new.ts', '', edited),
    change('other.ts', '', 'x\n'),
  ]
  const shown = withRenames(changes).map(({ path, status, from, hunks }) => [
    path,
    status,
    from,
    hunks.length,
  ])
  expect(shown).toEqual([
    ['copy.ts', 'added', undefined, 1],
    ['new.ts', 'renamed', 'old.ts', 1],
    ['other.ts', 'added', undefined, 1],
  ])
})
