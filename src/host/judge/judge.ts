import { recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { type Refusal, refusalOf } from '../../openapi/judge/refusal'
import { type Finding, finding, type Judgement } from '../../openapi/judge/verdict'
import { operationProtocol } from '../../openapi/operation-protocol'
import type { PlacedOperation } from '../../openapi/operations-of'
import { checkAnswer } from './check-answer'

/** What is known of the request beside its answer. */
export interface AboutRequest {
  /** Where it went: redirects may have been followed. */
  url?: string
  /** It carries values that nobody knows to fit what the server holds; these parameters of the path among them. */
  guesses?: readonly string[]
}

/** Whoever asks without a right to, or too often, learns nothing of the operation, documented or not. */
const keepsOut = [401, 403, 407, 429]

/** Whether an answer is right, by the document that describes its operation. */
export function judge(
  document: OpenApiDocument,
  placed: PlacedOperation,
  response: ProtocolResponse,
  { url = response.url, guesses }: AboutRequest = {},
): Judgement {
  const { status, statusText } = response
  const protocol = operationProtocol(placed.operation)
  const refusal = refusalOf(protocol, { status, statusText, body: tryJson(response.body) })
  if (protocol !== 'http' && protocol !== 'sse') return { findings: [], refusal }

  const { findings, code } = checkAnswer(document, placed, response)
  const isWrong = findings.some(({ passed }) => !passed)
  const isRedirect = status >= 300 && status < 400 && (code === undefined || code === 'default')
  if (isRedirect) return { findings: [], refusal: leadsTo(status, [response.headers.location].flat()[0]) }
  if (isWrong && !isSamePlace(url, response.url)) {
    return { findings: [], refusal: leadsTo(status, response.url) }
  }
  if (code === undefined && keepsOut.includes(status)) return { findings: [], refusal }

  const doubt = guesses && doubtAbout(status, guesses)
  if (doubt) return { findings: [...findings.filter(({ passed }) => passed), doubt] }
  // Of some operations nothing but errors is wanted.
  const isWanted = code !== undefined && !documentsSuccess(placed)
  return { findings, ...(refusal && !isWanted && { refusal }) }
}

const leadsTo = (status: number, place = 'somewhere else'): Refusal => ({
  reason: `HTTP ${status}: it leads to ${place}`,
  isFault: false,
  sign: String(status),
})

function isSamePlace(one: string, other: string): boolean {
  const [a, b] = [one, other].map((url) => (URL.canParse(url) ? new URL(url).pathname : url))
  return a === b
}

function doubtAbout(status: number, guesses: readonly string[]): Finding | undefined {
  const name = 'there is something to judge'
  if (status === 409) return finding(name, [], ['What is there already is in the way.'])
  if (![404, 410].includes(status) || guesses.length === 0) return undefined
  return finding(
    name,
    [],
    [`Nobody knows whether there is something to find: give ${guesses.join(', ')} an example that exists.`],
  )
}

const documentsSuccess = ({ operation }: PlacedOperation): boolean =>
  Object.keys(recordOf(operation.responses)).some((code) => !/^[45]/.test(code))
