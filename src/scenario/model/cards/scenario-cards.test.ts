/*
 * Checks the cards a scenario is shown with: plan, data form, run and report. One plan with five
 * iterations, two shared data rows and three steps goes through the flow analysis for the first
 * two cards and through the run state for the third, while small hand-written reports stand for
 * finished runs. The plan card and the steps of the report card are compared with toEqual, so a
 * new member that has a value must be added here as well.
 */
import { expect, test } from 'vitest'
import { buildApiInventory } from '../../../openapi/inventory/build-inventory'
import { analyzeScenarioDataFlow } from '../flow/data-flow'
import type { ScenarioDefinition } from '../plan/scenario-plan'
import { createRunState, reduceRunState } from '../run/run-state'
import type { ReportStep, ScenarioReport } from '../run/scenario-report'
import { dataFormCard } from './data-form-card'
import { scenarioPlanCard } from './plan-card'
import { scenarioReportCard } from './report-card'
import { asCancelled, scenarioRunCard } from './run-card'

/**
 * GET has a summary and POST has none, so the plan card must name one step "Pets" and the other by
 * its ref, "POST /pets".
 */
const inventory = buildApiInventory({ paths: { '/pets': { get: { summary: 'Pets' }, post: {} } } })!
/**
 * Each step covers a case of its own: s1 is skipped, s2 refers to nothing in the inventory, and s3
 * uses a variable that no row holds beside one that a row does. The rows have different keys, so
 * the card's columns must be their union: a, b, c.
 */
const plan: ScenarioDefinition = {
  name: 'Plan',
  iterations: 5,
  data: [
    { a: '1', b: '2' },
    { b: '3', c: '4' },
  ],
  steps: [
    { id: 's1', ref: 'GET /pets', skip: true },
    { id: 's2', ref: 'GET /nowhere' },
    {
      id: 's3',
      ref: 'POST /pets',
      request: {
        values: { header: { X: '{{apiToken}}', Y: '{{a}}' } },
        data: [{ d: '1' }],
        extract: [{ name: 'id', from: 'status' }],
        assertions: [{ name: 'x', assert: 'status', value: 200 }],
      },
    },
  ],
}

test('a plan card says what will run, and what is missing for it', () => {
  const analysis = analyzeScenarioDataFlow(plan, inventory)
  // The unknown step leaves the card's steps and appears in unknownRefs, yet s3 keeps its plan
  // index 2 instead of moving up to 1. Only apiToken is asked for, as "a" comes from the rows.
  expect(scenarioPlanCard('C', analysis, true, plan, { specVersion: 0, stale: true })).toEqual({
    type: 'scenario-plan',
    cardId: 'C',
    name: 'Plan',
    stopOnFailure: true,
    steps: [
      {
        index: 0,
        id: 's1',
        ref: 'GET /pets',
        method: 'GET',
        path: '/pets',
        name: 'Pets',
        protocol: 'http',
        extracts: [],
        assertions: 0,
        consumes: [],
        skip: true,
      },
      {
        index: 2,
        id: 's3',
        ref: 'POST /pets',
        method: 'POST',
        path: '/pets',
        name: 'POST /pets',
        protocol: 'http',
        extracts: [{ name: 'id', from: 'status' }],
        assertions: 1,
        consumes: ['apiToken', 'a'],
        dataRows: 1,
        skip: false,
      },
    ],
    dataRows: 2,
    dataColumns: ['a', 'b', 'c'],
    iterations: 5,
    dataNeeded: [{ name: 'apiToken', label: 'Api Token', kind: 'secret', location: 'header' }],
    unknownRefs: ['GET /nowhere'],
    unused: ['id'],
    dataReady: true,
    ready: false,
    raw: plan,
    specVersion: 0,
    stale: true,
  })
  // The form counts steps from one, so the step with index 2 is named as step 3.
  expect(dataFormCard('F', analysis)).toMatchObject({
    fields: [
      {
        name: 'apiToken',
        kind: 'secret',
        required: true,
        placeholder: '{{apiToken}}',
        usedAt: { step: 3, location: 'header' },
      },
    ],
  })
})

