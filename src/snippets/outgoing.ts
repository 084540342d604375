import { mediaTypeOf } from '../base/media-type'
import { tryJson } from '../base/try-json'
import { ownMember } from '../openapi/document'
import { sampleFileName } from '../openapi/example-value/sample-files'
import { buildHttpRequest } from './http-request'
import type { FieldEncoding, FileValue, SnippetBody, SnippetRequest } from './request'
import { asWritten, type Pair, serializeParameter } from './serialize-parameter'
import {
  encodeComponent,
  encodeIllegal,
  isFileValue,
  isStructure,
  jsonText,
  nonBlankText,
  valueToText,
} from './text'

/** What a program sends, decided once for all targets: they only write it down. */
export interface Outgoing {
  method: string
  url: string
  /** Without those that a client works out from the body. */
  headers: Pair[]
  /** The same for clients that are told the body's media type apart. */
  headersBesideType: Pair[]
  body: OutgoingBody
}

export type OutgoingBody =
  | { kind: 'none' }
  /** Only for targets that ask for it: servers want a length even of a POST without a body. */
  | { kind: 'empty' }
  /** `json` is what the text says, for languages that write such a value as easily. */
  | { kind: 'text'; text: string; mediaType: string; json?: object }
  | { kind: 'file'; file: PartFile; mediaType: string }
  | { kind: 'multipart'; parts: Part[] }

export interface Part {
  name: string
  /** Empty for a file. */
  text: string
  /** Of a text that is not plain. */
  type?: string
  file?: PartFile
  /** Only where the document asks for more than the name and the type; most clients can't send them. */
  headers?: Pair[]
}

export interface PartFile {
  path: string
  name: string
  type: string
  /** The document names no file: the reader has to. */
  isPathMissing: boolean
}

interface Habits {
  /** POST, PUT and PATCH go out with an empty body where the request has none. */
  emptyBody?: boolean
  /** GET and HEAD may have a body too. */
  anyMethod?: boolean
}

export function outgoing(request: SnippetRequest, habits: Habits = {}): Outgoing {
  const { url, headers } = buildHttpRequest(request)
  const method = normalizeMethod(request.method)
  const body = bodyOf(request, method, habits)
  const dropped = droppedBeside[body.kind]
  return {
    method,
    url: encodeIllegal(url),
    headers: headersWithout(headers, dropped),
    headersBesideType: headersWithout(headers, dropped.length > 0 ? [...dropped, 'content-type'] : dropped),
    body,
  }
}

const lengthHeaders = ['content-length', 'transfer-encoding']
const droppedBeside: Record<OutgoingBody['kind'], string[]> = {
  none: [],
  empty: lengthHeaders,
  text: lengthHeaders,
  file: lengthHeaders,
  multipart: [...lengthHeaders, 'content-type'],
}

export const headerKey = (name: string): string => name.trim().toLowerCase()

const headersWithout = (headers: Pair[], keys: string[]): Pair[] =>
  headers.filter(([name]) => !keys.includes(headerKey(name)))

/** A header as cURL takes it: with nothing after the colon, it would leave it out. */
export const curlHeader = ([name, value]: Pair): string => (value.trim() ? `${name}: ${value}` : `${name};`)

export const normalizeMethod = (method: unknown): string =>
  String(method ?? '')
    .trim()
    .toUpperCase() || 'GET'

function bodyOf(request: SnippetRequest, method: string, { emptyBody, anyMethod }: Habits): OutgoingBody {
  if (!request.body) {
    return emptyBody && ['POST', 'PUT', 'PATCH'].includes(method) ? { kind: 'empty' } : { kind: 'none' }
  }
  if (!anyMethod && ['GET', 'HEAD'].includes(method)) return { kind: 'none' }
  const { body } = request
  if (isMultipartBody(request)) {
    const parts = fieldsOf(body).map(([name, value, type, headers]) => ({
      ...partOf(name, value, type),
      ...(headers && { headers: Object.entries(headers) }),
    }))
    return { kind: 'multipart', parts }
  }
  const mediaType = requestContentType(request)
  return isFileValue(body.value)
    ? { kind: 'file', file: fileOf(body.value), mediaType: mediaType ?? 'application/octet-stream' }
    : textBody(request, body, mediaType)
}

