/*
 * Gives firstFailure a report with a passed, a failed and an errored step, and checks which step
 * it picks and how much of it is passed on.
 */
import { expect, test } from 'vitest'
import { firstFailure } from './failure'
import type { ReportStep, ScenarioReport } from './scenario-report'

test('the assistant hears of the first step that failed, and of its failed checks alone', () => {
  const step = (index: number, status: ReportStep['status'], more: Partial<ReportStep> = {}): ReportStep => ({
    ...{ index, status, ref: `GET /${index}`, name: '', ...more },
  })
  const assertions = [
    { name: 'is fast', passed: true },
    { name: 'is there', passed: false, error: 'Expected 200, got 404' },
  ]
  const steps = [
    step(0, 'passed'),
    step(1, 'failed', { assertions, response: { status: 404, text: 'x'.repeat(4000) } }),
    step(2, 'error', { error: 'No answer.' }),
  ]
  const failure = firstFailure(
    { name: 'Shop', steps, variables: { id: '7' } } as unknown as ScenarioReport,
    'card',
  )!
  // The step has no variablesAfter, so the variables of the report stand in.
  expect(failure).toMatchObject({ stepIndex: 1, variables: { id: '7' } })
  expect(failure.assertionsFailed).toEqual([{ name: 'is there', error: 'Expected 200, got 404' }])
  // The body's 4000 characters are over the limit of 3000; the room above that is for the mark of
  // the cut.
  expect(String(failure.response!.body).length).toBeLessThan(3100)
  expect(
    firstFailure({ name: 'Shop', steps: [steps[0]], variables: {} } as unknown as ScenarioReport, 'card'),
  ).toBeUndefined()
})
