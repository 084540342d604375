/*
 * Checks how evidence and unapproved changes add up to one verdict, and how the same kind of
 * evidence is counted and timed. The `evidence` builder starts each item at the epoch, so the
 * seconds passed to it are its duration.
 */
import { expect, test } from 'vitest'
import type { Evidence } from './records'
import { evidenceMetrics, verdictOf } from './verdict'

const evidence = (status: Evidence['status'], verification = 'verified', seconds = 1): Evidence => ({
  id: `${status} ${verification}`,
  kind: 'test',
  title: 'Tests',
  command: 'npm',
  exitCode: 0,
  stdout: '',
  stderr: '',
  status,
  verification,
  reproducible: true,
  startedAt: new Date(0).toISOString(),
  ...(status !== 'running' && { finishedAt: new Date(seconds * 1000).toISOString() }),
})
const lockfile = { path: 'go.sum', kind: 'lockfile', detail: '' } as const

test.each([
  ['pass', [evidence('pass')]],
  ['partial', [evidence('pass'), evidence('pass', 'unverified')]],
  ['partial', [evidence('pass'), evidence('running')]],
  ['inconclusive', [evidence('pass', 'unverified')]],
  ['inconclusive', [evidence('running')]],
  ['inconclusive', []],
  ['fail', [evidence('pass'), evidence('fail')]],
  ['fail', [evidence('error', 'unverified'), evidence('pass')]],
])('%s is what %j prove', (status, found) => {
  expect(verdictOf(found, [])).toMatchObject({ status, evidenceIds: found.map(({ id }) => id) })
  // The same evidence once more with one drifting file, which has to outweigh even a full pass.
  expect(verdictOf(found, [lockfile]), 'nobody has approved the rest').toMatchObject({
    status: 'fail',
    driftIds: ['go.sum'],
  })
})

test('what could not be run counts among the failures, and what still runs takes no time', () => {
  // The durations are 4, 2 and the default 1 second, 7000 ms in all. One failure and one error
  // among four items, the running one included, give the rate of 0.5.
  const found = [evidence('pass', 'verified', 4), evidence('fail', 'verified', 2), evidence('error')]
  expect(evidenceMetrics([...found, evidence('running')])).toEqual({
    total: 4,
    passed: 1,
    failed: 1,
    errored: 1,
    failureRate: 0.5,
    totalDurationMs: 7000,
    slowestDurationMs: 4000,
  })
  expect(evidenceMetrics([])).toMatchObject({ total: 0, failureRate: 0, slowestDurationMs: 0 })
})
