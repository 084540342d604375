import { recordOf } from '../../base/record'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { operationParameters, operationServers, type PlacedOperation } from '../../openapi/operations-of'
import { dereference } from '../../openapi/references/resolve-reference'
import { isAbsoluteUrl } from '../../request/model/request-url'
import { bodyValue } from '../../scenario/model/run/answer'
import type { CheckedAssertion, ReportStep } from '../../scenario/model/run/scenario-report'
import { statedValue } from '../../snippets/example'
import { headerKey, type Outgoing, outgoing } from '../../snippets/outgoing'
import { checkAnswer } from '../check-answer'
import { exampleRequest } from '../example-request'
import { failureText } from '../network/failure-text'
import type { Sender } from './sender'

export interface Target {
  /** In place of the document's own. */
  server?: string
  bearer?: string
}

type Outcome = Omit<ReportStep, 'index' | 'ref' | 'name' | 'method'>

/** Sends the request that the document gives as an example, and looks whether the answer is as documented. */
export async function testOperation(
  document: OpenApiDocument,
  placed: PlacedOperation,
  { server, bearer }: Target,
  sender: Sender,
): Promise<Outcome> {
  const started = performance.now()
  const durationMs = () => Math.round(performance.now() - started)
  let request: ReportStep['request']
  try {
    const example = exampleRequest(document, placed)
    const hasServer = operationServers(document, placed).length > 0 && isAbsoluteUrl(example.baseUrl)
    if (!server && !hasServer) throw new Error('The document names no server: add --server.')
    const sent = complete(outgoing({ ...example, baseUrl: server ?? example.baseUrl }), bearer)
    request = reportedRequest(sent)
    const response = await sender.send(sent)
    const { status, statusText, headers, body: text } = response
    const checks = checkAnswer(document, placed, response).map(asAssertion)
    return {
      ...verdictOf(document, placed, response, checks),
      durationMs: durationMs(),
      request,
      response: { status, statusText, headers, body: bodyValue(text) },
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

const asAssertion = ({ name, problems, unchecked = [], passed }: ReturnType<typeof checkAnswer>[number]) => ({
  name: unchecked.length > 0 ? `${name}, but for ${unchecked.join(', ')}` : name,
  passed,
  ...(problems && { error: problems.join('\n') }),
})

/** An error may be documented, and still no answer to a request that the document itself gives as an example. */
function verdictOf(
  document: OpenApiDocument,
  placed: PlacedOperation,
  { status, statusText }: ProtocolResponse,
  checks: CheckedAssertion[],
): Pick<Outcome, 'status' | 'error' | 'assertions'> {
  const hasFailed = checks.some(({ passed }) => !passed)
  const hasSuccess = Object.keys(recordOf(placed.operation.responses)).some((code) => !/^[45]/.test(code))
  if (hasFailed || status < 400 || !hasSuccess)
    return { status: hasFailed ? 'failed' : 'passed', assertions: checks }
  const answer = `${status} ${statusText}`.trim()
  const unknown = madeUpParameters(document, placed)
  if ([404, 410].includes(status) && unknown.length > 0) {
    const error = `${answer}: nobody knows whether there is something to find. Give ${unknown.join(', ')} an example that exists.`
    return { status: 'skipped', error, assertions: checks }
  }
  if (status === 409) {
    return { status: 'skipped', error: `${answer}: what is there already is in the way.`, assertions: checks }
  }
  const hint = status === 401 ? ' Is a token missing, or no longer valid?' : ''
  const refused = {
    name: 'request is accepted',
    passed: false,
    error: `The server answers ${answer}.${hint}`,
  }
  return { status: 'failed', assertions: [...checks, refused] }
}

/** Those of the path whose values stand nowhere in the document. */
const madeUpParameters = (document: OpenApiDocument, placed: PlacedOperation): string[] =>
  operationParameters(document, placed)
    .filter(({ in: place, example, examples, schema, ...parameter }) => {
      const described = recordOf(dereference(schema ?? parameter, document))
      return place === 'path' && (example ?? examples ?? statedValue(described)) === undefined
    })
    .map(({ name }) => String(name))
