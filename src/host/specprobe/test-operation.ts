/*
 * Tries one operation against a server and turns what happens into a report step: skipped, judged
 * or in error. Credentials are looked up first. Then tryOperation calls back with an example,
 * which is completed here with server and credentials, noted for the report and sent. The trial
 * that comes back is judged, and its request and answer are reduced to what a report shows.
 */
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { verdictOf } from '../../openapi/judge/verdict'
import { operationProtocol } from '../../openapi/operation-protocol'
import { formatOperationRef } from '../../openapi/operation-ref'
import type { PlacedOperation } from '../../openapi/reading/operations'
import { serversOf } from '../../openapi/reading/servers'
import { bodyValue } from '../../scenario/model/run/answer'
import { asAssertion } from '../../scenario/model/run/judge-answer'
import type { ReportStep } from '../../scenario/model/run/scenario-report'
import { headerKey, type Outgoing, outgoing } from '../../snippets/outgoing'
import { notOurs } from '../judge/changes-others'
import type { Records } from '../judge/records'
import { tryOperation } from '../judge/try-operation'
import { failureText } from '../network/failure-text'
import { credentialsFor, type Wallet } from './credentials'
import { sendRequest } from './sender'

/**
 * Where a run sends its requests, as whom, and what it may touch; one Target serves all operations
 * of a document.
 */
export interface Target {
  /** In place of the document's own. */
  server?: string
  wallet: Wallet
  /** Operations whose requests may change or delete what was there before the test, as "PUT /settings". */
  mayChange?: readonly string[] | 'all'
}

const howToAllow = 'To send it all the same, name it with --may-change.'
const tokenRefused = 'Is the token still valid?'
const tokenMissing = (variables: string) =>
  `Is a token missing? With --server, it is taken from the variable ${variables}.`

/**
 * testDocument supplies the four fields left out, as it knows them before anything is sent.
 */
type Outcome = Omit<ReportStep, 'index' | 'ref' | 'name' | 'method'>

/** Sends the request that the document gives as an example, and looks whether the answer is as documented. */
export async function testOperation(
  document: OpenApiDocument,
  placed: PlacedOperation,
  { server, wallet, mayChange = [] }: Target,
  records: Records,
): Promise<Outcome> {
  const started = performance.now()
  const durationMs = () => Math.round(performance.now() - started)
  // Set inside the callback and read outside it, so it stays undefined where no request was built.
  let request: ReportStep['request']
  const { shown, missing } = credentialsFor(document, placed, wallet)
  try {
    const ref = formatOperationRef(placed.method, placed.path)
    // The whole reference must match: "PUT /settings" allows neither "DELETE /settings" nor "PUT
    // /settings/{id}".
    const isAllowed = mayChange === 'all' || mayChange.includes(ref)
    const trial = await tryOperation(document, placed, records, isAllowed, (example, operation) => {
      if (!server && serversOf(document, placed).length === 0)
        throw new Error('The document names no server: add --server.')
      // What signs in stands in the place of an example for it.
      const headers = example.headers.filter(
        ({ name }) => shown.length === 0 || headerKey(name) !== 'authorization',
      )
      const baseUrl = server ?? example.baseUrl
      // The order matters: headers and baseUrl come after the spread and so replace those of the
      // example.
      const sent = outgoing({ ...example, headers, baseUrl, security: shown })
      // Noted before it is sent, so that a request that runs into the time limit still appears in
      // the report.
      request = reportedRequest(sent)
      return sendRequest(sent, operationProtocol(operation.operation) === 'sse')
    })
    if (trial.skipped !== undefined) {
      const hint = trial.skipped === notOurs ? ` ${howToAllow}` : ''
      return { status: 'skipped', notRun: true, notRunReason: trial.skipped + hint }
    }
    const { refusal, findings, response } = trial
    // Shown only for a refusal with status 401. If credentials were sent, the token is in doubt;
    // if not, the missing variables are named, as "A, B", or BEARER_TOKEN where the list is empty.
    const hint = shown.length > 0 ? tokenRefused : tokenMissing(missing.join(', ') || 'BEARER_TOKEN')
    const isClosed = response.status === 401
    return {
      status: verdictOf(trial),
      ...(refusal && { error: `The server answers: ${refusal.reason}.${isClosed ? ` ${hint}` : ''}` }),
      assertions: findings.map(asAssertion),
      durationMs: durationMs(),
      request,
      response: reportedResponse(response),
    }
  } catch (error) {
    // A failure becomes a step of its own, so the operations after it are still tested.
    return { status: 'error', error: failureText(error), durationMs: durationMs(), request }
  }
}

function reportedRequest({ method, url, headers, body }: Outgoing): ReportStep['request'] {
  // A path /pets with the query limit=2 gives the target "/pets?limit=2"; the host stands in the
  // url alone.
  const { pathname, search } = new URL(url)
  const shown =
    body.kind === 'text' ? bodyValue(body.text) : body.kind === 'multipart' ? body.parts : undefined
  return { method, url, target: pathname + search, headers: Object.fromEntries(headers), body: shown }
}

/**
 * The time that the answer itself took stays out: the step has its own, which covers the whole
 * trial.
 */
const reportedResponse = ({
  status,
  statusText,
  headers,
  body,
}: ProtocolResponse): ReportStep['response'] => ({
  status,
  statusText,
  headers,
  body: bodyValue(body),
})
