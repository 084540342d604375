// @vitest-environment jsdom
import { expect, test } from 'vitest'
import type { ReviewFinding } from '../model/findings'
import { changedLines, withMarks } from '../model/line-marks'
import { change, snapshotOf, workspaceOf } from '../model/test/records'
import { useReviewProgressStore } from '../progress/progress-store'
import { reviewRecords } from '../progress/review-records'
import { ProgressWriter } from './progress-writer'

test('what a model was asked for is kept, also where a line counts as judged meanwhile', () => {
  const edited = change('a.ts', '', 'same\nsame\n')
  const workspace = workspaceOf(snapshotOf({}), [edited])
  const finding = (line: number) =>
    ({ id: `id ${line}`, path: 'a.ts', side: 'new', line, title: 'Breaks' }) as ReviewFinding
  const judged = withMarks('', edited, changedLines(edited))
  useReviewProgressStore.setState({
    files: { 'a.ts': { status: 'running', completed: 1, total: 2, judged, findings: [finding(1)] } },
  })
  const batch = [{ path: 'a.ts', side: 'new', from: 1, to: 2, hunk: 0 }] as const
  // The same workspace serves as the one asked about and the one on view, so the answer is taken
  // as it stands, without being carried over to an edited change.
  new ProgressWriter(() => true).complete([...batch], [finding(1), finding(2)], workspace, workspace)
  expect(useReviewProgressStore.getState().files['a.ts']!.findings).toEqual([finding(1), finding(2)])
})

test('a review that begins keeps nothing of the files that it has yet to read', () => {
  const files = ['a.ts', 'b.ts'].map((path) => change(path, '', 'new\n'))
  useReviewProgressStore.setState({ root: '/shop', language: 'en', files: {} })
  // One open line per file makes ceil(1 / 300) = 1 batch, and with none completed the total is 1.
  new ProgressWriter(() => true).plan(workspaceOf(snapshotOf({}), files))
  expect(useReviewProgressStore.getState().files).toMatchObject({
    'a.ts': { total: 1 },
    'b.ts': { total: 1 },
  })
  expect(reviewRecords('/shop', 'reviewed').size).toBe(0)
})
