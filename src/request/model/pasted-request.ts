import { bytesOf } from '../../base/base64'
import { newId } from '../../base/id'
import { onlyNameInBraces } from '../../base/names-in-braces'
import { tryJson } from '../../base/try-json'
import type { Parameter } from '../../openapi/document'
import { before, readCurl } from '../../openapi/import/curl/read-curl'
import { readLooseJson } from '../../openapi/import/read-json'
import type { SourceBody, SourceField, SourceFormField, SourceRequest } from '../../openapi/import/source-api'
import { Warnings } from '../../openapi/import/warnings'
import type { AuthConfig } from './auth/auth-config'
import { authFromCollection } from './auth/auth-from-collection'
import { type FormFieldRow, isFormType, isFullFormType } from './form-rows'
import { realAddress } from './real-address'
import { isAbsoluteUrl } from './request-url'
import { type ParameterValues, parameterKey, parameterKeys } from './saved-debug-request'
import { queryOf, rowsAfterAddress } from './sending/query-rows'
import type { RequestState } from './sending/request-state'
import { pathPlaceholders, withUrlParameters } from './sending/url-parameters'

/** A request that somebody has copied elsewhere. Of an address alone the rest is not known. */
export interface PastedRequest {
  url: string
  more?: Pick<RequestState, 'requestMethod' | 'auth' | 'body' | 'bodyType' | 'bodyFiles'> & {
    headers: SourceField[]
    cookies: SourceField[]
    /** Its owner keeps them, and doesn't send them. */
    switchedOff: ParameterValues
  }
  /** Its body lies in a file that the command names. */
  lacksFile?: boolean
  /** What of the command goes out otherwise, one sentence each. */
  warnings?: string[]
}

/** Also after other commands, which set its variables or print its data. */
const command = new RegExp(
  String.raw`(?:^[\s\x60]*|[\n;|&(][^\S\n]*)(?:\S{0,80}[$>#%]\s+)?` +
    String.raw`(?:(?:${before.source})\s+)?(?:\w{1,80}=[^\s;|&]*\s+)?curl(?:\.exe)?\s`,
  'i',
)

/** A whole address, or the requests of curl commands; none for any other text. */
export function readPasted(text: string): PastedRequest[] {
  const typed = text.trim()
  if (isAbsoluteUrl(typed) && !/\s/.test(typed)) return [{ url: typed }]
  if (!command.test(text)) return []
  const warnings = new Warnings()
  const requests = readCurl(text, warnings, true).requests.filter(({ url }) => url)
  // Said once for all.
  return requests.map((source, place) => ({
    ...fromSource(source),
    ...(!place && { warnings: warnings.list() }),
  }))
}

