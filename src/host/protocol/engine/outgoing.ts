import { openAsBlob } from 'node:fs'
import { open } from 'node:fs/promises'
import { basename } from 'node:path'
import mimeTypes from 'mime-types'
import { newId } from '../../../base/id'
import { type Draft, type Field, type FormField, headerOf } from './draft'

/** A request as it goes over the wire. */
export interface Outgoing {
  method: string
  url: string
  header: Field[]
  /** Read only while it is sent, and once more for each repetition: a file may be larger than the memory. */
  body?: Blob
  /** What `body` encodes, where it is a plain form: OAuth 1.0 signs the fields. */
  form?: Field[]
  /** What somebody has written of the body; files are left out. */
  text?: string
}

export async function outgoingOf({ method, url, header, body }: Draft): Promise<Outgoing> {
  switch (body?.mode) {
    case undefined:
      return { method, url, header }
    case 'raw':
      return { method, url, header, body: new Blob([body.raw]), text: body.raw }
    case 'urlencoded':
      return { method, url, header, ...encodedForm(body.urlencoded) }
    case 'formdata': {
      const boundary = `korrindal-${newId()}`
      return {
        method,
        url,
        header: withHeader(header, 'Content-Type', `multipart/form-data; boundary=${boundary}`),
        body: await multipart(body.formdata, boundary),
        text: formText(body.formdata.filter((field) => 'value' in field)),
      }
    }
  }
}

/** The body as it can be shown; none for a form that may hold files. */
export function bodyText({ body }: Draft): string | undefined {
  if (body?.mode === 'raw') return body.raw
  return body?.mode === 'urlencoded' ? formText(body.urlencoded) : undefined
}

const formText = (form: readonly Field[]): string =>
  new URLSearchParams(form.map(({ key, value }): [string, string] => [key, value])).toString()

export function encodedForm(form: Field[]): Required<Pick<Outgoing, 'body' | 'form' | 'text'>> {
  const text = formText(form)
  return { form, text, body: new Blob([text]) }
}

/** In place of whatever stands there in other letter case. */
function withHeader(header: readonly Field[], key: string, value: string): Field[] {
  const place = headerOf(header, key.toLowerCase())
  const others = header.filter((field) => field === place || field.key.toLowerCase() !== key.toLowerCase())
  return place
    ? others.map((field) => (field === place ? { key, value } : field))
    : [...others, { key, value }]
}

async function multipart(fields: readonly FormField[], boundary: string): Promise<Blob> {
  const parts = fields.map(async (field) => {
    const start = `--${boundary}\r\nContent-Disposition: form-data; name="${quoted(field.key)}"`
    const given = field.contentType?.replace(/[\r\n]+/g, ' ')
    if ('value' in field) {
      return [`${start}${given ? `\r\nContent-Type: ${given}` : ''}\r\n\r\n${field.value}\r\n`]
    }
    const type = given ?? (mimeTypes.lookup(field.src) || 'application/octet-stream')
    const name = quoted(basename(field.src))
    return [
      `${start}; filename="${name}"\r\nContent-Type: ${type}\r\n\r\n`,
      await fileBlob(field.src),
      '\r\n',
    ]
  })
  return new Blob([...(await Promise.all(parts)).flat(), `--${boundary}--\r\n`])
}

/** As browsers write names of fields and files. */
const quoted = (name: string): string =>
  name.replace(/["\r\n]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`)

async function fileBlob(path: string): Promise<Blob> {
  // A blob says of a missing file, or of a folder, only that it could not be read.
  const file = await open(path)
  try {
    await file.read(Buffer.alloc(1))
  } finally {
    await file.close()
  }
  return openAsBlob(path)
}
