/*
 * Turns an untyped record into a DebugResponse by trying alternative member names in turn, and
 * gives null for anything that is no record.
 */
import { isRecord } from '../../../base/record'
import type { DebugResponse } from '../../../request/model/debug-response'

/** The host's record of a response, whichever of its names the host has used. */
export function readResponse(record: unknown): DebugResponse | null {
  if (!isRecord(record)) return null
  const { status = record.code, statusText, headers, text, timings } = record
  const body = text ?? record.body ?? record.data ?? ''
  const duration = (isRecord(timings) ? timings.durationMs : undefined) ?? record.durationMs
  // Number(null) is 0, so without the null check a null status would become 0. A status such as
  // "200" becomes the number 200.
  return {
    ...(Number.isFinite(Number(status)) && status !== null && { status: Number(status) }),
    ...(typeof statusText === 'string' && { statusText }),
    headers: isRecord(headers) ? (headers as DebugResponse['headers']) : {},
    body: typeof body === 'string' ? body : JSON.stringify(body, null, 2),
    ...(typeof duration === 'number' && { durationMs: duration }),
  }
}
