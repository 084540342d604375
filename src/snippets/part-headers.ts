import type { Part } from './outgoing'
import { singleLineText } from './text'

/** The header lines of a part, for programs that write a multipart body by hand. */
export function partHeaders({ name, type = '', file, headers = [] }: Part): string[] {
  const disposition = `Content-Disposition: form-data; name="${quoted(name)}"`
  const fileName = file ? `; filename="${quoted(file.name)}"` : ''
  const mediaType = singleLineText(file?.type ?? type)
  return [
    disposition + fileName,
    ...(mediaType ? [`Content-Type: ${mediaType}`] : []),
    ...headers.map(([header, value]) => singleLineText(`${header}: ${value}`)),
  ]
}

const quoted = (text: string): string => singleLineText(text).replace(/["\\]/g, '\\$&')
