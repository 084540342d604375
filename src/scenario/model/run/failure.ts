/*
 * Condenses a scenario report into one failure: the first step that went wrong, with its request,
 * response, failed checks and variables. Bodies and variables are cut by length, and headers,
 * variables and checks by number, so that a large report stays small.
 */
import { cutOff } from '../../../base/clipped'
import { present } from '../../../base/members'
import type { JsonObject } from '../../../base/record'
import { effectiveStatus } from '../cards/report-card'
import type { ScenarioDefinition } from '../plan/scenario-plan'
import { writtenValue } from '../written-value'
import type { ScenarioFailure } from './scenario-failure'
import { isFailure, type ReportStep, type ScenarioReport } from './scenario-report'

/**
 * Both lengths count characters of the text that writtenValue gives, not bytes.
 */
const longestBody = 3000
const longestVariable = 500
/**
 * Holds separately for the request's headers, the response's headers and the variables.
 */
const mostEntries = 24
const mostChecks = 20

/** What an assistant needs to know of the first step that went wrong; nothing where none did. */
export function firstFailure(
  report: ScenarioReport,
  planCardId: string,
  plan?: ScenarioDefinition,
): ScenarioFailure | undefined {
  const step = report.steps.find((each) => isFailure(effectiveStatus(each)))
  if (!step) return undefined
  // Variables are taken as they stood after this step; those of the whole report serve only where
  // the step has none.
  const { index, ref, name, error, request, response, variablesAfter = report.variables } = step
  const checks = failedChecks(step)
  // Unlike a body, a variable is cut without a mark: of 600 characters the first 500 remain.
  const variables = firstEntries(variablesAfter, (value) => writtenValue(value).slice(0, longestVariable))
  return {
    scenarioName: report.name,
    planCardId,
    stepIndex: index,
    ref,
    ...filled({ stepId: plan?.steps[index]?.id, stepName: name, error }),
    ...(request && {
      request: {
        ...filled({ method: request.method, url: request.url, target: request.target }),
        ...present({ headers: firstEntries(request.headers), body: cutBody(request.body) }),
      },
    }),
    ...(response && {
      response: {
        ...present({ status: response.status, headers: firstEntries(response.headers) }),
        ...filled({ statusText: response.statusText }),
        ...present({ body: cutBody(response.body ?? response.text) }),
      },
    }),
    ...(checks.length > 0 && { assertionsFailed: checks }),
    ...(variables && Object.keys(variables).length > 0 && { variables }),
  }
}

/**
 * Filters before it slices, so passed checks don't use up the places: of 25 failed checks among
 * 40, the first 20 failed ones stay.
 */
const failedChecks = ({ assertions = [] }: ReportStep) =>
  assertions
    .filter(({ passed }) => !passed)
    .slice(0, mostChecks)
    .map(({ name, error }) => ({ name, ...filled({ error }) }))

/** Without the texts that say nothing. */
const filled = <Texts extends Record<string, string | undefined>>(texts: Texts): Partial<Texts> =>
  Object.fromEntries(Object.entries(texts).filter(([, text]) => text)) as Partial<Texts>

/**
 * Without members the result is undefined, not an empty object. Entries after the 24th are dropped
 * in the order Object.entries gives.
 */
const firstEntries = <Value, Result = Value>(
  members: Record<string, Value> | undefined,
  change: (value: Value) => Result = (value) => value as unknown as Result,
): Record<string, Result> | undefined =>
  members &&
  Object.fromEntries(
    Object.entries(members)
      .slice(0, mostEntries)
      .map(([name, value]) => [name, change(value)]),
  )

/** A short body stays what it is; of a longer one the beginning of its text. */
function cutBody(body: unknown): JsonObject[string] {
  // The text is only for measuring while the body is short: up to 3000 characters an object is
  // returned as an object, from 3001 on it becomes a text.
  const text = writtenValue(body)
  return text.length > longestBody ? cutOff(text, longestBody, '…[truncated]') : body
}
