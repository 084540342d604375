import { expect, test } from 'vitest'
import type { ReportStep, ScenarioReport } from '../../scenario/model/run/scenario-report'
import { statusOf, summaryOf } from '../../scenario/model/run/sum-up'
import { runDigest } from './run-digest'

const step = (index: number, more: Partial<ReportStep>): ReportStep => ({
  index,
  ref: `GET /${index}`,
  name: 'A step',
  status: 'passed',
  ...more,
})
const check = { name: 'status', passed: false, error: 'Expected 200,\n  got 404' }

test.each<[string, ReportStep[], string]>([
  ['passed', [step(0, {})], 'passed, 1 of 1 steps passed.'],
  [
    'failed',
    [
      step(0, {}),
      step(1, { status: 'failed', assertions: [check] }),
      step(2, { notRun: true, status: 'error' }),
    ],
    'failed, 1 of 3 steps passed. First failure: GET /1: Expected 200, got 404',
  ],
])('a run that has %s is told in one line', (_, steps, outcome) => {
  const summary = summaryOf(steps, 5)
  const report: ScenarioReport = { name: 'Buy', status: statusOf(summary), summary, variables: {}, steps }
  expect(runDigest(report, 'plan')).toBe(`The scenario "Buy" has run: ${outcome}`)
})
