import { expect, test } from 'vitest'
import { appliedDiffs, type DocumentRevision, recordRevision } from './document-revisions'

const step = (cardId: string, kind: DocumentRevision['kind'], texts: Partial<DocumentRevision> = {}) => ({
  ...{ revisionId: '', version: 1, timestamp: 1 },
  ...{ cardId, kind },
  ...texts,
})

test('a change can be shown while it stands and the text before it is known', () => {
  const diffs = appliedDiffs([
    step('no base', 'apply', { snapshot: '1' }),
    step('again', 'apply', { beforeSnapshot: '1', snapshot: '2', summary: 'First' }),
    step('taken back', 'apply', { beforeSnapshot: '2', snapshot: '3' }),
    step('taken back', 'revert', { snapshot: '2' }),
    step('rejected', 'reject'),
    step('again', 'apply', { snapshot: '4' }),
  ])
  expect(Object.fromEntries(diffs)).toEqual({
    again: { base: '2', result: '4', ops: [], summary: 'Applied change' },
  })
})

test('the history keeps its newest steps, as long as they are not too large', () => {
  let revisions: DocumentRevision[] = []
  const record = (texts: Partial<DocumentRevision>) => {
    revisions = recordRevision(revisions, { version: 1, kind: 'apply', ...texts })
    return revisions.length
  }
  for (let count = 0; count < 26; count++) record({ summary: '', ops: [], snapshot: '' })
  expect([revisions.length, revisions[0]!.parentId]).toEqual([25, null])
  expect(revisions[1]).toMatchObject({ parentId: revisions[0]!.revisionId, snapshot: '' })
  expect(revisions[1]).not.toHaveProperty('summary')
  expect(revisions[1]).not.toHaveProperty('ops')
  const large = { snapshot: 'x'.repeat(800_000), beforeSnapshot: 'x'.repeat(800_000) }
  expect([record(large), record(large), record({ cardId: 'small' })]).toEqual([1, 1, 1])
})
