import { isRecord } from '../../base/record'
import { tryParseJson } from './preview/preview-text'

/** "-32601 · Method not found" of a JSON-RPC answer that is a failure. */
export function jsonRpcErrorSummary(body: unknown): string | undefined {
  const parsed = typeof body === 'string' ? tryParseJson(body) : { ok: true as const, value: body }
  const answer = parsed.ok ? parsed.value : undefined
  if (!isRecord(answer) || answer.jsonrpc !== '2.0' || !isRecord(answer.error)) return undefined
  const { code, message } = answer.error
  return typeof code === 'number' && typeof message === 'string' ? `${code} · ${message}` : undefined
}
