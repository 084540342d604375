import { recordOf } from '../base/record'
import { bodyTypes } from './reading/body-types'
import { dereference } from './references/resolve-reference'

export interface DocumentedResponse {
  status: number
  /** That counts; absent when the answer has no body. */
  media?: string
  /** By media type. */
  contents: Record<string, unknown>
  /** By name, as written. */
  headers: Record<string, unknown>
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
  const codes = Object.keys(recordOf(recordOf(operation).responses))
  const wanted = [/^2\d\d$/, /^[1-5]\d\d$/, ...(others ? [/^2XX$/i, /^default$/, /^[1-5]XX$/i] : [])]
  const code = wanted.map((pattern) => codes.find((each) => pattern.test(each))).find(Boolean)
  if (code === undefined) return undefined
  return responseAt(operation, document, code, code === 'default' ? 200 : Number(code.replace(/XX/i, '00')))
}

/** What the document says of an answer with this status; nothing where it says nothing. */
export function responseWith(
  operation: unknown,
  document: unknown,
  status: number,
): DocumentedResponse | undefined {
  const codes = Object.keys(recordOf(recordOf(operation).responses))
  const names = [String(status), `${String(status)[0]}XX`, 'DEFAULT']
  const code = names.map((name) => codes.find((each) => each.toUpperCase() === name)).find(Boolean)
  return code === undefined ? undefined : responseAt(operation, document, code, status)
}

function responseAt(operation: unknown, document: unknown, code: string, status: number): DocumentedResponse {
  const response = recordOf(dereference(recordOf(recordOf(operation).responses)[code], document))
  // The specification allows no reference in these places, and people write it all the same.
  const contents = recordOf(dereference(response.content, document))
  const headers = recordOf(dereference(response.headers, document))
  return { status, media: bodyTypes(contents)[0], contents, headers }
}

/** Whether answers of this media type come piece by piece. */
export const isStreamedMedia = (media = ''): boolean => isStreamed.test(media)
