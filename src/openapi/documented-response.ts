import { isRecord } from '../base/record'
import { targetOf } from './references/resolve-reference'

export interface DocumentedResponse {
  status: number
  /** Of the first content; absent when the answer has no body. */
  media?: string
  content?: unknown
}

const isStreamed = /event-stream|ndjson|json-seq/i

/** The answer that stands for an operation: its first success, else its first with a status of its own. */
export function documentedResponse(operation: unknown, document: unknown): DocumentedResponse | undefined {
  const responses = isRecord(operation) && isRecord(operation.responses) ? operation.responses : {}
  const codes = Object.keys(responses).filter((code) => /^[1-5]\d\d$/.test(code))
  const code = codes.find((each) => each.startsWith('2')) ?? codes[0]
  if (code === undefined) return undefined
  const response = targetOf(responses[code], isRecord(document) ? document : {})
  const [first] = Object.entries(isRecord(response) && isRecord(response.content) ? response.content : {})
  return { status: Number(code), ...(first && { media: first[0], content: first[1] }) }
}

/** Whether answers of this media type come piece by piece. */
export const isStreamedMedia = (media = ''): boolean => isStreamed.test(media)
