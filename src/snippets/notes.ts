import type { OutgoingBody, Part } from './outgoing'
import { singleLineText } from './text'

/** What the reader has to fill in before the program runs: a path for each file that the document leaves open. */
export function pathNotes(body: OutgoingBody): string[] {
  if (body.kind === 'multipart') return body.parts.flatMap(pathNote)
  return body.kind === 'file' && body.file.isPathMissing
    ? [`TODO: replace ${body.file.path} with the real local file path`]
    : []
}

export const pathNote = ({ name, file }: Part): string[] =>
  file?.isPathMissing
    ? [commentText(`TODO: replace ${file.path} with the real local file path for multipart field ${name}`)]
    : []

/** A text in which no language sees the end of a comment, or anything but a comment. */
const commentText = (text: string): string =>
  singleLineText(text)
    .replace(/[\u202A-\u202E\u2066-\u2069]/g, '')
    .replace(/\*(?=[/)])|[(/](?=\*)|\?(?=>)|\\(?=u)/g, '$& ')
    .trim()
