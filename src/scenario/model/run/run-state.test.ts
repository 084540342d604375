import { expect, test } from 'vitest'
import type { ScenarioDefinition } from '../plan/scenario-plan'
import { createRunState, reduceRunState, type ScenarioRunState } from './run-state'
import type { ScenarioEvent, ScenarioReport } from './scenario-report'

const row = { a: '1' }
const plan: ScenarioDefinition = {
  name: 'Checkout',
  data: [row, row, row],
  steps: [
    { id: 's1', ref: 'get /x', name: 'X' },
    { id: 's2', ref: 'POST /y', request: { data: [row, row] } },
  ],
}
const step = (
  index: number,
  status: 'passed' | 'failed' | 'error' | 'skipped' | 'unchecked',
  more: object = {},
) => ({
  index,
  ref: index ? 'POST /y' : 'GET /x',
  name: 'X',
  status,
  ...more,
})
const finish = (...steps: ReturnType<typeof step>[]): ScenarioEvent[] =>
  steps.map((step) => ({ type: step.status === 'skipped' ? 'step:skip' : 'step:finish', step }))
const after = (state: ScenarioRunState, events: ScenarioEvent[]) =>
  events.reduce((state, event) => reduceRunState(state, { type: 'event', event }), state)
const newLines = (events: ScenarioEvent[]) =>
  after(createRunState('J', plan), events)
    .logs.slice(1)
    .map(({ text }) => text)

test('a run begins with all that is expected of it', () => {
  const state = createRunState('J', plan)
  expect(state).toMatchObject({ phase: 'running', scenarioCount: 3, halted: false })
  expect(state.steps.map(({ ref, totalIterations }) => [ref, totalIterations])).toEqual([
    ['GET /x', 3],
    ['POST /y', 6],
  ])
  expect(state.logs).toEqual([{ id: 0, level: 'info', text: 'RUNS  Checkout · 3 data runs' }])
  const start = (scenarioIterations: number): ScenarioEvent => ({
    type: 'scenario:start',
    scenario: 'Checkout',
    scenarioIterations,
  })
  expect(newLines([start(3), start(5)])).toEqual(['RUNS  Checkout · 5 data runs'])
  expect(after(state, [start(5)]).steps.map(({ totalIterations }) => totalIterations)).toEqual([5, 10])
})

test('a step is what its executions were', () => {
  const statuses = (...outcomes: Parameters<typeof step>[1][]) => {
    let state = createRunState('J', plan)
    return outcomes.map((outcome) => {
      state = after(state, finish(step(0, outcome, { durationMs: 2 })))
      return state.steps[0]!.status
    })
  }
  expect(statuses('failed', 'passed', 'passed')).toEqual(['failed', 'running', 'failed'])
  expect(statuses('skipped', 'skipped', 'skipped')).toEqual(['running', 'running', 'skipped'])
  expect(statuses('skipped', 'passed', 'skipped')).toEqual(['running', 'running', 'passed'])
  expect(statuses('skipped', 'unchecked', 'unchecked').at(-1)).toBe('unchecked')
  const errors = ['First', 'Second'].map((error) => step(0, 'error', { error }))
  expect(after(createRunState('J', plan), finish(...errors)).steps[0]!.error).toBe('First')

  // A plan without rows that runs five times: what the plan skips has not passed.
  const once = createRunState('J', { ...plan, data: undefined })
  const skipped = after(once, finish(...Array.from({ length: 5 }, () => step(0, 'skipped'))))
  expect(skipped.steps[0]).toMatchObject({ status: 'skipped', completedIterations: 1, skippedIterations: 5 })
})

test('the console tells each execution', () => {
  const repeated = { scenarioIterations: 3, scenarioIteration: 1, stepIterations: 4, stepIteration: 0 }
  const assertions = [
    { name: 'Status is 201', passed: true },
    { name: 'Has id', passed: false, error: 'Expected a value at $.id' },
  ]
  const failed = step(0, 'failed', {
    response: { status: 201 },
    durationMs: 35,
    assertions,
    extracted: { a: '1', b: '2' },
    error: 'Broken',
  })
  expect(
    newLines([
      { type: 'step:start', stepIndex: 0, ...repeated },
      ...finish(failed, step(0, 'passed')),
      {
        type: 'step:skip',
        scenarioIterations: 3,
        scenarioIteration: 1,
        step: step(0, 'skipped', { notRunReason: 'Skipped by plan' }),
      },
      { type: 'scenario:cancel' },
      { type: 'scenario:finish', status: 'error' },
      { type: 'scenario:finish', status: 'failed' },
    ]),
  ).toEqual([
    '  ▸ GET /x  [run 2/3 · row 1/4]',
    '  ✕ GET /x  (201) 35ms',
    '      ✓ Status is 201',
    '      ✕ Has id — Expected a value at $.id',
    '      → a, b',
    '      Broken',
    '  ✓ GET /x',
    '  ○ GET /x  skipped  [run 2/3] — Skipped by plan',
    'CANCELLED',
    'ERROR  scenario stopped before finishing',
  ])
})

test('the report has the last word, and old lines make room', () => {
  const noise = Array.from({ length: 500 }, () => step(0, 'passed'))
  const state = after(createRunState('J', plan), finish(...noise))
  expect([state.logs.length, state.logs[0]!.id, state.logs.at(-1)!.id]).toEqual([400, 101, 500])

  const halted = after(state, [{ type: 'scenario:finish', status: 'failed', message: 'halted' }])
  const summary = { total: 4, passed: 3, failed: 0, errors: 0, skipped: 1, passRate: 75, durationMs: 1234 }
  const report: ScenarioReport = {
    name: 'Checkout',
    status: 'failed',
    summary,
    variables: {},
    steps: [step(0, 'skipped', { notRun: true })],
  }
  const done = reduceRunState(halted, { type: 'report', report })
  expect(done).toMatchObject({ phase: 'failed', halted: true, report })
  expect(done.logs.slice(-2).map(({ text }) => text)).toEqual(['', 'FAIL  3/4 steps · 1.23s · 1 skipped'])
  expect(reduceRunState(state, { type: 'fail', error: 'No line' })).toMatchObject({
    phase: 'error',
    error: 'No line',
    halted: true,
  })
})
