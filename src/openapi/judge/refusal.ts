import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { ownMember } from '../document'
import type { Protocol } from '../operation-protocol'

export interface Answer {
  status: number
  statusText?: string
  /** What the body holds. */
  body?: unknown
}

/** What a server says against a request, in the way of its protocol: several refuse with status 200. */
export interface Refusal {
  reason: string
  /** The server says that the fault is its own. */
  isFault: boolean
  /** What in the answer says so: the status, the name of a member of the body, or the address it comes from. */
  sign: string
}

export function refusalOf(protocol: Protocol, { status, statusText, body }: Answer): Refusal | undefined {
  if (status >= 400) {
    const isWeb = protocol === 'http' || protocol === 'sse'
    const reason = isWeb ? `HTTP ${status}` : statusText || `Status ${status}`
    return { reason, isFault: status >= 500, sign: String(status) }
  }
  if (!isRecord(body)) return undefined
  const saysNo = (sign: string, reason: string): Refusal => ({ reason, isFault: false, sign })
  switch (protocol) {
    case 'graphql': {
      const [error] = listOf(body.errors)
      const reason = `GraphQL: ${textOf(ownMember(error, 'message')) || 'an error'}`
      return error === undefined ? undefined : saysNo('errors', reason)
    }
    case 'a2a':
      return isRecord(body.error)
        ? saysNo('error', `A2A: ${textOf(body.error.message) || 'an error'}`)
        : failedTask(body)
    case 'mcp':
      return body.isError === true ? saysNo('isError', 'The tool reports an error.') : undefined
    default:
      return body.jsonrpc !== undefined && isRecord(body.error)
        ? saysNo('error', `JSON-RPC: ${textOf(body.error.message) || 'an error'}`)
        : undefined
  }
}

/** An agent answers a task that it has given up in the same way as one that it has done. */
function failedTask(body: JsonObject): Refusal | undefined {
  const [sign = '', holder] = Object.entries(body).find(([, value]) => isRecord(value)) ?? []
  // The task stands alone, in "task", or in what tells of its progress; JSON-RPC puts "result" around that.
  const [state] = [body, holder, ...Object.values(recordOf(holder))]
    .map((part) => textOf(recordOf(recordOf(part).status).state))
    .filter(Boolean)
  const [, how] = /^(?:TASK_STATE_)?(failed|rejected)$/i.exec(state ?? '') ?? []
  if (!how) return undefined
  const isFault = how.toLowerCase() === 'failed'
  return { reason: `A2A: The task is ${how.toLowerCase()}`, isFault, sign }
}

/** The answer as it would be had the server not refused: what fits only the real one expects the refusal. */
export function withoutRefusal<Given extends Answer>(answer: Given, { sign }: Refusal): Given {
  if (String(answer.status) === sign) return { ...answer, status: 200 }
  const { [sign]: _, ...body } = recordOf(answer.body)
  return { ...answer, body }
}
