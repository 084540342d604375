/*
 * Puts one failed step through addAssertionEvidence beside its plan and compares the evidence its
 * four checks end up with. Reported and planned checks meet by name, inside the plan's step at the
 * reported index 0, so each name stands for one case.
 */
import { expect, test } from 'vitest'
import type { ScenarioAssertion } from '../plan/scenario-plan'
import { addAssertionEvidence } from './assertion-evidence'

test('a failed check without evidence gets it, unless its name says too little', () => {
  // The plan has two checks named twin, so a failed twin can't be traced to 200 or to 201.
  const assertions: ScenarioAssertion[] = [
    { assert: 'jsonPath', name: 'id', path: '$.items[?(@.a == 1)].id', equals: 7 },
    { assert: 'status', name: 'twin', value: 200 },
    { assert: 'status', name: 'twin', value: 201 },
    { assert: 'status', name: 'known', value: 200 },
    { assert: 'status', name: 'passed', value: 200 },
  ]
  // Neither value could come from the plan's 200 or the answer's 404, so evidence worked out anew
  // would show.
  const known = { kind: 'status', expected: 1, actual: 2 }
  const failed = (name: string) => ({ name, passed: false })
  const summary = { total: 1, passed: 0, failed: 1, errors: 0, skipped: 0, passRate: 0, durationMs: 1 }
  const { steps } = addAssertionEvidence(
    {
      name: 'A',
      status: 'failed',
      summary,
      variables: {},
      steps: [
        {
          index: 0,
          ref: 'GET /a',
          name: 'A',
          status: 'failed',
          response: { status: 404, text: '{"items":[{"a":1,"id":8}]}' },
          assertions: [
            failed('id'),
            failed('twin'),
            { ...failed('known'), evidence: known },
            { name: 'passed', passed: true },
          ],
        },
      ],
    },
    { name: 'A', steps: [{ ref: 'GET /a', request: { assertions } }] },
  )
  expect(steps[0]!.assertions!.map(({ evidence }) => evidence)).toEqual([
    { kind: 'jsonPath', path: '$.items[?(@.a == 1)].id', expected: 7, actual: 8 },
    undefined,
    known,
    undefined,
  ])
})
