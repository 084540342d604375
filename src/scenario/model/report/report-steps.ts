import { unitText } from '../../../base/unit-text'
import type { ScriptRequest } from '../../../request/model/script-report'
import { effectiveStatus, worse } from '../cards/report-card'
import type { CheckedAssertion, ReportRequest, ReportStep } from '../run/scenario-report'
import { type Html, html } from './html'
import { fillText, type ReportTexts } from './report-texts'
import { bodyBlock, headerList, pairList, variableList } from './report-values'

export const statusText = (status: string, texts: ReportTexts): string =>
  ({
    passed: texts.assertionPassed,
    failed: texts.failed,
    error: texts.errors,
    refused: texts.refused,
    unchecked: texts.unchecked,
  })[status] ?? texts.skipped

export const dot = (status: string): Html => html`<span class="dot" data-status="${status}"></span>`

export function durationText(ms: number | undefined, { language }: ReportTexts): string {
  if (ms === undefined) return '—'
  return ms >= 1000
    ? unitText(ms / 1000, 'second', language, 2)
    : unitText(Math.round(ms), 'millisecond', language)
}

/** Where the list of failures leads. */
export const stepId = (index: number): string => `step-${index + 1}`

/** All executions of one step; open unless they have all passed. */
export function stepBlock(executions: readonly ReportStep[], texts: ReportTexts): Html {
  const { index, name, ref, method } = executions[0]!
  const status = executions.map(effectiveStatus).reduce(worse, 'passed')
  const checks = executions.flatMap(({ assertions = [] }) => assertions)
  const failed = checks.filter(({ passed }) => !passed).length
  const durationMs = executions.reduce((sum, execution) => sum + (execution.durationMs ?? 0), 0)
  return html`
<details class="step" id="${stepId(index)}"${openUnless(status === 'passed')}>
<summary>${dot(status)}${method && html`<span class="method">${method.toUpperCase()}</span>`}<span class="stepRef">${name || ref}</span><span class="stepDuration">${durationText(durationMs, texts)}</span>${
    failed > 0 &&
    html`<span class="checkBadge bad">${fillText(texts.failedChecks, { failed, total: checks.length })}</span>`
  }</summary>
<div class="stepBody">${
    executions.length === 1
      ? executionBlock(executions[0]!, texts)
      : executions.map((execution) => repeatedBlock(execution, texts))
  }</div>
</details>`
}

const openUnless = (isClosed: boolean): Html => (isClosed ? html`` : html` open`)

function repeatedBlock(execution: ReportStep, texts: ReportTexts): Html {
  const status = effectiveStatus(execution)
  const facts = [
    iterationLabel(execution, texts),
    statusText(status, texts),
    durationText(execution.durationMs, texts),
  ]
  const isClosed = status === 'passed' || execution.notRun === true
  return html`
<details class="iterDetails"${openUnless(isClosed)}><summary>${dot(status)}${facts.filter(Boolean).join(' · ')}</summary>${executionBlock(execution, texts)}</details>`
}

/** Which of the repetitions it is; empty where there is only one. */
export function iterationLabel(
  { scenarioIteration, scenarioIterations = 1, stepIteration, stepIterations = 1 }: ReportStep,
  texts: ReportTexts,
): string {
  const inStep =
    stepIteration !== undefined && stepIterations > 1 ? `${stepIteration + 1}/${stepIterations}` : ''
  if (scenarioIteration !== undefined && scenarioIterations > 1) {
    const label = fillText(texts.iteration, { n: scenarioIteration + 1 })
    return inStep ? `${label} · ${inStep}` : label
  }
  return inStep && fillText(texts.iteration, { n: inStep })
}

function executionBlock(execution: ReportStep, texts: ReportTexts): Html {
  const {
    assertions = [],
    request = {},
    response,
    scriptRequests = [],
    extracted,
    variablesAfter,
  } = execution
  const label = iterationLabel(execution, texts)
  const title = (text: string) => html`<h5>${text}</h5>`
  return html`<div class="execution" data-status="${effectiveStatus(execution)}">
${label !== '' && html`<p class="executionLabel">${label}</p>`}${pairList('meta', factsOf(execution, texts))}
${
  assertions.length > 0 &&
  html`${title(texts.assertions)}<ul class="assertions">${assertions.map((each) => assertionItem(each, texts))}</ul>`
}
${wasMade(request) && html`${title(texts.request)}${headerList(request.headers, texts)}${bodyBlock(request.body, texts)}`}
${scriptRequests.length > 0 && html`${title(texts.scriptRequests)}${pairList('headers', scriptRequests.map(requestFact))}`}
${response && html`${title(texts.response)}${headerList(response.headers, texts)}${bodyBlock(response.body, texts)}`}
${variableList(title(texts.extracted), extracted)}${variableList(title(texts.variablesAfter), variablesAfter)}</div>`
}

const wasMade = ({ url, target, headers = {}, body }: ReportRequest): boolean =>
  Boolean(url || target) || Object.keys(headers).length > 0 || body !== undefined

function factsOf(execution: ReportStep, texts: ReportTexts): [string, string][] {
  const { request, response, notRun, notRunReason, error, durationMs } = execution
  const { target, url } = request ?? {}
  const facts: [string, string | undefined][] = [
    [texts.target, target],
    [texts.url, url],
    [texts.status, response && `${response.status} ${response.statusText ?? ''}`.trim()],
    [texts.duration, durationText(durationMs, texts)],
    notRun && notRunReason ? [texts.notRun, notRunReason] : [texts.errors, error],
  ]
  return facts.filter((fact): fact is [string, string] => Boolean(fact[1]))
}

const requestFact = ({ method, url, status, error }: ScriptRequest): [string, string] => [
  `${method} ${url}`,
  String(status ?? error ?? ''),
]

const assertionItem = ({ passed, name, error, unchecked }: CheckedAssertion, texts: ReportTexts): Html =>
  html`<li class="${passed ? 'ok' : 'bad'}"><span class="mark">${passed ? (unchecked ? '?' : '✓') : '✗'}</span> ${
    name || (passed ? texts.assertionPassed : texts.assertionFailed)
  }${!passed && error && html` <span class="assertError">${error}</span>`}${unchecked && html` — ${unchecked}`}</li>`
