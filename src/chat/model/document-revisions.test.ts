import { expect, test } from 'vitest'
import { appliedDiffs, type DocumentRevision } from './document-revisions'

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
