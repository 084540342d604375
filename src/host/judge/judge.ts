import { clipped } from '../../base/clipped'
import { isRecord, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { type Refusal, refusalOf } from '../../openapi/judge/refusal'
import { type Finding, finding, type Judgement } from '../../openapi/judge/verdict'
import { operationProtocol, type Protocol } from '../../openapi/operation-protocol'
import type { PlacedOperation } from '../../openapi/reading/operations'
import { headerOf } from '../../scenario/model/run/answer'
import { checkAnswer } from './check-answer'
import { eventsIn } from './events-in'

/** Whoever asks without a right to, or too often, learns nothing of the operation, documented or not. */
const keepsOut = [401, 403, 407, 429]

/**
 * Whether an answer is right, by the document that describes its operation.
 *
 * @param sent the headers of the request
 * @param guesses given where the request carries values that nobody knows to fit what the server holds; it names those
 *   parameters of the path
 */
export function judge(
  document: OpenApiDocument,
  placed: PlacedOperation,
  response: ProtocolResponse,
  sent: Readonly<Record<string, unknown>>,
  guesses?: readonly string[],
): Judgement {
  const { status, headers, url, redirectedFrom = url } = response
  const protocol = operationProtocol(placed.operation)
  const refusal = refusalIn(placed, protocol, response)
  if (protocol !== 'http' && protocol !== 'sse') return { findings: [], refusal }

  const { findings, code } = checkAnswer(document, placed, response)
  const hasCopy = Object.keys(sent).some((name) => /^if-(?:none-match|modified-since)$/i.test(name))
  if (status === 304 && !hasCopy && documentsBody(placed))
    return { findings: [...findings, finding('status fits the request', [noCopy])] }
  const isWrong = findings.some(({ passed }) => !passed)
  const isRedirect = status >= 300 && status < 400 && (code === undefined || code === 'default')
  if (isRedirect) return { findings: [], refusal: leadsTo(status, headerOf(headers, 'location')) }
  if (!isSamePlace(redirectedFrom, url)) {
    if (isWrong) return { findings: [], refusal: { ...leadsTo(status, url), sign: url } }
    // A page to sign in on has status 200, too.
    const isKnown = typeof tryJson(response.body) === 'object'
    if (!isKnown) return { findings: [...findings, finding(toJudge, [], [`It leads to ${url}.`])] }
  }
  if (code === undefined && keepsOut.includes(status)) return { findings: [], refusal }

  const doubt = guesses && doubtAbout(status, guesses)
  if (doubt) return { findings: [...findings.filter(({ passed }) => passed), doubt] }
  // Of some operations nothing but errors is wanted.
  const isWanted = code !== undefined && !documentsSuccess(placed)
  return { findings, ...(refusal && !isWanted && { refusal }) }
}

const noCopy = 'The server takes for granted that there is a copy of its answer, and nobody has said so.'

/** What the answer, or an event of it, says against the request. */
function refusalIn(
  { path }: PlacedOperation,
  protocol: Protocol,
  response: ProtocolResponse,
): Refusal | undefined {
  const { status, statusText, body } = response
  // Few documents mark it as what it is.
  const protocols: Protocol[] = /\/graphql\/?$/i.test(path) ? [protocol, 'graphql'] : [protocol]
  const events = eventsIn(response)
  const bodies = events ? [undefined, ...events.map(({ data }) => tryJson(data))] : [tryJson(body)]
  for (const said of bodies) {
    for (const each of protocols) {
      const refusal = refusalOf(each, { status, statusText, body: said })
      if (refusal) return refusal
    }
  }
  const failure = events?.find(
    ({ event, data }) => event === 'error' || isRecord(recordOf(tryJson(data)).error),
  )
  return (
    failure && {
      reason: `The stream tells of an error: ${clipped(failure.data, 200)}`,
      isFault: false,
      sign: 'error',
    }
  )
}

const toJudge = 'there is something to judge'

const leadsTo = (status: number, place = 'somewhere else'): Refusal => ({
  reason: `HTTP ${status}: It leads to ${place}`,
  isFault: false,
  sign: String(status),
})

function isSamePlace(one: string, other: string): boolean {
  const [a, b] = [one, other].map((url) => (URL.canParse(url) ? new URL(url).pathname : url))
  return a === b
}

function doubtAbout(status: number, guesses: readonly string[]): Finding | undefined {
  if (status === 409) return finding(toJudge, [], ['What is there already is in the way.'])
  if (![404, 410].includes(status) || guesses.length === 0) return undefined
  return finding(
    toJudge,
    [],
    [`Nobody knows whether there is something to find: give ${guesses.join(', ')} an example that exists.`],
  )
}

/** Of some operations the document says that there is never anything new. */
const documentsBody = ({ operation }: PlacedOperation): boolean =>
  Object.keys(recordOf(operation.responses)).some((code) => /^(?:2|default)/.test(code))

const documentsSuccess = ({ operation }: PlacedOperation): boolean =>
  Object.keys(recordOf(operation.responses)).some((code) => !/^[45]/.test(code))
