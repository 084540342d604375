/*
 * Converts the state of a debug session into the request that the code samples are generated from.
 * Variables are filled in first, then address, query, headers and credentials are brought
 * together, and last of all they become a list of parameters beside the body. The order matters:
 * credentials are written into the same header and query objects that are listed afterwards. An
 * address, headers or JSON body that can't be used ends in a request error with a translated
 * message.
 */
import { isJsonType } from '../../base/media-type'
import { fillBraces, fillTexts, hasBraces, inBraces, type ValueFor } from '../../base/names-in-braces'
import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { isXmlMedia } from '../../openapi/example-value/xml-text'
import { readerOf } from '../../openapi/references/resolve-reference'
import { holdsOnlyVariables } from '../../openapi/secrets/stand-in'
import { publicValue } from '../../openapi/secrets/value'
import { splitUrl } from '../../openapi/server-url'
import { applyBrowserAuth } from '../../request/model/auth/apply-browser-auth'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { filledAuth } from '../../request/model/auth/documented-auth'
import { bodyFileOf } from '../../request/model/body-formats'
import { fillAnyJson } from '../../request/model/fill-json'
import { fillXml } from '../../request/model/fill-xml'
import { type FormFieldRow, isFormType, parseFormRows } from '../../request/model/form-rows'
import { requestError } from '../../request/model/request-error'
import { fillAddress } from '../../request/model/sending/fill-address'
import { styledRows } from '../../request/model/sending/form-pairs'
import { documentedMedia, type ParsedOperation } from '../../request/model/sending/parsed-operation'
import { isSameQueryValue, queryOf } from '../../request/model/sending/query-rows'
import { queryWithout, typedQuery } from '../../request/model/sending/request-address'
import { requestCookies } from '../../request/model/sending/request-headers'
import type { RequestState } from '../../request/model/sending/request-state'
import type { RequestValues } from '../../request/model/sending/request-values'
import { strictJson } from '../../request/model/strict-json'
import type { Translate } from '../../request/model/translate'
import { formEncoding } from '../../snippets/normalize'
import type { FileValue, SnippetParameter, SnippetRequest } from '../../snippets/request'
import type { DebugSession } from '../session/debug-session'

/**
 * The open request as the samples take it: with the values of its variables, so that the program sends the same. What is
 * not known before it is sent stays a name that its reader fills in. Scripts have no part in it.
 *
 * @param hidesSecrets names stand also in place of what is secret, in a variable or typed without one
 */
