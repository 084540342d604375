/*
 * Runs one step of a scenario from filling in its request to the verdict on its answer. The
 * variables and cookies of the earlier steps come in as `Carried`, are joined with the cells of
 * the data row, and go through the call, its scripts and the judgement. What comes out is an
 * outcome for the report and a new `Carried` for the next step. The given one is not changed, so
 * the caller has to pass the returned one on.
 */
import { errorText } from '../../base/error-text'
import { nestedValues } from '../../base/names-in-braces'
import type { Opaque } from '../../bridge/answers'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { SessionEvent } from '../../bridge/services/session'
import { generatedFor } from '../../request/model/generated-values'
import type { ScriptReport } from '../../request/model/script-report'
import type { SentRequest } from '../../request/model/sent-request'
import type { DataRow } from '../../scenario/model/plan/scenario-plan'
import { bodyValue, headerOf } from '../../scenario/model/run/answer'
import { judgeAnswer } from '../../scenario/model/run/judge-answer'
import type {
  CheckedAssertion,
  ReportRequest,
  ReportResponse,
  ReportStep,
  Variables,
} from '../../scenario/model/run/scenario-report'
import { type StepOrder, stepCall } from '../../scenario/model/run/step-call'
import { type CallRoad, callOperation } from '../calls/call-operation'
import { judge } from '../judge/judge'

export type ScenarioRoad = Pick<CallRoad, 'engine' | 'folder' | 'network' | 'home' | 'knownHosts' | 'grant'>

/** What a step leaves to the next ones. */
export interface Carried {
  variables: Variables
  cookies: Opaque[]
}

export interface Execution {
  outcome: Pick<
    ReportStep,
    'status' | 'durationMs' | 'error' | 'assertions' | 'extracted' | 'request' | 'response' | 'scriptRequests'
  >
  /**
   * There after a failure too, so that a run which goes on has something to begin with.
   */
  carried: Carried
}

/**
 * Sends one request of a step and looks at its answer. Never fails: what went wrong is the outcome.
 *
 * @param order.cells of the step's own row: they win over the variables, and are gone after it
 * @param order.written the variables as the plan has them: only their values hold names themselves
 */
export async function executeStep(
  order: Pick<StepOrder, 'step' | 'document' | 'config' | 'auth'> & { cells: DataRow; written: Variables },
  before: Carried,
  road: ScenarioRoad,
  signal: AbortSignal,
): Promise<Execution> {
  const { step, cells, written } = order
  const given = { ...before.variables, ...cells }
  // A value counts as written while it still equals the cell or, without one, the plan's variable.
  // If the plan has `greeting` as `hi {{name}}` and an earlier step extracted another text into
  // it, the check is false, and braces in that text are not taken for names.
  const isWrittenIn = (values: Variables) => (name: string) =>
    values[name] !== undefined && values[name] === (cells[name] ?? written[name])
  const started = performance.now()
  try {
    const generated = await generatedFor([step, given])
    const { call, found } = stepCall({
      ...order,
      variables: given,
      isWritten: isWrittenIn(given),
      generated,
    })
    const sent = await callOperation(call, { ...road, cookies: before.cookies }, signal)
    const { response, scripts, cookies = before.cookies } = sent
    // Worked out before looking for an answer: what a script has changed is carried on even if the
    // request then failed.
    const variables = afterScripts(before.variables, given, scripts)
    const request = sent.request && reportedRequest(sent.request)
    const { requests: scriptRequests } = scripts ?? {}
    if (!response) {
      // The signal is asked first, so that a cancelled step says so instead of showing whatever
      // error the broken call left.
      const error = signal.aborted ? 'Cancelled before the answer came.' : sent.error
      return {
        outcome: { status: 'error', durationMs: since(started), error, request, scriptRequests },
        carried: { variables, cookies },
      }
    }

    const { durationMs } = response
    const answer = reportedResponse(response, sent.events)
    const tested = scripts?.assertions.filter(({ skipped }) => !skipped).map(asAssertion)
    // The assertions see what the scripts have changed, but the cells of the row are laid on top
    // again and win.
    const seen: Variables = { ...variables, ...cells }
    // `Object.hasOwn` keeps a name such as `constructor` from finding what each object inherits;
    // it counts as unknown instead.
    const verdict = judgeAnswer(
      step.request ?? {},
      {
        response: answer,
        durationMs,
        judgement: judge(order.document, found, response, sent.request?.headers ?? {}),
        tested,
      },
      nestedValues((name) => (Object.hasOwn(seen, name) ? seen[name] : undefined), isWrittenIn(seen)),
    )
    // An error in the first test script overrides the status and error of the verdict, even where
    // each assertion passed. The assertions and extracted values stay in the outcome.
    const problem = scripts?.test[0]?.error?.message
    // Extracted values are laid over the variables last, so they win over a script that set the
    // same name. Cells are not added to what is carried.
    return {
      outcome: {
        ...verdict,
        ...(problem && { status: 'error', error: `The script after the request failed. ${problem}` }),
        durationMs,
        request,
        response: answer,
        scriptRequests,
      },
      carried: { variables: { ...variables, ...verdict.extracted }, cookies },
    }
  } catch (error) {
    // Whatever throws on the way ends up here. The next step then starts from the same variables
    // and cookies as this one did.
    const outcome = { status: 'error' as const, durationMs: since(started), error: errorText(error) }
    return { outcome, carried: before }
  }
}

const since = (started: number): number => Math.round(performance.now() - started)

/** What scripts have changed goes on; what they found and left alone may be a cell of the step's row. */
function afterScripts(variables: Variables, given: Variables, scripts: ScriptReport | undefined): Variables {
  // The last script after the request has the final say. If there was none, the last one before it
  // counts, and without any script the variables stay as they were.
  const left = (scripts?.test.at(-1) ?? scripts?.prerequest.at(-1))?.environment
  if (!left) return variables
  const after = new Map(Object.entries(variables))
  // Both sets of names are needed: a variable that a script removed is only in `given`, a new one
  // only in `left`. With a cell `id` of 5, a script that leaves it at 5 carries nothing on, while
  // one that sets it to 6 makes 6 a variable for the next steps.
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

function reportedRequest({ body, ...request }: SentRequest): ReportRequest {
  const { url } = request
  const target = URL.canParse(url) ? new URL(url).pathname + new URL(url).search : url
  return { ...request, target, ...(body !== undefined && { body: bodyValue(body) }) }
}

/**
 * An answer with media and no text, say a PNG of 1200 bytes, gets the body `[image/png, 1200
 * bytes]`, while its `text` stays empty. The keys for content type and events are left out when
 * there is nothing to put in them.
 */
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
    body: text === '' && media ? `[${contentType}, ${size} bytes]` : bodyValue(text),
    text,
    ...(events.length > 0 && {
      events: events.map(({ direction, kind, event, data }) => ({ direction, kind, event, data })),
    }),
  }
}
