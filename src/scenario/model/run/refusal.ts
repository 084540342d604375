import { isRecord, listOf, textOf } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import type { Protocol } from '../../../openapi/operation-protocol'
import type { ReportResponse } from './scenario-report'

/** What an answer says against its request, in the way of its protocol: several refuse with status 200. */
export function refusalOf(
  protocol: Protocol,
  { status, statusText, body }: ReportResponse,
): string | undefined {
  const isWeb = protocol === 'http' || protocol === 'sse'
  if (status >= 400) return isWeb ? `HTTP ${status}` : statusText || `Status ${status}`
  if (!isRecord(body)) return undefined
  switch (protocol) {
    case 'graphql': {
      const [error] = listOf(body.errors)
      return error === undefined ? undefined : `GraphQL: ${textOf(ownMember(error, 'message')) || 'an error'}`
    }
    case 'a2a':
      return isRecord(body.error) ? `A2A: ${textOf(body.error.message) || 'an error'}` : undefined
    case 'mcp':
      return body.isError === true ? 'The tool reports an error.' : undefined
    default:
      return undefined
  }
}
