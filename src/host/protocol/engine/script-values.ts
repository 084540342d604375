/*
 * Translates between the app's plain maps and drafts and the loose objects that a script hands
 * back. Values become texts, errors become one line, and a request is rebuilt by the collection
 * library before its fields are read. From there `draftFrom` passes the body on, together with the
 * files of the earlier draft, which alone decide what may be attached.
 */
import { Request, Url } from 'postman-collection'
import { isRecord, recordOf } from '../../../base/record'
import type { TextMap } from '../../../bridge/answers'
import { rawLanguages } from '../../../openapi/import/postman/read-body'
import { type Draft, type DraftBody, encodeIllegal, type Field, type FormField, headerOf } from './draft'

/** Variables in the form in which scripts get and leave them. */
export const asScope = (values: TextMap) => ({
  values: Object.entries(values).map(([key, value]) => ({ key, value })),
})

export function valuesOf(scope: unknown): TextMap {
  const values = isRecord(scope) && Array.isArray(scope.values) ? scope.values : []
  // Of two entries with the same key, the later one wins.
  return Object.fromEntries(values.map(({ key, value }) => [String(key), textOf(value)]))
}

/**
 * Null becomes "null" and { a: 1 } becomes '{"a":1}'. JSON has no text for a function, so that one
 * falls to String.
 */
const textOf = (value: unknown): string =>
  typeof value === 'string' ? value : value === undefined ? '' : (JSON.stringify(value) ?? String(value))

export const messageOf = (error: unknown): string => {
  const { name, message } = (isRecord(error) ? error : {}) as { name?: unknown; message?: unknown }
  if (message === undefined) return String(error)
  // A TypeError keeps its name, as in "TypeError: x is not a function"; a failed assertion shows
  // its message alone.
  return name && name !== 'Error' && name !== 'AssertionError' ? `${name}: ${message}` : String(message)
}

/**
 * A request as a script has left it, or made it.
 *
 * @param before the request that the script got; it may send no other files than that one does
 */
export function draftFrom(given: unknown, before?: Draft): Draft {
  const { method, url, headers, body } = new Request(given as never)
  const written = url.toString()
  // Taken apart and put together again, an address is not always what it was.
  const isUntouched = before && new Url(before.url).toString() === written
  // Without an earlier draft the list of files is empty, so a request that a script makes itself
  // fails if it names one.
  const found = body && !body.disabled && !body.isEmpty() ? bodyFrom(body, filesOf(before?.body)) : undefined
  const header = headers.all().filter(isEnabled).map(plainField)
  const type = found?.mode === 'raw' ? typeOfLanguage(body) : undefined
  // Disabled headers are gone by now, so a Content-Type that was switched off doesn't hold back
  // the one of the language.
  if (type && !headerOf(header, 'content-type')) header.push({ key: 'Content-Type', value: type })
  return {
    method: String(method).toUpperCase(),
    url: isUntouched ? before.url : encodeIllegal(written),
    header,
    ...(found && { body: found }),
  }
}

/** A raw body may name its language in place of a header. */
function typeOfLanguage(body: unknown): string | undefined {
  const { raw } = recordOf(recordOf(body).options)
  const language = String(recordOf(raw).language)
  // An absent language has become the text "undefined", which finds nothing; own keys only, so
  // that "constructor" finds nothing either.
  return Object.hasOwn(rawLanguages, language) ? rawLanguages[language] : undefined
}

const isEnabled = ({ disabled }: { disabled?: boolean }) => !disabled
const plainField = ({ key, value }: { key: string; value: unknown }): Field => ({
  key: String(key),
  value: textOf(value),
})

function filesOf(body: DraftBody | undefined): string[] {
  if (body?.mode === 'file') return [body.file.src]
  return body?.mode === 'formdata'
    ? body.formdata.flatMap((field) => ('src' in field ? [field.src] : []))
    : []
}

type GivenBody = NonNullable<Request['body']>

function bodyFrom(body: GivenBody, allowedFiles: readonly string[]): DraftBody {
  switch (body.mode) {
    case 'urlencoded':
      return { mode: 'urlencoded', urlencoded: body.urlencoded.all().filter(isEnabled).map(plainField) }
    case 'formdata':
      return {
        mode: 'formdata',
        formdata: body.formdata
          .all()
          .filter(isEnabled)
          .map((field): FormField => {
            const { key, src, type, contentType } = field
            const { fileName } = field as { fileName?: string }
            const said = { ...(contentType && { contentType }), ...(fileName && { fileName }) }
            if (type !== 'file') return { ...plainField(field), ...said }
            // The path has to match one of the earlier draft exactly; otherwise the whole request
            // fails, rather than going out without the field.
            if (!src || !allowedFiles.includes(src)) throw new Error(noFiles)
            return { key, type, src, ...said }
          }),
      }
    case 'graphql':
      // GraphQL leaves as raw JSON text, so `draftFrom` looks for a language here too.
      return { mode: 'raw', raw: JSON.stringify(body.graphql) }
    case 'raw':
      return { mode: 'raw', raw: textOf(body.raw) }
    case 'file': {
      // Object() turns a missing file into an empty object, so that it ends in the error below and
      // not in a TypeError.
      const { src } = Object((body as { file?: unknown }).file)
      if (allowedFiles.includes(src)) return { mode: 'file', file: { src } }
      throw new Error(noFiles)
    }
    default:
      throw new Error(noFiles)
  }
}

const noFiles = 'A script may not add files to a request.'
