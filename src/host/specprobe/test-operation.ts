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
import { sendRequest } from './sender'

export interface Target {
  /** In place of the document's own. */
  server?: string
  bearer?: string
  /** Operations whose requests may change or delete what was there before the test, as "PUT /settings". */
  mayChange?: readonly string[] | 'all'
}

const howToAllow = 'To send it all the same, name it with --may-change.'
const tokenRefused = 'Is the token still valid?'
const tokenMissing = 'Is a token missing? With --server, it is taken from the variable BEARER_TOKEN.'

type Outcome = Omit<ReportStep, 'index' | 'ref' | 'name' | 'method'>

/** Sends the request that the document gives as an example, and looks whether the answer is as documented. */
export async function testOperation(
  document: OpenApiDocument,
  placed: PlacedOperation,
  { server, bearer, mayChange = [] }: Target,
  records: Records,
): Promise<Outcome> {
  const started = performance.now()
  const durationMs = () => Math.round(performance.now() - started)
  let request: ReportStep['request']
  try {
    const ref = formatOperationRef(placed.method, placed.path)
    const isAllowed = mayChange === 'all' || mayChange.includes(ref)
    const trial = await tryOperation(document, placed, records, isAllowed, (example) => {
      if (!server && serversOf(document, placed).length === 0)
        throw new Error('The document names no server: add --server.')
      const sent = complete(outgoing({ ...example, baseUrl: server ?? example.baseUrl }), bearer)
      request = reportedRequest(sent)
      return sendRequest(sent, operationProtocol(placed.operation) === 'sse')
    })
    if (trial.skipped !== undefined) {
      const hint = trial.skipped === notOurs ? ` ${howToAllow}` : ''
      return { status: 'skipped', notRun: true, notRunReason: trial.skipped + hint }
    }
    const { refusal, findings, response } = trial
    const hint = response.status === 401 ? ` ${bearer ? tokenRefused : tokenMissing}` : ''
    return {
      status: verdictOf(trial),
      ...(refusal && { error: `The server answers: ${refusal.reason}.${hint}` }),
      assertions: findings.map(asAssertion),
      durationMs: durationMs(),
      request,
      response: reportedResponse(response),
    }
  } catch (error) {
    return { status: 'error', error: failureText(error), durationMs: durationMs(), request }
  }
}

/** Its headers are all that the answer can depend on. */
function complete(sent: Outgoing, bearer: string | undefined): Outgoing {
  const { body, headersBesideType } = sent
  const headers = headersBesideType.filter(([name]) => !bearer || headerKey(name) !== 'authorization')
  if (body.kind === 'text') headers.push(['Content-Type', body.mediaType])
  if (bearer) headers.push(['Authorization', `Bearer ${bearer}`])
  return { ...sent, headers }
}

function reportedRequest({ method, url, headers, body }: Outgoing): ReportStep['request'] {
  const { pathname, search } = new URL(url)
  const shown =
    body.kind === 'text' ? bodyValue(body.text) : body.kind === 'multipart' ? body.parts : undefined
  return { method, url, target: pathname + search, headers: Object.fromEntries(headers), body: shown }
}

const reportedResponse = ({
  status,
  statusText,
  headers,
  body,
}: ProtocolResponse): ReportStep['response'] => ({
  ...{ status, statusText, headers },
  body: bodyValue(body),
})