function textBody(request: SnippetRequest, body: SnippetBody, mediaType = 'text/plain'): OutgoingBody {
  const text = bodyText(request, body)
  const json = isJsonBody(request) && typeof body.value !== 'string' ? tryJson(text) : undefined
  // A field "__proto__" means something else in a program.
  const isPlain = typeof json === 'object' && json !== null && !text.includes('"__proto__"')
  return { kind: 'text', text, mediaType, ...(isPlain && { json }) }
}

/** The media type of the body, as it or a header of the request says. */
export const requestContentType = (request: SnippetRequest): string | undefined =>
  nonBlankText(request.body?.mediaType) ?? headerContentType(request)

export const headerContentType = ({ headers }: SnippetRequest): string | undefined =>
  headers
    .filter(({ name }) => headerKey(name) === 'content-type')
    .flatMap(({ value }) => value)
    .map(nonBlankText)
    .find(Boolean)

const bodyType = (request: SnippetRequest): string => mediaTypeOf(requestContentType(request) ?? '')

export const isJsonBody = (request: SnippetRequest): boolean =>
  /^application\/json$|\+json$/.test(bodyType(request))

export const isFormBody = (request: SnippetRequest): boolean =>
  bodyType(request) === 'application/x-www-form-urlencoded'

const isMultipartBody = (request: SnippetRequest): boolean => bodyType(request) === 'multipart/form-data'

function bodyText(request: SnippetRequest, body: SnippetBody): string {
  const { value } = body
  if (isFormBody(request)) {
    return fieldsOf(body)
      .map(([name, item]) => `${encodeComponent(name)}=${encodeComponent(valueToText(item))}`)
      .join('&')
  }
  return typeof value === 'string' ? value : jsonText(value, 2)
}

type Field = [name: string, value: unknown, mediaType?: string, headers?: FieldEncoding['headers']]

/** A field for each member of a form; a list repeats its field, unless the document has another style for it. */
export function fieldsOf({ value, encoding }: SnippetBody): Field[] {
  if (!isStructure(value)) return []
  return Object.entries(value).flatMap(([name, items]): Field[] => {
    const { mediaType, headers, ...style }: FieldEncoding = ownMember(encoding, name) ?? {}
    return Object.keys(style).length > 0 && typeof items === 'object'
      ? serializeParameter({ name, in: 'query', value: items, ...style }, asWritten).map(([key, text]) => [
          key,
          text,
        ])
      : [items].flat().map((item) => [name, item, mediaType, headers])
  })
}

function partOf(name: string, value: unknown, mediaType?: string): Part {
  if (isFileValue(value)) {
    return { name, text: '', file: fileOf(value, mediaType) }
  }
  const type = mediaType ?? (isStructure(value) ? 'application/json' : undefined)
  return { name, text: valueToText(value), ...(type && type !== 'text/plain' && { type }) }
}

function fileOf(value: FileValue, mediaType?: string): PartFile {
  const path = nonBlankText(value.path)
  const type = mediaType ?? nonBlankText(value.contentType) ?? 'application/octet-stream'
  return {
    path: path ?? '/tmp/file.bin',
    name: nonBlankText(value.name) ?? sampleFileName(type),
    type,
    isPathMissing: path === undefined,
  }
}

interface HeaderGroup {
  name: string
  values: string[]
}

/** The headers by name in any case, as first spelled, for clients that know each name once. */
export function groupHeaders(headers: Pair[]): HeaderGroup[] {
  const groups = new Map<string, HeaderGroup>()
  for (const [name, value] of headers) {
    const group = groups.get(headerKey(name))
    if (group) group.values.push(value)
    else groups.set(headerKey(name), { name, values: [value] })
  }
  return [...groups.values()]
}

/** The same with the body's media type, for clients that would else call every body a form. */
export function typedHeaderGroups(headers: Pair[], body: OutgoingBody): HeaderGroup[] {
  const groups = groupHeaders(headers)
  const isTyped = groups.some(({ name }) => headerKey(name) === 'content-type')
  return 'mediaType' in body && !isTyped
    ? [...groups, { name: 'Content-Type', values: [body.mediaType] }]
    : groups
}