/** What was saved in other programs reads like what is copied out of them. */
export function fromSource(source: Omit<SourceRequest, 'responses'>): PastedRequest {
  const { method, querystring, body } = source
  const url = withPathValues(source)
  const headers = source.headers.filter(({ name, disabled }) => name && !disabled)
  const headerValue = (wanted: string) => headers.find(({ name }) => name.toLowerCase() === wanted)?.value
  const auth = authOf(source, headerValue('authorization'))
  const declared = headerValue('content-type')
  const contentType = declared ?? typeOf(body)
  const { bodyType, ...content } = bodyOf(body, contentType)
  const cookies = (headerValue('cookie') ?? '').split(/;\s*/).filter(Boolean)
  // One without a value has no row of its own.
  const areRows = cookies.every((cookie) => /^[^=]+=./s.test(cookie))
  const settled = [
    'content-type',
    ...(areRows ? ['cookie'] : []),
    ...(auth.type === 'none' ? [] : ['authorization']),
  ]
  const kept = headers.filter(({ name }) => !settled.includes(name.toLowerCase()))
  // An empty one takes away what the format of the body says.
  const isTakenAway = declared === '' && body !== undefined
  const isTypeSaid =
    !contentType ||
    bodyType === contentType ||
    (isFormType(bodyType) && !isFullFormType(contentType, bodyType))
  return {
    url:
      (/^[a-z][a-z\d+.-]*:\/\/|^\{\{/i.test(url) ? url : `http://${url}`) +
      (querystring === undefined ? '' : `?${querystring}`),
    lacksFile: body?.kind === 'file',
    more: {
      requestMethod: method.toUpperCase(),
      auth,
      bodyFiles: undefined,
      ...content,
      bodyType,
      headers: isTypeSaid && !isTakenAway ? kept : [...kept, { name: 'Content-Type', value: contentType }],
      cookies: (areRows ? cookies : []).map((pair) => {
        const [, name = '', value = ''] = /^([^=]*)=?(.*)$/s.exec(pair)!
        return { name, value }
      }),
      switchedOff: switchedOff(source),
    },
  }
}

/** ":id" is a place in a path, also in ":id.json", and its value stands beside the address. */
function withPathValues({ url, pathValues = [] }: Pick<SourceRequest, 'url' | 'pathValues'>): string {
  const valueAt = (place: string) => pathValues.find(({ name }) => name === place)?.value
  return url.replace(
    /(?<=[^/:]\/):(([\w-]+)([^/]*))/g,
    (_, piece: string, place: string, rest: string) =>
      valueAt(piece) || (valueAt(place) || `{${place}}`) + rest,
  )
}

function typeOf(body: SourceBody | undefined): string {
  if (!body || body.kind === 'file') return body?.mediaType ?? ''
  if (body.kind === 'graphql') return 'application/json'
  if (body.mediaType || body.kind === 'form') return body.mediaType!
  return /^\s*[[{]/.test(body.text) ? 'application/json' : 'text/plain'
}

function switchedOff({ query, headers }: Pick<SourceRequest, 'query' | 'headers'>): ParameterValues {
  const off = (place: string, fields: readonly SourceField[]) =>
    fields
      .filter(({ name, disabled }) => disabled && name && !fields.some((o) => o.name === name && !o.disabled))
      .map(({ name, value }) => [parameterKey(place, name), { value, enabled: false }])
  return Object.fromEntries([...off('query', query), ...off('header', headers)])
}

function authOf({ auth }: Pick<SourceRequest, 'auth'>, header = ''): AuthConfig {
  if (auth?.signIn) return authFromCollection(auth.signIn)
  const [, kind = '', proof = ''] = /^(basic|bearer)\s+(.*)$/i.exec(header) ?? []
  if (/^bearer$/i.test(kind)) return { type: 'bearer', token: proof }
  const user = /^basic$/i.test(kind) ? plain(proof) : undefined
  // A key without a colon, or letters of another time, would go out as something else. They stay a header.
  const [, username, password = ''] = /^([^:]*):(.*)$/s.exec(user ?? '') ?? []
  return username === undefined ? { type: 'none' } : { type: 'basic', username, password }
}

function plain(base64: string): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytesOf(base64))
  } catch {
    return undefined
  }
}

function bodyOf(
  body: SourceBody | undefined,
  bodyType: string,
): Pick<RequestState, 'body' | 'bodyType' | 'bodyFiles'> {
  if (!body) return { body: '', bodyType: '' }
  const type = bodyType.split(';')[0]!.trim()
  const rows = (fields: readonly SourceFormField[]) =>
    JSON.stringify(
      fields.map(
        ({ name, value, isFile, mediaType, fileName, disabled }): FormFieldRow => ({
          id: newId(),
          key: name,
          value,
          enabled: !disabled,
          ...(mediaType && { mediaType }),
          ...(fileName && { partName: fileName }),
          ...(isFile && { file: true, files: [] }),
        }),
      ),
    )
  if (body.kind === 'form') return { body: rows(body.fields), bodyType: body.mediaType }
  if (body.kind === 'file') {
    // A form has its files in its rows.
    const shown = type && !isFormType(type) ? bodyType : 'application/octet-stream'
    const [name = ''] = /[^\\/]*$/.exec(body.path ?? '')!
    // Nothing goes out before somebody has chosen it: a command may name any file.
    return { body: '', bodyType: shown, bodyFiles: { [shown]: { id: newId(), name, path: '' } } }
  }
  // What is no JSON goes out as it was written.
  if (type === 'application/json' && !readLooseJson(body.text) && !onlyNameInBraces(body.text)) {
    return { body: body.text, bodyType: 'text/plain' }
  }
  if (!isFormType(type)) return { body: body.text, bodyType: bodyType || 'text/plain' }
  // Often the type is only what the command says of everything.
  return { body: body.text, bodyType: tryJson(body.text) === undefined ? 'text/plain' : 'application/json' }
}

/**
 * The fields of a request after somebody has pasted another one into its address. What the document gives as examples is
 * off where the pasted request has none of it: it goes out as it was copied.
 */
export function withPasted(
  { parameters, values, url: urlBefore }: Pick<RequestState, 'parameters' | 'values' | 'url'>,
  pasted: PastedRequest,
  template = '',
  server?: string,
): Partial<RequestState> {
  const { more } = pasted
  const real = realAddress(pasted.url, template, server)
  const url = real?.url ?? pasted.url
  const query = [...queryOf(url)].flatMap(([name, value]) =>
    [value].flat().map((each) => ({ name, value: each })),
  )
  const given = { query, ...(more && { header: more.headers, cookie: more.cookies }) }

  const places = pathPlaceholders(url)
  // An address that leads elsewhere has none of the places of this path.
  const placed = parameters.filter((row) => row.in !== 'path' || places.includes(row.name ?? ''))
  const known = withUrlParameters(placed, url)
  const others = takeOneByOne(given)
  for (const parameter of known) others.take(parameter)
  const added = ['header', 'cookie'].flatMap((location) =>
    (others.left[location] ?? []).map(
      ({ name }): Parameter => ({ name, in: location, schema: { type: 'string' } }),
    ),
  )
  const all = [...known, ...added]
  const next = { ...values }
  const { left, take } = takeOneByOne(given)
  for (const [place, key] of parameterKeys(all).entries()) {
    const parameter = all[place]!
    const { in: location = '', name = '', required } = parameter
    const field = take(parameter)
    if (location === 'path' && real && Object.hasOwn(real.values, name)) {
      next[key] = { value: real.values[name], enabled: true }
    } else if (left[location] && !field && !required)
      next[key] = { value: undefined, ...next[key], enabled: false }
    // A row without any value counts as one that nobody has filled in, and isn't sent.
    else if (field && location !== 'query') next[key] = { value: field.value || ' ', enabled: true }
  }
  const { headers: _, cookies: __, switchedOff = {}, ...fields } = more ?? {}
  const rows = { ...rowsAfterAddress(next, all, url, urlBefore), ...switchedOff }
  return { ...fields, url, parameters: all, values: rows }
}

/** Of several fields with one name, each row gets the next. */
function takeOneByOne(given: Record<string, readonly SourceField[]>) {
  const left = Object.fromEntries(Object.entries(given).map(([location, fields]) => [location, [...fields]]))
  const take = ({ in: location = '', name = '' }: Parameter): SourceField | undefined => {
    const spelling = (text: string) => (location === 'header' ? text.toLowerCase() : text)
    const fields = left[location] ?? []
    const index = fields.findIndex((field) => spelling(field.name) === spelling(name))
    return index < 0 ? undefined : fields.splice(index, 1)[0]
  }
  return { left, take }
}
