import { expect, test } from 'vitest'
import { createRunState, reduceRunState } from './run-state'
import type { ReportStep } from './scenario-report'
import { statusOf, summaryOf } from './sum-up'

test.each([
  [['passed', 'passed'], 'passed', 100],
  [['passed', 'failed'], 'failed', 50],
  [['passed', 'error'], 'failed', 50],
  [['passed', 'refused'], 'failed', 50],
  [['passed', 'unchecked'], 'passed', 50],
  [['passed', 'skipped'], 'passed', 50],
  [['skipped', 'skipped'], 'failed', 0],
  [[], 'failed', 0],
] as const)('a run of %j has %s', (statuses, outcome, passRate) => {
  const steps = statuses.map((status, index) => ({ index, ref: 'GET /a', name: 'a', status }) as ReportStep)
  const summary = summaryOf(steps, 5)
  expect(statusOf(summary)).toBe(outcome)
  expect(summary).toMatchObject({ total: statuses.length, passRate })
  const { passed, failed, errors, skipped, refused = 0, unchecked = 0 } = summary
  expect(passed + failed + errors + skipped + refused + unchecked).toBe(statuses.length)

  // What the screen says while it runs.
  const plan = { name: 'Shop', steps: statuses.map(() => ({ ref: 'GET /a' })) }
  const events = steps.map((step) => ({ type: 'step:finish', step }) as const)
  const state = events.reduce(
    (state, event) => reduceRunState(state, { type: 'event', event }),
    createRunState('J', plan),
  )
  const shown = {
    passed: 'passed',
    failed: 'failed',
    error: 'failed',
    refused: 'failed',
    unchecked: 'unchecked',
    skipped: 'skipped',
  }
  if (!statuses.includes('skipped' as never))
    expect(state.steps.map(({ status }) => status)).toEqual(statuses.map((status) => shown[status]))
})

test('199 of 200 are not all of them', () => {
  const steps = Array.from({ length: 200 }, (_, index) => ({ status: index ? 'passed' : 'failed' }))
  expect(summaryOf(steps as never, 5)).toMatchObject({ total: 200, passed: 199, failed: 1, passRate: 99 })
})
