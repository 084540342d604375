/*
 * Checks that marks on the lines of one change find their lines again after the file was edited.
 * Most tests build two changes from the same `before`, mark every changed line of the first, carry
 * the marks over with `followLines`, and look at what is still open or at where a single line
 * went. Fixed tables cover the known cases, and two seeded random tests cover edits that nobody
 * wrote down.
 */
import { expect, test } from 'vitest'
import { randomSequence } from '../../base/test/random-sequence'
import { followLines } from './follow-lines'
import { changedLines, isMarked, withMarks } from './line-marks'
import type { FileChange, Side } from './records'
import { change, lines } from './test/records'

/**
 * Empty marks make `withMarks` start from the plain signs of the change, so exactly its changed
 * lines get marked.
 */
const everyLine = (of: FileChange) => withMarks('', of, changedLines(of))

/** Where a marked line of one state is in another; undefined for one that is no change any more. */
const linesNow = (first: FileChange, second: FileChange) => (side: Side, line: number) => {
  const found = followLines(everyLine(first), second).lineNow(side, line)
  return found.is === 'there' ? found.line : undefined
}

/** The changed lines that nobody has dealt with, as git would write them. */
function openLines(marks: string, of: FileChange): string[] {
  // Line numbers begin at 1 on both sides, hence the `line - 1` when the text is looked up.
  const texts = { old: of.before.split('\n'), new: of.after.split('\n') }
  return Array.from(changedLines(of))
    .filter(({ side, line }) => !isMarked(marks, of, side, line))
    .map(({ side, line }) => `${side === 'old' ? '-' : '+'}${texts[side][line - 1]}`)
}

/**
 * Two twins differ only in their first line, so the lines inside can be told apart only by where
 * they stand.
 */
const twin = (name: string, body: string) => `function ${name}() {\n  start()\n  ${body}\n  end()\n}\n`

// Everything between `before` and `then` is marked, and `open` lists what has no mark once the
// file reads `now`. A line that has gone leaves nothing to show, so its neighbours open instead:
// without "b", "a" and "c" do. With new line ends "B" keeps its mark, as prints ignore the "\r",
// but "a" now differs from `before` and was never marked.
test.each<[string, before: string, then: string, now: string, open: string[]]>([
  ['an edit in a new file', '', 'a\nb\nc\n', 'a\nB\nc\n', ['+B']],
  ['lines above', 'x\ny\n', 'x\nY\n', 'new\nx\nY\n', ['+new']],
  ['nothing', 'x\n', 'y\n', 'y\n', []],
  [
    'the first of two twins',
    twin('a', 'old()') + twin('b', 'old()'),
    twin('a', 'bad()') + twin('b', 'bad()'),
    twin('a', 'good()') + twin('b', 'bad()'),
    ['+  good()'],
  ],
  [
    'a third twin before them',
    '',
    twin('a', 'bad()') + twin('b', 'bad()'),
    twin('c', 'bad()') + twin('a', 'bad()') + twin('b', 'bad()'),
    twin('c', 'bad()')
      .trimEnd()
      .split('\n')
      .map((line) => `+${line}`),
  ],
  // What no line can tell is told by the nearest.
  ['a last line that ends now', '', 'a\nb', 'a\nb\n', ['+a']],
  ['a line that has gone', '', 'a\nb\nc\nd\n', 'a\nc\nd\n', ['+a', '+c']],
  ['a line that has moved', '', 'a\nb\nc\nd\n', 'b\na\nc\nd\n', ['+b', '+a', '+c']],
  ['a change that was taken back', 'a\nb\nc\n', 'A\nb\nnew\nc\n', 'A\nb\nc\n', ['+A']],
  ['a deletion that was taken back', 'a\nb\nc\n', 'A\nc\n', 'A\nb\nc\n', ['+A']],
  ['another kind of line ends', 'a\nb\n', 'a\nB\n', 'a\r\nB\r\n', ['-a', '+a\r']],
])('%s leaves the other lines as they were judged', (_, before, then, now, open) => {
  const [first, second] = [change('a', before, then), change('a', before, now)]
  const { marks } = followLines(everyLine(first), second)
  expect(openLines(marks, second)).toEqual(open)
  // Who takes it back finds everything.
  expect(openLines(followLines(everyLine(first), first).marks, first)).toEqual([])
})

test('however a file is edited, a line is found exactly where it has gone', () => {
  let seed = 11
  const random = (below: number) => {
    // The product stays below 2^53, so the sequence is exact and the same in each run.
    seed = (seed * 48271) % 2147483647
    return seed % below
  }
  const textOf = (all: readonly { text: string }[]) => all.map(({ text }) => `${text}\n`).join('')
  for (let round = 0; round < 300; round++) {
    // Functions that differ in nothing but their names.
    const then = Array.from({ length: 12 }, (_, name) =>
      ['open', 'work()', 'done()', '}'].map((text, at) => ({ text: at ? text : `${text} ${name}`, id: {} })),
    ).flat()
    // About one line in twelve is touched: half of these are replaced, the others get a new line
    // above them.
    const now = then.flatMap((line) =>
      random(12)
        ? [line]
        : random(2)
          ? [{ text: `edited ${random(1e6)}`, id: {} }]
          : [{ text: `new ${random(1e6)}`, id: {} }, line],
    )
    const [first, second] = [change('a', '', textOf(then)), change('a', '', textOf(now))]
    const lineNow = linesNow(first, second)
    // `indexOf` compares objects, not texts, so each of the twelve equal "work()" lines has its
    // own true place. A replaced line gives -1, which becomes 0 and then undefined.
    const expected = then.map((line) => now.indexOf(line) + 1 || undefined)
    expect(then.map((_, index) => lineNow('new', index + 1))).toEqual(expected)
  }
})

