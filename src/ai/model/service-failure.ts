import { isRecord, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { type RequestErrorKind, requestError } from '../../request/model/request-error'

/** The provider takes no function tools; the same can be asked in words. */
export class NativeToolsUnsupportedError extends Error {
  override name = 'NativeToolsUnsupportedError'
}

/** The request is longer than this model can read. A shorter one may do. */
export class TooLongForModelError extends Error {
  override name = 'TooLongForModelError'
  readonly code: RequestErrorKind = 'model_connection'
}

const tooLong =
  /context[ _-]?(?:length|size|window)|maximum context|(?:prompt|input) is too long|too many (?:input )?tokens/i

/** Whether a service complains about the length of a request, in whatever words: some name the tools as well. */
export const exceedsContext = (status: number, text: string): boolean =>
  [400, 413, 422, 500].includes(status) && tooLong.test(text)

/** What our own side of "/api/ai" says of a refusal, where the status alone would mislead. */
export interface Explanation {
  code: RequestErrorKind
  /** One sentence for the user. */
  message: string
  /** The service's own words. */
  detail?: string
}

export const explanationBody = (explanation: Explanation): string => JSON.stringify({ explanation })

function explanationIn(body: string): Explanation | undefined {
  const answer = tryJson(body)
  const explanation = isRecord(answer) && answer.explanation
  return isRecord(explanation) && textOf(explanation.message)
    ? (explanation as unknown as Explanation)
    : undefined
}

const refusalOfTools = new RegExp(
  [
    'unknown argument|unrecognized (?:argument|field|parameter|property)|extra (?:field|argument|input|property)',
    'unsupported|does not support|not support|invalid (?:value for|request)',
    'tool_choice|"tools"|tool call|function call|response_format|json_schema',
  ].join('|'),
  'i',
)

export interface ServiceFailure extends Error {
  /** Of the answer. */
  status: number
  /** Our own side knows what is wrong: nobody has better words. */
  isExplained: boolean
}

/** What is wrong when a service has answered with this status. */
export function serviceFailure(status: number, body: string, offeredTools: boolean): ServiceFailure {
  const explanation = explanationIn(body)
  const failure = failureOf(status, body, explanation, offeredTools)
  return Object.assign(failure, { status, isExplained: explanation !== undefined })
}

function failureOf(
  status: number,
  body: string,
  explanation: Explanation | undefined,
  offeredTools: boolean,
): Error {
  const words = explanation?.detail ?? body
  if (exceedsContext(status, words)) return new TooLongForModelError(explanation?.message ?? words)
  if (offeredTools && (status === 400 || status === 422) && refusalOfTools.test(words)) {
    return new NativeToolsUnsupportedError(words || `HTTP ${status}`)
  }
  if (explanation) return requestError(explanation.code, explanation.message)
  switch (status) {
    case 402:
      return requestError(
        'model_connection',
        'Your Korrindal AI credits are exhausted. Check your account for the reset time or subscription options.',
      )
    case 401:
      return requestError('authentication', 'Your Korrindal session has expired. Please sign in again.')
    case 429:
      return requestError(
        'model_connection',
        'Korrindal AI is busy. Wait for the current request to finish and retry.',
      )
    default:
      return requestError(
        'model_connection',
        `Korrindal AI is temporarily unavailable (HTTP ${status}). Please retry.`,
      )
  }
}
