import { mediaTypeOf } from '../../../base/media-type'
import { inBraces, namePattern } from '../../../base/names-in-braces'
import { isRecord } from '../../../base/record'
import type { ProtocolSendOptions } from '../../../bridge/services/protocol'
import type { Operation } from '../../../openapi/document'
import { operationProtocol } from '../../../openapi/operation-protocol'
import { getOperation } from '../../../openapi/path-item'
import { fillTemplate } from '../../../openapi/path-template'
import type { SnippetParameter } from '../../../snippets/request'
import { serializeParameter } from '../../../snippets/serialize-parameter'
import { encodeComponent } from '../../../snippets/text'

/** A request as scripts see and change it. Its texts may hold {{name}}. */
export interface Draft {
  method: string
  /** Percent-encoded, but for the {{name}} in it. */
  url: string
  header: Field[]
  body?: DraftBody
}

export interface Field {
  key: string
  value: string
}

/** What its part says of itself, where somebody has said it. */
interface PartHeaders {
  contentType?: string
  /** A text may have one, too: its server then takes it for a file. */
  fileName?: string
}

export type FormField = (Field | { key: string; type: 'file'; src: string }) & PartHeaders

export type DraftBody =
  | { mode: 'raw'; raw: string }
  | { mode: 'urlencoded'; urlencoded: Field[] }
  | { mode: 'formdata'; formdata: FormField[] }
  | { mode: 'file'; file: { src: string } }

/** The operation that a request stands for; nothing when its document says nothing about it. */
export function operationOf({ spec, target }: ProtocolSendOptions): Operation | undefined {
  const pathItem = isRecord(spec.paths) ? spec.paths[target.path] : undefined
  return getOperation(pathItem, target.method)
}

/** Whoever sends no variables means every brace as it stands. */
export const fillsVariables = ({ variables, globals }: ProtocolSendOptions): boolean =>
  Boolean(variables ?? globals)

/** Where a script runs before the request, the path waits for it. */
const fillsPath = (options: ProtocolSendOptions): boolean =>
  fillsVariables(options) && Boolean(options.scripts?.before?.trim())

/** The request that the options describe. */
export function draftOf(options: ProtocolSendOptions): Draft {
  const { target, serverUrl = '', values = {} } = options
  const operation = operationOf(options)
  const declared = operation?.parameters ?? []
  const pairs = (place: 'path' | 'query' | 'header', given: Record<string, unknown> = {}) =>
    Object.entries(given).flatMap(([name, value]) => {
      const parameter = declared.find((candidate) => candidate.in === place && candidate.name === name)
      return serializeParameter({ ...(parameter as Partial<SnippetParameter>), name, in: place, value })
    })

  const path = fillTemplate(target.path, (name) => {
    const value = values.path?.[name]
    return value === undefined
      ? undefined
      : pairs('path', { [name]: value })
          .map((pair) => pair[1])
          .join(',')
  })
  const search = [
    ...wholeQueries(values.querystring).map(encodeIllegal),
    ...pairs('query', values.query).map(([name, value]) =>
      fillsVariables(options)
        ? openPlaceholders(encodeIllegal(`${name}=${value}`))
        : encodeIllegal(`${name}=${value}`),
    ),
  ]
    .filter(Boolean)
    .join('&')
  const header = pairs('header', values.header).map(([key, value]) => ({ key, value }))
  const cookies = Object.entries(values.cookie ?? {}).map(([name, value]) => `${name}=${textOf(value)}`)
  if (cookies.length > 0) addCookies(header, cookies.join('; '))
  if (operation && operationProtocol(operation) === 'sse' && !headerOf(header, 'accept')) {
    header.push({ key: 'Accept', value: 'text/event-stream' })
  }
  const body = bodyOf(values.body, headerOf(header, 'content-type')?.value)
  return {
    method: target.method.toUpperCase(),
    url: `${serverUrl}${fillsPath(options) ? openPlaceholders(encodeIllegal(path)) : encodeIllegal(path)}${search || values.querystring === '' ? `?${search}` : ''}`,
    header,
    ...(body && { body }),
  }
}

/** Repeated ones as a list, under the name as it stood first. */
export function headerRecord(header: readonly Field[]): Record<string, string | string[]> {
  const names = new Map<string, string>()
  const record = new Map<string, string | string[]>()
  for (const { key, value } of header) {
    const name = names.get(key.toLowerCase()) ?? key
    names.set(key.toLowerCase(), name)
    const before = record.get(name)
    record.set(name, before === undefined ? value : [before, value].flat())
  }
  return Object.fromEntries(record)
}

export const headerOf = (header: readonly Field[], name: string): Field | undefined =>
  header.find(({ key }) => key.toLowerCase() === name)

/** A query that came as one text stays as it was written. */
function wholeQueries(given: unknown): string[] {
  if (typeof given === 'string') return given ? [given] : []
  return Object.entries(given ?? {}).flatMap(([name, value]) =>
    typeof value === 'string'
      ? [value]
      : serializeParameter({ name, in: 'querystring', value }).map((pair) => pair.join('=')),
  )
}

/** Lets what will be filled in stand out again. */
const openPlaceholders = (encoded: string): string =>
  encoded.replace(/(?:%7B|\{){2}((?:(?!%7[BD])[^{}])+)(?:%7D|\}){2}/g, (_, name: string) =>
    inBraces(decodeURIComponent(name)),
  )

const nameOrIllegal = new RegExp(String.raw`${namePattern}|[^\x21-\x7e]+`, 'g')

/** Encodes what no request line may hold, but for the names of variables. */
export const encodeIllegal = (url: string): string =>
  url.replace(nameOrIllegal, (part) => (part.startsWith('{{') ? part : encodeComponent(part)))

function addCookies(header: Field[], cookies: string): void {
  const own = headerOf(header, 'cookie')
  if (own) own.value += `; ${cookies}`
  else header.push({ key: 'Cookie', value: cookies })
}

function bodyOf(value: unknown, contentType = ''): DraftBody | undefined {
  if (value === undefined || value === null) return undefined
  const type = mediaTypeOf(contentType)
  if (Array.isArray(value) && type === 'application/x-www-form-urlencoded') {
    return { mode: 'urlencoded', urlencoded: value.map(([key, text]) => ({ key, value: textOf(text) })) }
  }
  if (Array.isArray(value) && type === 'multipart/form-data') {
    return {
      mode: 'formdata',
      formdata: value.map(([key, content, contentType, fileName]) => ({
        ...(isRecord(content) && typeof content.__file === 'string'
          ? { key, type: 'file' as const, src: content.__file }
          : { key, value: textOf(content) }),
        ...(contentType && { contentType: String(contentType) }),
        ...(fileName && { fileName: String(fileName) }),
      })),
    }
  }
  if (isRecord(value) && typeof value.__file === 'string')
    return { mode: 'file', file: { src: value.__file } }
  return { mode: 'raw', raw: textOf(value) }
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value))