const summary = { total: 2, passed: 1, failed: 1, errors: 0, skipped: 0, passRate: 50, durationMs: 5 }
/**
 * The given members are spread last, so a test states only what differs from a passed GET /pets.
 * The scenarioCount of 3 differs from the plan's five iterations and two rows, which shows where a
 * card took its number from.
 */
const reportOf = (steps: Partial<ReportStep>[]): ScenarioReport => ({
  name: 'Plan',
  status: 'failed',
  summary,
  iterations: { scenarioCount: 3 },
  variables: {},
  steps: steps.map((step) => ({ index: 0, ref: 'GET /pets', name: 'Pets', status: 'passed', ...step })),
})

test('a run card counts only where something is repeated', () => {
  // Without the two shared rows each step runs once, and the counters are left out. With them, the
  // last expectation finds totalIterations at 2.
  const { data: _, ...once } = plan
  const state = createRunState('J', once)
  const card = scenarioRunCard('C', state, 'P')
  expect(card).not.toHaveProperty('scenarioIterations')
  expect(card.steps[0]).not.toHaveProperty('totalIterations')
  // Once there is a report, its scenarioCount of 3 goes before the count kept in the state.
  const done = reduceRunState(state, { type: 'report', report: reportOf([]) })
  expect(scenarioRunCard('C', done, 'P')).toMatchObject({ phase: 'failed', scenarioIterations: 3 })
  expect(scenarioRunCard('C', createRunState('J', plan), 'P').steps[0]).toMatchObject({ totalIterations: 2 })
})

test('of a run that has ended with the program nothing seems to run any more', () => {
  const event = { type: 'step:start', stepIndex: 0 } as const
  const card = scenarioRunCard('C', reduceRunState(createRunState('J', plan), { type: 'event', event }), 'P')
  // Makes sure the step was running beforehand, since asCancelled leaves steps of any other status
  // as they are.
  expect(card.steps[0]!.status).toBe('running')
  const left = asCancelled(card)
  expect([left.phase, left.steps[0]!.status]).toEqual(['cancelled', 'skipped'])
})

test('in a report card the worst execution speaks for its step', () => {
  const check = { name: 'x', passed: false }
  // Step 0 has four executions in three scenario iterations. The failed one decides its status,
  // and the error marked notRun counts as skipped, so it does not outrank the failure. The one
  // assertion in each of two executions adds up to 2, with 1 failed.
  const report = reportOf([
    { scenarioIteration: 0, durationMs: 3, assertions: [{ name: 'x', passed: true }] },
    { scenarioIteration: 1, status: 'failed', assertions: [check], error: 'Late' },
    { scenarioIteration: 1, status: 'error', notRun: true },
    { scenarioIteration: 2 },
    { index: 1, status: 'error', notRun: true },
    { index: 2 },
  ])
  const card = scenarioReportCard('C', report, 'R')
  // The property must be absent altogether: toHaveProperty would also find a member that is there
  // with the value undefined, which toEqual lets pass.
  expect(card).not.toHaveProperty('planCardId')
  expect(card.steps).toEqual([
    {
      index: 0,
      ref: 'GET /pets',
      name: 'Pets',
      status: 'failed',
      durationMs: 3,
      error: 'Late',
      assertions: 2,
      assertionsFailed: 1,
      totalIterations: 4,
      iterations: [
        { scenarioIteration: 0, stepIterations: 1, passed: 1, failed: 0, skipped: 0, status: 'passed' },
        { scenarioIteration: 1, stepIterations: 2, passed: 0, failed: 1, skipped: 1, status: 'failed' },
        { scenarioIteration: 2, stepIterations: 1, passed: 1, failed: 0, skipped: 0, status: 'passed' },
      ],
    },
    { index: 1, ref: 'GET /pets', name: 'Pets', status: 'skipped', assertions: 0, assertionsFailed: 0 },
    { index: 2, ref: 'GET /pets', name: 'Pets', status: 'passed', assertions: 0, assertionsFailed: 0 },
  ])
})
