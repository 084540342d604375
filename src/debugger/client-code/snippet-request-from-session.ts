import { isJsonType } from '../../base/media-type'
import { hasBraces } from '../../base/names-in-braces'
import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { readerOf } from '../../openapi/references/resolve-reference'
import { splitUrl } from '../../openapi/server-url'
import { applyBrowserAuth } from '../../request/model/auth/apply-browser-auth'
import { filledAuth } from '../../request/model/auth/documented-auth'
import { type FormFieldRow, isFormType, parseFormRows } from '../../request/model/form-rows'
import { requestError } from '../../request/model/request-error'
import { documentedMedia, type ParsedOperation } from '../../request/model/sending/parsed-operation'
import type { RequestState } from '../../request/model/sending/request-state'
import type { Translate } from '../../request/model/translate'
import { formEncoding } from '../../snippets/normalize'
import type { FileValue, SnippetParameter, SnippetRequest } from '../../snippets/request'
import type { DebugSession } from '../session/debug-session'

/** The open request as the samples take it. Variables stay as they are written; scripts have no part in it. */
export function snippetRequestFromSession(
  {
    store,
    protocol,
    parsed,
    requestValues,
  }: Pick<DebugSession, 'store' | 'protocol' | 'parsed' | 'requestValues'>,
  t: Translate,
): SnippetRequest {
  const state = store.getState()
  const { url, parameters, settings, auth } = state
  const { origin, path, search } = addressOf(url, t)

  const { path: pathValues = {}, cookie = {}, ...given } = requestValues()
  const query = { ...queryOf(search), ...given.query } as Record<string, string>
  const headers = { ...given.header, ...extraHeaders(state.headersText, t) } as Record<string, string>
  applyBrowserAuth(filledAuth(auth, parsed), headers, query, t)

  const entriesOf = (place: string, values: Record<string, unknown>): SnippetParameter[] =>
    Object.entries(values).map(([name, value]) => {
      const { style, explode, allowReserved } =
        parameters.find((parameter) => parameter.in === place && parameter.name === name) ?? {}
      return { name, in: place, value, style, explode, allowReserved: allowReserved === true }
    })
  return {
    timeoutMs: settings.timeoutMs,
    method: state.requestMethod,
    baseUrl: origin,
    path,
    parameters: [
      ...entriesOf('path', pathValues),
      ...entriesOf('query', query),
      ...entriesOf('cookie', cookie),
    ],
    headers: entriesOf('header', headers),
    body: bodyOf(state, protocol === 'graphql' ? 'application/json' : state.bodyType, parsed, t),
    security: [],
  }
}

function addressOf(url: string, t: Translate) {
  const parsed = URL.canParse(url) ? new URL(url) : undefined
  if (!parsed?.host || !/^https?:$/.test(parsed.protocol)) {
    throw requestError('invalid_request', t('debug.errors.invalidBaseUrl'))
  }
  // Not the parser's path, which has placeholders encoded.
  return { origin: parsed.origin, path: splitUrl(url)?.path ?? parsed.pathname, search: parsed.searchParams }
}

/** A name that occurs several times gives a list. */
const queryOf = (search: URLSearchParams) =>
  Object.fromEntries(
    [...new Set(search.keys())].map((name) => {
      const values = search.getAll(name)
      return [name, values.length > 1 ? values : values[0]]
    }),
  )

function extraHeaders(text: string, t: Translate): Record<string, string> {
  const headers = tryJson(text.trim() || '{}')
  if (isRecord(headers) && Object.values(headers).every((value) => typeof value === 'string')) {
    return headers as Record<string, string>
  }
  throw requestError('invalid_request', t('debug.errors.headersObject'))
}

function bodyOf(
  { body }: RequestState,
  mediaType: string,
  parsed: ParsedOperation,
  t: Translate,
): SnippetRequest['body'] {
  if (!body) return undefined
  if (isFormType(mediaType)) {
    const encoding = formEncoding(documentedMedia(parsed, mediaType), readerOf(parsed.doc))
    return { mediaType, value: formOf(parseFormRows(body)), encoding }
  }
  // Only to find mistakes: parsing would round long numbers.
  if (isJsonType(mediaType) && !hasBraces(body) && tryJson(body) === undefined) {
    throw requestError('invalid_request', t('debug.schemaEditor.validJson'))
  }
  return { mediaType, value: body }
}

/** A field that occurs several times gives a list. */
function formOf(rows: FormFieldRow[]): Record<string, unknown[]> {
  const fields: Record<string, unknown[]> = {}
  for (const { key, value, enabled, file, files = [] } of rows) {
    if (!enabled || !key) continue
    const values = file ? files.map(({ name, path }): FileValue => ({ __file: true, name, path })) : [value]
    fields[key] = [...(fields[key] ?? []), ...values]
  }
  return fields
}