export function snippetRequestFromSession(
  {
    store,
    protocol,
    parsed,
    requestValues,
    knownValue: valueFor,
  }: Pick<DebugSession, 'store' | 'protocol' | 'parsed' | 'requestValues' | 'knownValue'>,
  t: Translate,
  hidesSecrets = false,
): SnippetRequest {
  const state = store.getState()
  // The second argument is false when secrets are hidden, so the lookup knows which kind of value
  // is wanted.
  const knownValue = (name: string) => valueFor(name, !hidesSecrets)
  // Without hiding, values pass unchanged. Otherwise a name in braces replaces what counts as
  // secret, `{{secret}}` where there is no better one.
  const open = (value: unknown, name?: string) =>
    hidesSecrets ? publicValue(value, name, (_, called = 'secret') => inBraces(called)) : value
  const { parameters, settings } = state
  const url = fillAddress(state.url, knownValue, t)
  const ownAuth = filledAuth(state.auth)
  // Names go in before variables are filled. Afterwards, the value of a variable would look like a
  // secret typed by hand.
  const auth = fillTexts(hidesSecrets ? authWithNames(ownAuth) : ownAuth, knownValue) as AuthConfig
  const { origin, path } = addressOf(url, t)

  const values = fillTexts(requestValues(), knownValue) as RequestValues
  const { path: pathValues = {}, cookie = {}, ...given } = values
  const typed = queryOf(url)
  // A value that the address already has stays there, in its place. Only one that differs goes on
  // as a parameter: with ?page=1 and a value of 2, page is kept here and taken out of the typed
  // query below.
  const query = Object.fromEntries(
    Object.entries(given.query ?? {}).filter(([name, value]) => !isSameQueryValue(value, typed.get(name))),
  ) as Record<string, string>
  // Headers typed as JSON come last and replace a parameter of the same name.
  const headers = {
    ...given.header,
    ...extraHeaders(fillAnyJson(state.headersText, knownValue), t),
  } as Record<string, string>
  const { username = '', password = '' } = auth
  // Looked at after filling, so a password whose variable is known is sent in the ordinary way,
  // and only `{{pass}}` without a value counts as open.
  const isOpen = auth.type === 'basic' && hasBraces(username + password)
  // Base64 would hide what is still to be filled in.
  if (isOpen) headers.Authorization = `Basic ${inBraces(`${username}:${password}`)}`
  else applyBrowserAuth(auth, headers, query, t)
  // Further keys apply beside the main credentials, also beside an open Basic pair. One without a
  // value is left out. This has to come before the entries are made, because it adds to headers
  // and query.
  for (const key of Object.values(auth.keys ?? {})) if (key.value) applyBrowserAuth(key, headers, query, t)
  // As they are sent: nobody has asked for another spelling.
  const cookies = Object.entries(requestCookies(parameters, cookie)).map(
    ([name, value]) => `${name}=${value}`,
  )
  // A missing header becomes an empty list, which vanishes in flat(), so there is no leading
  // separator. With `a=1` typed and a cookie `sid=2`, the result is `a=1; sid=2`.
  if (cookies.length > 0) headers.Cookie = [headers.Cookie ?? [], cookies].flat().join('; ')

  const entriesOf = (place: string, values: Record<string, unknown>): SnippetParameter[] =>
    Object.entries(values).map(([name, value]) => {
      // A header typed by hand or a credential usually has no documented parameter. It then gets
      // no style, and allowReserved is false.
      const { style, explode, allowReserved } =
        parameters.find((parameter) => parameter.in === place && parameter.name === name) ?? {}
      return {
        name,
        in: place,
        value: open(value, name),
        style,
        explode,
        allowReserved: allowReserved === true,
      }
    })
  // Names that are sent as query parameters are taken out of the typed query, else they would
  // occur twice. A chosen file goes before a typed body. No security is passed on, since the
  // credentials are in the headers and the query by now.
  return {
    timeoutMs: settings.timeoutMs,
    method: state.requestMethod,
    baseUrl: origin,
    path,
    typedQuery: queryWithout(typedQuery(String(open(url))) ?? '', Object.keys(query)),
    parameters: [...entriesOf('path', pathValues), ...entriesOf('query', query)],
    headers: entriesOf('header', headers),
    body:
      fileOf(state) ??
      bodyOf(
        filledBody(state, knownValue),
        protocol === 'graphql' ? 'application/json' : state.bodyType,
        parsed,
        t,
      ),
    security: [],
  }
}

/**
 * Puts names in place of credentials typed as they are. Those made only of variables stay, because
 * they show a name already.
 */
function authWithNames(auth: AuthConfig): AuthConfig {
  // A copy, so that the object handed in keeps its credentials.
  const named = { ...auth }
  for (const name of ['token', 'password', 'value'] as const) {
    const typed = auth[name]
    // `sesame` as a token becomes `{{token}}`, and as the value of an API key `{{apiKey}}`. Empty
    // fields stay empty.
    if (typed && !holdsOnlyVariables(typed)) named[name] = inBraces(name === 'value' ? 'apiKey' : name)
  }
  // Each further key is called by its own name, so that several can be told apart: the key `app`
  // gives `{{app}}`.
  const keys = Object.entries(auth.keys ?? {}).map(([name, key]) => [
    name,
    key.value && !holdsOnlyVariables(key.value) ? { ...key, value: inBraces(name) } : key,
  ])
  if (keys.length > 0) named.keys = Object.fromEntries(keys)
  return named
}

