import type { DebugResponse } from '../debug-response'
import type { PreviewFormat } from './detect-format'

/** What a response says it is; "unknown" leaves it to the text. */
export function responsePreviewFormat({ headers, body }: DebugResponse): PreviewFormat {
  const header = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')
  const type = String(header?.[1] ?? '')
  // "application/problem+json", and what a server forgot to name.
  if (type.includes('json') || /^\s*[{[]/.test(body)) return 'json'
  if (type.includes('xml')) return 'xml'
  return type.includes('html') ? 'html' : 'unknown'
}
