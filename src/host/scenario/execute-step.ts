import { errorText } from '../../base/error-text'
import { tryJson } from '../../base/try-json'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { SessionEvent } from '../../bridge/services/session'
import type { ScriptReport } from '../../request/model/script-report'
import type { DataRow } from '../../scenario/model/plan/scenario-plan'
import { headerOf } from '../../scenario/model/run/check-assertion'
import { judgeAnswer } from '../../scenario/model/run/judge-answer'
import { refusalOf } from '../../scenario/model/run/refusal'
import type { CheckedAssertion, ReportResponse, ReportStep } from '../../scenario/model/run/scenario-report'
import { type StepOrder, stepCall } from '../../scenario/model/run/step-call'
import { type CallRoad, callOperation } from '../calls/call-operation'

export type ScenarioRoad = Omit<CallRoad, 'transport'>
export type Variables = Readonly<Record<string, string>>

/** What has become of one request, and the variables as later steps find them. */
export interface Execution {
  outcome: Pick<
    ReportStep,
    'status' | 'durationMs' | 'error' | 'assertions' | 'extracted' | 'request' | 'response'
  >
  after: Variables
}

/**
 * Sends one request of a step and looks at its answer. Never fails: what went wrong is the outcome.
 *
 * @param order.cells of the step's own row: they win over the variables, and are gone after it
 */
export async function executeStep(
  { cells, ...order }: StepOrder & { cells: DataRow },
  road: ScenarioRoad,
  signal: AbortSignal,
): Promise<Execution> {
  const { step, config } = order
  const given = { ...order.variables, ...cells }
  const started = performance.now()
  try {
    const { call, protocol } = stepCall({ ...order, variables: given })
    const { request, response, scripts, events, error } = await callOperation(
      call,
      { ...road, transport: config.transport },
      signal,
    )
    const left = afterScripts(order.variables, given, scripts)
    const asked = request && { request: { ...request, target: targetOf(request.url) } }
    if (!response) {
      const reason = signal.aborted ? 'Cancelled before the answer came.' : error
      return {
        outcome: { status: 'error', durationMs: since(started), error: reason, ...asked },
        after: left,
      }
    }

    const { durationMs } = response
    const answer = reportedResponse(response, events)
    const seen = { ...left, ...cells }
    const verdict = judgeAnswer(
      step.request ?? {},
      {
        response: answer,
        durationMs,
        refusal: refusalOf(protocol, answer),
        tested: scripts?.assertions.filter(({ skipped }) => !skipped).map(asAssertion),
      },
      (name) => (Object.hasOwn(seen, name) ? seen[name] : undefined),
    )
    const problem = scripts?.test[0]?.error?.message
    return {
      outcome: {
        ...verdict,
        ...(problem && { status: 'error', error: `The script after the request failed. ${problem}` }),
        durationMs,
        ...asked,
        response: answer,
      },
      after: { ...left, ...verdict.extracted },
    }
  } catch (error) {
    const outcome = { status: 'error' as const, durationMs: since(started), error: errorText(error) }
    return { outcome, after: order.variables }
  }
}

const since = (started: number): number => Math.round(performance.now() - started)

/** What scripts have changed goes on; what they found and left alone may be a cell of the step's row. */
function afterScripts(variables: Variables, given: Variables, scripts: ScriptReport | undefined): Variables {
  const left = (scripts?.test.at(-1) ?? scripts?.prerequest.at(-1))?.environment
  if (!left) return variables
  const after = new Map(Object.entries(variables))
  for (const name of new Set([...Object.keys(given), ...Object.keys(left)])) {
    if (left[name] === given[name]) continue
    if (left[name] === undefined) after.delete(name)
    else after.set(name, left[name])
  }
  return Object.fromEntries(after)
}

const asAssertion = ({ name, passed, error }: ScriptReport['assertions'][number]): CheckedAssertion => ({
  name,
  passed,
  ...(error && { error: error.message }),
})

const targetOf = (url: string): string =>
  URL.canParse(url) ? new URL(url).pathname + new URL(url).search : url

function reportedResponse(
  { status, statusText, headers, body: text, media, size }: ProtocolResponse,
  events: readonly SessionEvent[] = [],
): ReportResponse {
  const contentType = headerOf(headers, 'content-type')
  return {
    status,
    statusText,
    ...(contentType && { contentType }),
    headers,
    // A picture has no text to show.
    body: text === '' && media ? `[${contentType}, ${size} bytes]` : (tryJson(text) ?? text),
    text,
    ...(events.length > 0 && {
      events: events.map(({ direction, kind, event, data }) => ({ direction, kind, event, data })),
    }),
  }
}
