/*
 * Checks how codeRows lays out a change in each view and layout, and that the helpers working on
 * its rows find blocks, matches, single lines and the reader's place again. The first three tests
 * compare the same two texts, so their expected indexes can be followed by hand from the constants
 * below. The last test builds a snapshot instead and checks which names of a line become links.
 */
import { expect, test } from 'vitest'
import { change, entry, snapshotOf } from '../model/test/records'
import { blockStarts, codeRows, matchingRows, showsLine } from './code-rows'
import { linksOfLine } from './symbol-target'
import { placeNow } from './use-held-line'

const before = 'one\ntwo = 1\nthree = 1\nfour = 1\nfive\nsix\n'
const after = 'one\nnew\nfive\nsix\nseven\n'
const edited = change('a.ts', before, after)

/**
 * Writes a paired row as 'left | right', with nothing on the side that is missing, and any other
 * row as its bare text.
 */
const shown = (rows: ReturnType<typeof codeRows>) =>
  rows.map(({ left, right, text }) => (left || right ? `${left?.text ?? ''} | ${right?.text ?? ''}` : text))

test('a file shows all its lines, only what has changed, or both versions beside each other', () => {
  const full = codeRows(edited, after, 'full', 'unified')
  expect(shown(full)).toEqual(['one', 'two = 1', 'three = 1', 'four = 1', 'new', 'five', 'six', 'seven'])
  expect(blockStarts(full)).toEqual([1, 7])
  const changes = codeRows(edited, after, 'changes', 'split')
  // Three deletions meet one addition and are paired by position, so 'new' stands beside the first
  // and the other two have an empty right side.
  expect(shown(changes)).toEqual(['two = 1 | new', 'three = 1 | ', 'four = 1 | ', ' | seven'])
  expect(blockStarts(changes)).toEqual([0, 3])
  // The source view ignores both the change and the layout: these are the five lines of the new
  // text.
  expect(codeRows(edited, after, 'source', 'split')).toHaveLength(5)
  const noted = codeRows(edited, after, 'changes', 'unified', [{ side: 'old', line: 5 }])
  expect(shown(noted).slice(-2)).toEqual(['five', 'seven'])
  // Nothing has changed: what else could be shown?
  expect(shown(codeRows(undefined, 'x\ny\n', 'changes', 'unified'))).toEqual(['x', 'y'])
})

test('matches and findings stand at the version that they belong to', () => {
  const split = codeRows(edited, after, 'full', 'split')
  // The text of row 1 is that of its right side, 'new', so the match is found through the left
  // side.
  expect(matchingRows(split, 'TWO')).toEqual([1])
  expect(split.findIndex((row) => showsLine(row, 'old', 2))).toBe(1)
  expect(split.findIndex((row) => showsLine(row, 'new', 3))).toBe(4)
  const unified = codeRows(edited, after, 'full', 'unified')
  expect(unified.findIndex((row) => showsLine(row, 'old', 2))).toBe(1)
  expect(unified.findIndex((row) => showsLine(row, 'new', 2))).toBe(4)
})

test('whoever reads a file stays at the line when somebody writes above it', () => {
  const rowsOf = (after: string) => codeRows(change('a.ts', before, after), after, 'full', 'unified')
  const at = (text: string, edited: string) => {
    const [then, now] = [rowsOf(after), rowsOf(edited)]
    return now[
      placeNow(
        then,
        now,
        then.findIndex((row) => row.text === text),
      )
    ]!.text
  }
  expect(at('six', `more\nmore\n${after}`)).toBe('six')
  expect(at('six', after.replace('new\n', ''))).toBe('six')
  expect(at('one', `${after}more\n`)).toBe('one')
  // Here the line being read was itself rewritten, and the place passes to the line that took its
  // position.
  expect(at('seven', after.replace('seven', 'edited'))).toBe('edited')
})

test('a name leads to the one definition that it means, and to none where there are several', () => {
  const use = "import { load as read, twice } from './lib'\nread(twice)\n"
  const reference = (name: string, column: number) => ({ name, line: 2, endLine: 2, column })
  // 'read' is the local name of 'load', which has one definition. 'twice' is bound too but defined
  // two times, and 'gone' has no binding, so neither gets a link.
  const snapshot = snapshotOf(
    {
      'use.ts': use,
      'lib.ts': `export const x = 1\n${'export function load() {\n'}${'  x\n'.repeat(98)}}\n`,
    },
    {
      'use.ts': entry({
        references: [reference('read', 0), reference('twice', 5), reference('gone', 0)],
        bindings: [
          { local: 'read', imported: 'load', specifier: './lib' },
          { local: 'twice', imported: 'twice', specifier: './lib' },
        ],
      }),
      'lib.ts': entry({
        symbols: [
          { name: 'load', line: 2, endLine: 101 },
          { name: 'twice', line: 1 },
          { name: 'twice', line: 2 },
        ],
      }),
    },
  )
  const links = linksOfLine(snapshot, 'use.ts', 2, 'read(twice)')
  expect(links).toMatchObject([{ column: 0, target: { name: 'read', path: 'lib.ts', line: 2 } }])
  // The definition runs over 100 lines, from 2 to 101, but the target carries no more than 40 of
  // them.
  expect(links[0]!.target.content.split('\n')).toHaveLength(40)
})
