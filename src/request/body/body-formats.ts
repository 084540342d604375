import type { CodeEditorProps } from '../../editor'

export interface BodyFormat {
  /** The media type; "None" for no body. */
  type: string
  /** What a button has room for, or the key of a text that says it. */
  short: string | { key: string }
  /** Of the code editor; a form has its own. */
  mode?: CodeEditorProps['mode']
}

/** What a request without a body says instead of a media type. */
export const noBody = 'None'

export const bodyFormats: readonly BodyFormat[] = [
  { type: noBody, short: { key: 'debug.msg.none' } },
  { type: 'application/json', short: 'JSON', mode: 'json' },
  { type: 'multipart/form-data', short: 'Form-data' },
  { type: 'application/x-www-form-urlencoded', short: 'URL-encoded' },
  { type: 'application/x-ndjson', short: 'NDJSON', mode: 'ndjson' },
  { type: 'application/xml', short: 'XML', mode: 'xml' },
  { type: 'text/yaml', short: 'YAML', mode: 'yaml' },
  { type: 'text/plain', short: { key: 'request.message.type.text' }, mode: 'text' },
]

const mediaType = /^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/

/** What was typed as a media type; nothing when it is none. */
export function readMediaType(typed: string): string | undefined {
  const type = typed.trim().toLowerCase()
  return mediaType.test(type) ? type : undefined
}
