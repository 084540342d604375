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
    case 'file':
      return { method, url, header, body: await fileBlob(body.file.src) }
    case 'formdata': {
      const form = multipart(await Promise.all(body.formdata.map(partOf)))
      return {
        method,
        url,
        header: withHeader(header, 'Content-Type', form.type),
        body: form.body,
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

/** A part of a form as it goes out. */
export interface FormPart {
  name: string
  /** Of a file. */
  fileName?: string | undefined
  type?: string | undefined
  content: string | Blob
}

async function partOf(field: FormField): Promise<FormPart> {
  const { key: name, contentType } = field
  const isText = 'value' in field
  const fileName = field.fileName ?? (isText ? undefined : basename(field.src))
  const usual = (fileName && mimeTypes.lookup(fileName)) || (isText ? undefined : 'application/octet-stream')
  const content = isText ? field.value : await fileBlob(field.src)
  return { name, fileName, type: contentType ?? usual, content }
}

/** A form with files, and the header that tells its boundary. */
export function multipart(parts: readonly FormPart[]): { type: string; body: Blob } {
  const boundary = `korrindal-${newId()}`
  const written = parts.flatMap(({ name, fileName, type, content }) => [
    `--${boundary}\r\nContent-Disposition: form-data; name="${quoted(name)}"`,
    fileName === undefined ? '' : `; filename="${quoted(fileName)}"`,
    type ? `\r\nContent-Type: ${type.replace(/[\r\n]+/g, ' ')}` : '',
    '\r\n\r\n',
    content,
    '\r\n',
  ])
  return {
    type: `multipart/form-data; boundary=${boundary}`,
    body: new Blob([...written, `--${boundary}--\r\n`]),
  }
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