function addressOf(url: string, t: Translate) {
  const parsed = URL.canParse(url) ? new URL(url) : undefined
  if (!parsed?.host || !/^https?:$/.test(parsed.protocol)) {
    throw requestError('invalid_request', t('debug.errors.invalidBaseUrl'))
  }
  // Not the parser's path, which has placeholders encoded.
  return { origin: parsed.origin, path: splitUrl(url)?.path ?? parsed.pathname }
}

/**
 * Blank text counts as no headers. A list, broken JSON or a value that isn't text is refused as a
 * whole: {"X-Count": 1} throws.
 */
function extraHeaders(text: string, t: Translate): Record<string, string> {
  const headers = tryJson(text.trim() || '{}')
  if (isRecord(headers) && Object.values(headers).every((value) => typeof value === 'string')) {
    return headers as Record<string, string>
  }
  throw requestError('invalid_request', t('debug.errors.headersObject'))
}

/** A form is kept as JSON, too. */
const filledBody = ({ body, bodyType }: RequestState, valueFor: ValueFor): string =>
  isJsonType(bodyType) || isFormType(bodyType)
    ? fillAnyJson(isFormType(bodyType) ? body : strictJson(body), valueFor)
    : (isXmlMedia(bodyType) ? fillXml : fillBraces)(body, valueFor)

/**
 * Undefined without a file, which lets the caller go on to the typed body. Only name and path are
 * handed on, not the content.
 */
function fileOf(state: RequestState): SnippetRequest['body'] {
  const file = bodyFileOf(state)
  if (!file) return undefined
  const { name, path } = file
  return { mediaType: state.bodyType, value: { __file: true, name, path } satisfies FileValue }
}

function bodyOf(
  body: string,
  mediaType: string,
  parsed: ParsedOperation,
  t: Translate,
): SnippetRequest['body'] {
  // An empty text means no body at all, not even a media type.
  if (!body) return undefined
  if (isFormType(mediaType)) {
    // Rows that are switched off or have no key are dropped before styles are applied.
    const rows = styledRows(
      parseFormRows(body).filter(({ enabled, key }) => enabled && key),
      mediaType,
      parsed,
    )
    // The media type set on a row is put after the documented one when both are joined below, so
    // it wins for that field.
    const own = rows.flatMap((row) => (row.mediaType ? [[row.key, { mediaType: row.mediaType }]] : []))
    const documented = formEncoding(documentedMedia(parsed, mediaType), readerOf(parsed.doc))
    // Their style is written already.
    const types = Object.entries(documented ?? {}).map(([name, { mediaType }]) => [name, { mediaType }])
    return { mediaType, value: formOf(rows), encoding: Object.fromEntries([...types, ...own]) }
  }
  // Only to find mistakes: parsing would round long numbers.
  if (isJsonType(mediaType) && !hasBraces(body) && tryJson(body) === undefined) {
    // A body with a name left in braces never gets here: {"n": {{count}}} is valid only once its
    // reader has filled it in.
    throw requestError('invalid_request', t('debug.schemaEditor.validJson'))
  }
  // Passed on as text, so 9007199254740993 keeps its last digit.
  return { mediaType, value: body }
}

/** A field that occurs several times gives a list. */
function formOf(rows: FormFieldRow[]): Record<string, unknown[]> {
  // Every field holds a list, also one that occurs once: two rows `tag` with a and b give { tag:
  // ['a', 'b'] }.
  const fields: Record<string, unknown[]> = {}
  for (const { key, value, file, files = [] } of rows) {
    // A file row gives one entry for each of its files. Without any, its field is there with an
    // empty list.
    const values = file ? files.map(({ name, path }): FileValue => ({ __file: true, name, path })) : [value]
    fields[key] = [...(fields[key] ?? []), ...values]
  }
  return fields
}
