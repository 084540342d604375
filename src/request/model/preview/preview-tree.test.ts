/*
 * Runs the reader and its tree from outside, through questions alone. One part takes the sample
 * answers, works out their values by separate means, and checks that a search finds them and a
 * copy returns them unchanged. The other tests check folds, places of rows and the limits on rows
 * and depth. A reader keeps its text, folds and last query between calls, so the order of the
 * looks within a test matters.
 */
import { load } from 'js-yaml'
import { expect, test } from 'vitest'
import { type PreviewReader, previewReader } from './preview-reader'
import type { PreviewQuestion } from './preview-tree'
import { answers } from './test/answers'

/**
 * Fields given in the question replace the defaults. The view is taken for granted, so the reader
 * must already hold a text that has nodes.
 */
const look = (reader: PreviewReader, question: Partial<PreviewQuestion> = {}) =>
  reader({ question: { from: 0, to: 40, query: '', ...question } }).view!

/**
 * Hands over the text once; later looks leave the source out and so meet the same tree with its
 * folds as they were left.
 */
const open = (text: string) => {
  const reader = previewReader()
  reader({ source: { text }, question: { from: 0, to: 0, query: '' } })
  return reader
}

/** What a body holds, by a way of its own: texts and numbers as they were written. */
function valuesOf(type: string, body: string): string[] {
  if (type.endsWith('xml')) {
    // The ampersand comes last: done first, it would turn "&amp;lt;" into "&lt;" and then wrongly
    // into "<".
    const plain = (text: string) =>
      text.replaceAll('&lt;', '<').replaceAll('&#65;', 'A').replaceAll('&amp;', '&')
    // CDATA is collected and then cut out, because its content may hold signs that the pattern for
    // plain texts would take for markup.
    const cdata = [...body.matchAll(/<!\[CDATA\[(.*?)\]\]>/gs)].map((found) => found[1]!)
    const texts = [...body.replace(/<!\[CDATA\[.*?\]\]>/gs, '').matchAll(/>([^<]+)</g)].map(
      (found) => found[1]!,
    )
    return [...cdata, ...texts.map(plain)]
  }
  const values: string[] = []
  const collect = (value: unknown) => {
    // Null is an object to typeof, so the second check sends it on to be collected as "null".
    // Empty lists and objects add nothing.
    if (typeof value === 'object' && value) for (const member of Object.values(value)) collect(member)
    else values.push(String(value))
  }
  // Numbers after a key are put in quotes before loading, or 1.10 would come back as 1.1.
  if (type.endsWith('yaml')) collect(load(body.replace(/(?<=: )[\d.]+$/gm, '"$&"')))
  else {
    // Strings match first and stay as they are, so digits inside them are not touched. Bare
    // numbers become strings: 9007199254740993 would otherwise be rounded to 9007199254740992.
    const asTexts = body.replace(/"[^"\\]*(?:\\.[^"\\]*)*"|-?\d[\d.eE+-]*/g, (token) =>
      token.startsWith('"') ? token : `"${token}"`,
    )
    collect(JSON.parse(asTexts.replace('\uFEFF', '')))
  }
  return values
}

test.each(answers.filter(([, { type }]) => /json|xml|yaml/.test(type)))(
  '%s: each value is found, and copied as it was received',
  (_, { type, body }) => {
    const reader = open(body)
    // Among thousands a short one is found by its name.
    const shortest = body.length > 1_000_000 ? 8 : body.length > 5000 ? 5 : 1
    const values = valuesOf(type, body).filter((value) => value.trim().length >= shortest)
    // Without a value to look for, the loop below would pass without testing anything.
    expect(values.length, body.slice(0, 40)).toBeGreaterThan(0)
    // Of thousands alike those at the edges, and some on the way.
    const most = body.length > 1_000_000 ? 3 : 20
    // Of 15,000 values with most at 20, each 750th is tried, and the last one too. Of seven values
    // the step is 1, so all are tried.
    const every = Math.max(1, Math.floor(values.length / most))
    for (const value of values.filter((_, place) => place % every === 0 || place === values.length - 1)) {
      // Somebody types its end, which lies far behind what is shown.
      const query = value.trim().slice(-60)
      const { matches } = look(reader, { query })
      const copies = new Set<string>()
      // Other nodes can match the same end of a text, so the matches are walked until one copies
      // as the whole value, up to 60 of them.
      for (let match = 0; match < Math.min(matches, 60); match++) {
        const { active } = look(reader, { query, step: { match } })
        // Copying looks the id up among the rows, so the step to the match has to come first: it
        // opens the branches above. The row itself shows only part of a long value, but the copy
        // is whole.
        copies.add(look(reader, { query, copy: [active!.row.id] }).copied![0]!)
        if (copies.has(value)) break
      }
      expect(copies, `${value.length} characters, ${matches} matches`).toContain(value)
    }
  },
)

test('a branch is read when it is opened, and the next answer opens as this one was left', () => {
  const body = JSON.stringify(Array.from({ length: 3000 }, (_, id) => ({ id, list: [id, id] })))
  const reader = open(body)
  // Each of the 3000 items stands for five nodes: itself, id, list and the two entries of list.
  // Only the items have rows as yet.
  expect(look(reader)).toMatchObject({ length: 3000, count: 15_000, isCut: false })
  // Opening the last item adds rows for its id and its list, hence 3002; the list stays closed.
  const { rows, length, folds } = look(reader, { step: { toggle: '/root/2999' } })
  expect(length).toBe(3002)
  expect(rows[0]).toMatchObject({ label: '0', isItem: true, contents: [['keys', 2]] })

  const next = previewReader()
  const question = { from: 2998, to: 3002, query: '' }
  const { view } = next({ source: { text: body }, folds, question })
  expect(view!.rows.slice(-3).map(({ path }) => path)).toEqual([
    'root[2999]',
    'root[2999].id',
    'root[2999].list',
  ])

  expect(look(reader, { step: { open: true } }).length).toBe(15_000)
  // Seven items of five rows come before item 7, which stands at 35. Its id, its list and the
  // first entry follow, so list[1] is at 39.
  const { active } = look(reader, { step: { show: '/root/7/list/1' } })
  expect(active).toMatchObject({ at: 7 * 5 + 4, row: { path: 'root[7].list[1]', value: '7' } })
  expect(look(reader, { step: { open: false }, active: '/root/7' }).active?.at).toBe(7)
})

test('more rows than a table can have end in a mark, and what lies behind is found all the same', () => {
  // The list alone has 1,200,001 entries. The rows stop at a million, and the mark behind them
  // makes 1,000,001.
  const reader = open(`{"many":[${'1,'.repeat(1_200_000)}1],"last":{"word":"found"}}`)
  const all = look(reader, { step: { open: true } })
  expect(all).toMatchObject({ length: 1_000_001, isCut: true })
  // With everything open the match has no row. Going to it closes all but the branches above it,
  // and so the table is no longer cut.
  const { active, isCut } = look(reader, { query: 'found', step: { match: 0 } })
  expect([active?.row.path, isCut]).toEqual(['root.last.word', false])
})

test('a body that nests or repeats itself for ever ends somewhere', () => {
  const depth = 100_000
  for (const text of ['['.repeat(depth) + ']'.repeat(depth), '<a>'.repeat(depth) + '</a>'.repeat(depth)]) {
    // The mark is looked for in the last row given, so the window has to reach past the greatest
    // depth that is read.
    const all = look(open(text), { step: { open: true }, from: 0, to: 300 })
    expect(all.rows.at(-1)).toMatchObject({ kind: 'truncated', value: '[Max depth reached]' })
  }
})
