import { type OutgoingBody, outgoing } from '../outgoing'
import { partHeaders } from '../part-headers'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { singleLineText } from '../text'

/** The message as it travels, for reading. */
export function http1(request: SnippetRequest): string[] {
  const { method, url, headers, body } = outgoing(request)
  const type: Pair[] =
    body.kind === 'multipart' ? [['Content-Type', `multipart/form-data; boundary=${boundary}`]] : []
  // Each line of the head is passed through `singleLineText`, since a line break inside a value
  // would read as the start of another header.
  const head = [
    `${method} ${url} HTTP/1.1`,
    ...[...headers, ...type].map(([name, value]) => `${name}: ${value}`),
  ].map(singleLineText)
  // The message is one array element with CRLF inside; the empty string yields the blank line that
  // ends the head.
  return [[...head, '', ...contentOf(body)].join('\r\n')]
}

const boundary = '----boundary'

function contentOf(body: OutgoingBody): string[] {
  if (body.kind === 'text') return [body.text]
  if (body.kind === 'file') return [`(the contents of ${body.file.path})`]
  if (body.kind !== 'multipart') return []
  const parts = body.parts.flatMap((part) => [
    `--${boundary}`,
    ...partHeaders(part),
    '',
    part.file ? `(the contents of ${part.file.path})` : part.text,
  ])
  // The last empty string puts a line break after the closing boundary.
  return [...parts, `--${boundary}--`, '']
}
