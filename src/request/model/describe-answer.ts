import { mediaTypeOf } from '../../base/media-type'
import type { Operation, Schema } from '../../openapi/document'
import type { DebugResponse } from './debug-response'
import { bodySchema } from './describe-request'

/** Whoever describes an answer waits for it: of a longer one only the type is told. */
const longest = 2 ** 21

/** What an operation says of an answer that has come: its status, its type, and the names and types of what it holds. */
export function describeAnswer(answer: DebugResponse): NonNullable<Operation['responses']> {
  const { status, statusText, headers, body, media } = answer
  if (status === undefined) return {}
  const header = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')
  const type = mediaTypeOf(String(header?.[1] ?? ''))
  const content = type && (media || body) && { [type]: { schema: schemaOfBody(answer, type) } }
  return { [status]: { description: statusText || 'Response', ...(content && { content }) } }
}

function schemaOfBody({ body, media, cut }: DebugResponse, type: string): Schema {
  if (media && !body) return { type: 'string', format: 'binary' }
  return cut || body.length > longest ? {} : bodySchema(body, type)
}
