import { expect, test } from 'vitest'
import { i18n } from '../../../locales/i18n'
import { eventLines, openingLine, reportLines } from './console-lines'
import { shownLine } from './shown-line'

const shown = (text: string) => shownLine(text, i18n.t)

test.each([
  ['RUNS  Checkout · 3 data runs', 'run  Checkout · 3 data runs'],
  ['FAIL  3/4 steps · 1.23s · 1 skipped', 'failed  3/4 Steps · 1.23s · 1 skipped'],
  ['  ○ GET /x  skipped', '  ○ GET /x  skipped'],
  ['  ○ GET /x  skipped — Payment step disabled', '  ○ GET /x  skipped — Payment step disabled'],
  [
    '  ○ GET /x  skipped  [run 2/3] — Stopped after error iteration 2',
    '  ○ GET /x  skipped  [run 2/3] — Stopped after iteration 2 failed',
  ],
  ['  ○ GET /x  skipped — Stopped after refused step 1', '  ○ GET /x  skipped — Stopped after step 1 failed'],
  ['ERROR  Request timed out', 'error  Request timed out'],
  ['ERROR  scenario stopped before finishing', 'The run stopped before finishing.'],
  ['  ▸ POST /orders', '  › POST /orders'],
  ['  ✓ POST /orders  (201) 35ms', '  ✓ POST /orders  (201) 35ms'],
  ['', ''],
])('"%s" is shown as "%s"', (text, expected) => {
  expect(shown(text)).toBe(expected)
})

test('every line that the console writes in words is found again', () => {
  // A language in which no text is what it was.
  const translate = (key: string) => `<${key.split('.').at(-1)}>`
  const step = { index: 0, ref: 'GET /x', name: '', status: 'skipped' as const, notRun: true as const }
  const skip = (notRunReason: string) =>
    eventLines({ type: 'step:skip', scenarioIterations: 2, step: { ...step, notRunReason } }, [])
  const summary = { total: 4, passed: 3, failed: 0, errors: 0, skipped: 1, passRate: 75, durationMs: 1234 }
  const lines = [
    openingLine('A · B', 2),
    ...skip('Skipped by plan'),
    ...skip('Scenario cancelled'),
    ...skip('Stopped after failed run 2'),
    ...eventLines({ type: 'scenario:cancel' }, []),
    ...eventLines({ type: 'scenario:finish', status: 'error' }, []),
    ...reportLines({ name: '', status: 'cancelled', summary, variables: {}, steps: [] }),
  ]
  expect(lines.map(({ text }) => shownLine(text, translate))).toEqual([
    '<consoleRun>  A · B · <dataRuns>',
    '  ○ GET /x  <skippedTag>  [run 1/2] — <skipByPlan>',
    '  ○ GET /x  <skippedTag>  [run 1/2] — <runCancelled>',
    '  ○ GET /x  <skippedTag>  [run 1/2] — <stopAfterRun>',
    '<runCancelled>',
    '<runHalted>',
    '',
    '<cancelled>  3/4 <statSteps> · 1.23s · 1 <skippedTag>',
  ])
})
