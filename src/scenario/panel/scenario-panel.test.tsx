// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { i18nReady } from '../../platform/texts-ready'
import { analyzeScenarioDataFlow } from '../model/flow/data-flow'
import type { ScenarioStep } from '../model/plan/scenario-plan'
import type { ReportStep, ScenarioReport, StepStatus } from '../model/run/scenario-report'
import ScenarioPanel from './scenario-panel'

// Room for the whole list.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
// Returned, so that Vitest waits for the texts: the tests look for buttons by their English words.
beforeEach(() => i18nReady)
afterEach(cleanup)

/**
 * The status is put into the ref, as in "GET /refused", so that a row can be recognized by its
 * text.
 */
const step = (index: number, status: StepStatus, more: Partial<ReportStep>): ReportStep => ({
  ...{ index, ref: `GET /${status}`, name: '', status, ...more },
})
const evidence = { kind: 'status', expected: 201, actual: 200 }
/**
 * The figures have to agree with the steps below, one of each status, since the test compares what
 * a figure says with what it lists.
 */
const report: ScenarioReport = {
  ...{ name: 'Shop', status: 'failed', variables: {} },
  summary: {
    total: 4,
    passed: 1,
    failed: 1,
    errors: 1,
    refused: 1,
    skipped: 0,
    passRate: 25,
    durationMs: 10,
  },
  steps: [
    step(0, 'passed', { response: { status: 200, text: 'fine' } }),
    step(1, 'failed', {
      response: { status: 200, body: 'wrong', text: '"wrong"' },
      assertions: [{ name: 'is new', passed: false, evidence }],
    }),
    step(2, 'error', { error: 'No answer came.' }),
    step(3, 'refused', { response: { status: 403 } }),
  ],
}

test('a report begins with its first failure, and each figure lists what it counts', async () => {
  const user = userEvent.setup()
  // The same component is rendered for each report, so its state survives a rerender and the reset
  // is really put to the test.
  const panel = (shown: ScenarioReport) => (
    <ScenarioPanel payload={{ kind: 'report', report: shown }} onClose={() => {}} />
  )
  const { rerender } = render(panel(report))
  // Reads the listed rows in order. List items without such a ref, like the lines of a check, give
  // an empty list and vanish in flatMap.
  const steps = () =>
    screen
      .getAllByRole('listitem')
      .flatMap((item) => /\/(?:passed|failed|error|refused)/.exec(item.textContent) ?? [])
  // This body belongs to the second step. It can be seen without a click only because the first
  // failure is open from the start.
  await screen.findByText('wrong')
  expect(steps()).toEqual(['/passed', '/failed', '/error', '/refused'])
  await user.click(screen.getByRole('tab', { name: /Checks/ }))
  // 201 is the expected value in the evidence, which the checks tab shows.
  expect(screen.getByText('201')).toBeDefined()

  // One failed and one error make the 2.
  await user.click(screen.getByRole('button', { name: '2Failed' }))
  expect(steps()).toEqual(['/failed', '/error'])
  // The step has an error and no response, so its details open with the checks tab, where the
  // error stands.
  await user.click(screen.getByRole('button', { name: /error/ }))
  expect(screen.getByText('No answer came.')).toBeDefined()
  // A second click on the same row closes it.
  await user.click(screen.getByRole('button', { name: /error/ }))
  expect(screen.queryByText('No answer came.')).toBeNull()
  await user.click(screen.getByRole('button', { name: '1Refused' }))
  expect(steps()).toEqual(['/refused'])
  await user.click(screen.getByRole('button', { name: '4Steps' }))
  expect(steps()).toHaveLength(4)

  // Another report begins like the first.
  await user.click(screen.getByRole('button', { name: '1Refused' }))
  const [passed, failed] = report.steps
  // The filter still stands on refused, and this report has no such step: without the reset the
  // list would be empty. The new failure must also be opened by itself.
  rerender(panel({ ...report, steps: [passed!, { ...failed!, response: { status: 500, body: 'worse' } }] }))
  await screen.findByText('worse')
  expect(steps()).toEqual(['/passed', '/failed'])
})

test('a plan shows its data and where each value comes from, but no secret', async () => {
  const step = (path: string, request: ScenarioStep['request']): ScenarioStep => ({
    method: 'GET',
    path,
    request,
  })
  // The first step uses the token that it extracts itself, so the value can't come from an earlier
  // step there; in the second step it can. The password lies in the data, and the key is asked of
  // the user.
  const plan = analyzeScenarioDataFlow(
    {
      name: 'Shop',
      data: [{ user: 'ann', password: 's3cret' }],
      steps: [
        step('/login', {
          values: { query: { old: '{{token}}' } },
          extract: [{ name: 'token', from: 'body', path: '$.token' }],
        }),
        step('/orders', {
          values: {
            header: { 'X-Api-Key': '{{apiKey}}', Authorization: '{{token}}' },
            query: { page: '{{page}}' },
          },
        }),
      ],
    },
    buildApiInventory({ paths: { '/login': { get: {} }, '/orders': { get: {} } } })!,
  )
  const { rerender } = render(
    <ScenarioPanel
      payload={{ kind: 'data', plan, values: { apiKey: 'hush', page: '7' } }}
      onClose={() => {}}
    />,
  )
  // getByText throws when it finds nothing, so these two lines are checks as well: ordinary data
  // and ordinary inputs stay readable.
  screen.getByText('ann')
  screen.getByText('7')
  // Searches the whole page, which covers both ways of hiding: the column "password" in the table
  // and the secret input apiKey.
  expect(document.body.textContent).not.toMatch(/s3cret|hush/)
  rerender(<ScenarioPanel payload={{ kind: 'variables', plan }} onClose={() => {}} />)
  // Gives one answer for each use of the variable, in the order of the steps. An extracted name is
  // shown without braces and so is not counted.
  const sourcesOf = (name: string) =>
    screen.getAllByText(`{{${name}}}`).map((each) => /earlier step/i.test(each.closest('li')!.textContent))
  expect(sourcesOf('token')).toEqual([false, true])
  expect(sourcesOf('page')).toEqual([false])
})
