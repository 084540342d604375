import { expect, test } from 'vitest'
import { appliedDiffs, type DocumentRevision, recordRevision, stepBetween } from './document-revisions'

const step = (cardId: string, kind: DocumentRevision['kind'], texts: Partial<DocumentRevision> = {}) => ({
  revisionId: '',
  version: 1,
  timestamp: 1,
  cardId,
  kind,
  ...texts,
})

const marked = (text: string) => ({ text, fingerprint: text.slice(0, 9) })

test('changes that stand are shown whole as far as the text leads back to them, else with the lines around', () => {
  const lines = Array.from({ length: 40 }, (_, index) => `line ${index}`)
  const texts = [lines, lines.with(20, 'A'), lines.with(20, 'A').with(0, 'B'), lines.with(0, 'C')].map(
    (each) => marked(each.join('\n')),
  )
  const change = (from: number, to: number) => ({ step: stepBetween(texts[from]!, texts[to]!) })
  const revisions = [
    step('first', 'apply', { ...change(0, 1), summary: 'First' }),
    step('taken back', 'apply', change(1, 2)),
    step('taken back', 'revert', change(2, 1)),
    step('rejected', 'reject'),
    step('last', 'apply', change(1, 2)),
  ]
  const textOf = (index: number) => texts[index]!.text
  const diffs = appliedDiffs(revisions, texts[2]!)
  expect([...diffs.keys()]).toEqual(['last', 'first'])
  expect(diffs.get('last')).toMatchObject({ base: textOf(1), result: textOf(2) })
  expect(diffs.get('first')).toEqual({ base: textOf(0), result: textOf(1), ops: [], summary: 'First' })
  const around = (line: string) => `line 17\nline 18\nline 19\n${line}\nline 21\nline 22\nline 23`
  expect(appliedDiffs(revisions, texts[3]!).get('first')).toMatchObject({
    base: around('line 20'),
    result: around('A'),
  })
})

test('the history keeps its newest steps, as long as they are not too large', () => {
  let revisions: DocumentRevision[] = []
  const record = (texts: Partial<DocumentRevision>) => {
    revisions = recordRevision(revisions, { version: 1, kind: 'apply', ...texts })
    return revisions.length
  }
  for (let count = 0; count < 26; count++) record({ summary: '', ops: [] })
  expect([revisions.length, revisions[0]!.parentId]).toEqual([25, null])
  expect(revisions[1]).toMatchObject({ parentId: revisions[0]!.revisionId })
  expect(revisions[1]).not.toHaveProperty('summary')
  expect(revisions[1]).not.toHaveProperty('ops')
  const large = { step: stepBetween(marked('x'.repeat(800_000)), marked('y'.repeat(800_000))) }
  expect([record(large), record(large), record({ cardId: 'small' })]).toEqual([1, 1, 1])
})
