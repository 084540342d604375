// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { RecordStore } from '../../documents/records/record-store'
import { moveReviews } from './move-reviews'

/**
 * Mirrors the five places that reviewsIn takes apart: prompt, root, one it skips, revision and
 * language.
 */
const review = (revision: string) => JSON.stringify(['Be strict', '/shop', 1, revision, 'en'])
const state = (id: string) => ({ status: 'done', judged: '', findings: [{ id }] })
/**
 * Some entries don't fit on purpose, the state 'odd', the id 7 and the marks 3: none of them may
 * reach the records, nor stop their neighbours from moving.
 */
const old = {
  'korrindal.review.sessions.v1': [
    [review('r1'), { files: { 'a.ts': state('1'), 'b.ts': 'odd' } }],
    [review('r2'), { files: { 'a.ts': state('2') } }],
  ],
  'korrindal.review.decisions.v1': [
    [review('r1'), { chosen: ['1'], dispositions: { 1: 'dismissed' } }],
    [review('r2'), { chosen: ['2', 7], dispositions: { 2: 'pending' }, reports: ['sent'] }],
  ],
  'korrindal.review.read:/shop': { 'a.ts': '', 'b.ts': 3 },
}

test('reviews of an earlier version move to the records, and stay where they are until those have them', async () => {
  for (const [key, value] of Object.entries(old)) localStorage.setItem(key, JSON.stringify(value))
  localStorage.setItem('other', 'x')
  const bring = vi.fn(async (_: ReadonlyMap<string, unknown>) => {})
  const move = () => moveReviews(localStorage, { bring } as Partial<RecordStore> as RecordStore)
  // The first call fails, so all three old keys must still be there beside 'other', which makes
  // four.
  bring.mockRejectedValueOnce(new Error('The disk is full.'))
  await expect(move()).rejects.toThrow('full')
  expect(localStorage).toHaveLength(4)

  await move()
  const kept = { prompt: 'Be strict', language: 'en' }
  // Both revisions meet in one record per project: states and dispositions add up, while chosen
  // comes from r2 alone.
  expect(Object.fromEntries(bring.mock.lastCall![0])).toEqual({
    'project:%2Fshop/reviewed/a.ts': [
      { ...state('1'), ...kept },
      { ...state('2'), ...kept },
    ],
    'project:%2Fshop/decided': {
      chosen: ['2'],
      dispositions: { 1: 'dismissed', 2: 'pending' },
      reports: ['sent'],
      given: { r1: ['1'], r2: ['2'] },
    },
    'project:%2Fshop/read/a.ts': [''],
  })
  expect(Object.keys(localStorage)).toEqual(['other'])
  await move()
  // The third move finds no old key and returns before it calls bring, so the count stays at two.
  expect(bring).toHaveBeenCalledTimes(2)
})
