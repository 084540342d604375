import { isRecord, recordOf } from '../base/record'
import { dereference } from './references/resolve-reference'

export interface DocumentedResponse {
  status: number
  /** Of the first content; absent when the answer has no body. */
  media?: string
  /** By media type. */
  contents: Record<string, unknown>
}

const isStreamed = /event-stream|ndjson|json-seq/i

/**
 * The answer that stands for an operation: its first success, else its first with a status of its own.
 *
 * @param others whether what is said of several statuses ("2XX") or of all others ("default") will do
 */
export function documentedResponse(
  operation: unknown,
  document: unknown,
  others = false,
): DocumentedResponse | undefined {
  const responses = isRecord(operation) ? recordOf(operation.responses) : {}
  const codes = Object.keys(responses)
  const wanted = [/^2\d\d$/, /^[1-5]\d\d$/, ...(others ? [/^2XX$/i, /^default$/, /^[1-5]XX$/i] : [])]
  const code = wanted.map((pattern) => codes.find((each) => pattern.test(each))).find(Boolean)
  if (code === undefined) return undefined
  const response = dereference(responses[code], document)
  const contents = isRecord(response) ? recordOf(response.content) : {}
  return {
    status: code === 'default' ? 200 : Number(code.replace(/XX/i, '00')),
    media: Object.keys(contents)[0],
    contents,
  }
}

/** Whether answers of this media type come piece by piece. */
export const isStreamedMedia = (media = ''): boolean => isStreamed.test(media)