test('whatever changes in a file, not all of it stays read', () => {
  const random = randomSequence(5)
  const textOf = (all: readonly string[]) => all.map((line) => `${line}\n`).join('')
  // Few different lines, so that they stand for each other in many ways.
  const line = () => 'abc}'[Math.floor(random() * 4)]!
  // Of ten lines about eight stay, one goes and one gets another line before it.
  const edited = (all: readonly string[]) =>
    all.flatMap((one) => (random() < 0.8 ? [one] : random() < 0.5 ? [] : [line(), one]))
  for (let round = 0; round < 2000; round++) {
    const before = Array.from({ length: random() * 12 }, line)
    const then = edited(before)
    // One round in five starts again from `before`, as if the first change had been dropped for
    // another.
    const now = edited(random() < 0.2 ? before : then)
    const [first, second] = [then, now].map((after) => change('a', textOf(before), textOf(after)))
    const open = openLines(followLines(everyLine(first!), second!).marks, second!)
    // Nothing can be open where the text is the same or no change is left; in all other cases at
    // least one line must be.
    const isSame = textOf(then) === textOf(now) || second!.hunks.length === 0
    // The three texts are on both sides only so that a failure shows them.
    expect([before, then, now, open.length > 0]).toEqual([before, then, now, !isSame])
  }
})

test('a block between equal lines keeps its marks when it is seen elsewhere', () => {
  const before = '}\n\nlast\n'
  const first = change('a', before, '}\n\nnew {\n}\n\nlast\n')
  // The same text, with the block said to begin one line higher.
  const [hunk] = first.hunks
  const shifted = {
    ...first,
    hunks: [{ ...hunk!, oldStart: hunk!.oldStart - 1, newStart: hunk!.newStart - 1 }],
  }
  expect(openLines(followLines(everyLine(first), shifted).marks, shifted)).toEqual([])
})

const block = (name: string, length: number) =>
  `${name} {\n${lines(length, (line) => `  ${name} ${line}`)}}\n`

test('a line that is only compared with another one now keeps its place and its mark', () => {
  const [a, b] = [block('a', 5), block('b', 6)]
  const first = change('f', a + b, b + a)
  // Block a has 7 lines and b has 8, so b stays and a is what moves.
  expect(first.hunks[0]).toMatchObject({ oldStart: 1, oldCount: 7 })
  // The longer one stays and the shorter one is said to have moved, until somebody shortens the longer one.
  const shorter = b.replace(/ {2}b [1-4]\n/g, '')
  // With four lines left, b is now the shorter one: a stays, and its old lines are no longer part
  // of any hunk.
  const second = change('f', a + b, shorter + a)
  expect(second.hunks[0]).toMatchObject({ oldStart: 0, oldCount: 0 })
  const { marks } = followLines(everyLine(first), second)
  expect(linesNow(first, second)('old', 3)).toBe(3)
  expect(openLines(followLines(marks, first).marks, first)).toEqual(['+a {'])
  // What was taken back is settled.
  const third = change('f', `${a}x\n`, `${a}y\n`)
  // Here a was deleted and not moved, so its return undoes the change and its lines have no place
  // to report.
  expect(linesNow(change('f', `${a}x\n`, 'y\n'), third)('old', 3)).toBeUndefined()
})

test.each([
  ['a function behind another one', block('a', 4) + block('b', 9), block('b', 9) + block('a', 4), 3, 14],
  [
    'a function that is like another one',
    `${twin('a', 'x()')}\n${twin('b', 'x()')}\nlast\n`,
    `${twin('b', 'x()')}\nlast\n\n${twin('a', 'x()')}`,
    3,
    11,
  ],
  ['a comment before its copy', '/*\ntext\n*/\n\nx\n', '/*\ntext\n*/\n\n/* new\ntext\n*/\n\nx\n', 2, 2],
  ['a line among others', 'c\na\nb\n', 'a\nb\nc\n', 1, 3],
])('marks go along with %s', (_, then, now, line, place) => {
  const first = change('f', '', then)
  expect(linesNow(first, change('f', '', now))('new', line)).toBe(place)
})

// 7919 shares no factor with 30,000, so the second row has each number once, in mixed order. Every
// other line is then edited, which accounts for 15,000 open lines. The last argument of the test
// is its time limit in milliseconds.
test.each([
  ['edited in many places', (line: number) => line, 15_000],
  ['sorted and edited', (line: number) => (line * 7919) % 30_000, 15_001],
])(
  'a long file that was %s is followed in good time',
  (_, numberOf, open) => {
    const first = change(
      'a',
      '',
      lines(30_000, (line) => `line ${numberOf(line)}`),
    )
    const second = change(
      'a',
      '',
      lines(30_000, (line) => (line % 2 ? `line ${line}` : `edited ${line}`)),
    )
    expect(openLines(followLines(everyLine(first), second).marks, second)).toHaveLength(open)
  },
  30_000,
)
