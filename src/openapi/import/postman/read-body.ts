/*
 * Turns the body of a Postman request into one of the kinds text, form, file or graphql, chosen by
 * its mode. A body that is switched off, blank or without fields becomes undefined, so the request
 * counts as having none. A mode that is not known here does the same, but leaves a warning under
 * the name of the request.
 */
import { isRecord } from '../../../base/record'
import { readLooseJson } from '../read-json'
import type { SourceBody } from '../source-api'
import type { Warnings } from '../warnings'
import { fieldsOf, readField, recordsOf, textOf } from './read-fields'

/** What a raw body may be said to be written in. */
export const rawLanguages: Record<string, string> = {
  json: 'application/json',
  xml: 'application/xml',
  html: 'text/html',
  javascript: 'application/javascript',
  text: 'text/plain',
}

export function readBody(body: unknown, request: string, warnings: Warnings): SourceBody | undefined {
  if (!isRecord(body) || body.disabled === true) return undefined
  switch (body.mode) {
    case undefined:
      return undefined
    case 'raw': {
      const text = textOf(body.raw)
      const raw = isRecord(body.options) && isRecord(body.options.raw) ? body.options.raw : {}
      // An unknown or missing language gives no media type; withForm then goes by the Content-Type
      // header alone.
      const mediaType = rawLanguages[textOf(raw.language)]
      // Blank text is no body, but other text keeps its outer blanks.
      return /\S/.test(text) ? { kind: 'text', text, ...(mediaType && { mediaType }) } : undefined
    }
    case 'urlencoded':
      return form('application/x-www-form-urlencoded', fieldsOf(body.urlencoded))
    case 'formdata': {
      const fields = recordsOf(body.formdata).map((field) => ({
        ...readField(field),
        isFile: field.type === 'file',
        ...(field.contentType ? { mediaType: textOf(field.contentType) } : {}),
        ...(field.fileName ? { fileName: textOf(field.fileName) } : {}),
      }))
      return form('multipart/form-data', fields)
    }
    case 'file':
      return { kind: 'file', ...(isRecord(body.file) && { path: textOf(body.file.src) }) }
    case 'graphql': {
      const { query, variables, operationName } = isRecord(body.graphql) ? body.graphql : {}
      // The parsed value is kept beside the text, and is left out where the variables can't be
      // read or are null.
      const read = typeof variables === 'string' ? readLooseJson(variables)?.value : variables
      const operation = operationName ? { operationName: textOf(operationName) } : {}
      // Variables given as text stay as typed, since a reference such as {"id": {{id}}} is no JSON
      // and could not be written anew from a parsed value.
      const typed = typeof variables === 'string' ? variables.trim() : JSON.stringify(variables)
      // The text is put together by hand for the same reason: the query "{pet}" with those
      // variables gives {"query": "{pet}", "variables": {"id": {{id}}}}.
      const members = [
        ...Object.entries({ query: textOf(query), ...operation }).map(([name, text]) =>
          [name, text].map((part) => JSON.stringify(part)).join(': '),
        ),
        ...(typed && typed !== 'null' ? [`"variables": ${typed}`] : []),
      ]
      return {
        kind: 'graphql',
        query: textOf(query),
        ...(read !== undefined && read !== null && { variables: read }),
        ...operation,
        text: `{${members.join(', ')}}`,
      }
    }
    default:
      warnings.add(`Bodies of the kind "${textOf(body.mode)}" were left out`, request)
      return undefined
  }
}

const form = (
  mediaType: string,
  fields: Extract<SourceBody, { kind: 'form' }>['fields'],
): SourceBody | undefined => (fields.length > 0 ? { kind: 'form', mediaType, fields } : undefined)
