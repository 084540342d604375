import type { Part } from './outgoing'
import { singleLineText } from './text'

/** The header lines of a part, for programs that write a multipart body by hand. */
export function partHeaders({ name, file }: Part): string[] {
  const disposition = `Content-Disposition: form-data; name="${quoted(name)}"`
  return file
    ? [`${disposition}; filename="${quoted(file.name)}"`, `Content-Type: ${singleLineText(file.type)}`]
    : [disposition]
}

const quoted = (text: string): string => singleLineText(text).replace(/["\\]/g, '\\$&')
