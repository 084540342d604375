import { mediaTypeOf } from '../../../base/media-type'
import type { DebugResponse } from '../debug-response'
import type { PreviewFormat } from './detect-format'

/** What a response says it is; "unknown" leaves it to the text. */
export function responsePreviewFormat({ headers, body }: DebugResponse): PreviewFormat {
  const header = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')
  // The name of a spreadsheet's type holds "xml", too.
  const type = mediaTypeOf(String(header?.[1] ?? ''))
  // "application/problem+json", and what a server forgot to name.
  if (/\bjson\b/.test(type) || /^\s*[{[]/.test(body)) return 'json'
  if (/[/+]xml$/.test(type)) return 'xml'
  return type.includes('html') ? 'html' : 'unknown'
}
