import { STATUS_CODES } from 'node:http'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { SessionEvent } from '../../bridge/services/session'
import type { ScriptReport } from '../../request/model/script-report'

/** What has come back from a call. */
export interface Reply {
  /** Of any protocol, in the words of HTTP. */
  response: ProtocolResponse
  warnings: string[]
  /** Of a stream or a connection: the newest, oldest first. */
  events: SessionEvent[]
  scripts?: ScriptReport
}

/** An answer of a protocol that is not HTTP. */
export interface Said {
  status: number
  statusText?: string
  headers?: ProtocolResponse['headers']
  /** A text as it stands, or a value. */
  body: unknown
}

export function sayResponse(
  { status, statusText = STATUS_CODES[status] ?? '', headers = {}, body }: Said,
  url: string,
  tookMs: number,
): ProtocolResponse {
  const text = typeof body === 'string' ? body : (JSON.stringify(body) ?? '')
  const size = Buffer.byteLength(text)
  return { status, statusText, headers, body: text, size, url, durationMs: Math.round(tookMs) }
}
