import { isJsonType } from '../base/media-type'
import { isRecord, type JsonObject, recordOf, textOf } from '../base/record'
import { tryJson } from '../base/try-json'
import type { OpenApiDocument, Operation } from '../openapi/document'
import { ownMember } from '../openapi/document'
import { documentedResponse, isStreamedMedia } from '../openapi/documented-response'
import type { Use } from '../openapi/example-value/draft-value'
import { type ExampleMaker, exampleMaker } from '../openapi/example-value/example-maker'
import { isSampleFile } from '../openapi/example-value/sample-files'
import { isMethodToken } from '../openapi/path-item'
import { bodyTypes } from '../openapi/reading/body-types'
import { findOperation, operationParameters } from '../openapi/reading/operations'
import { serversOf } from '../openapi/reading/servers'
import { type AskedCredential, signInWays } from '../openapi/reading/sign-in'
import { type ReadReference, readerOf, strictReaderOf } from '../openapi/references/resolve-reference'
import type { FieldEncoding, SnippetBody, SnippetParameter, SnippetRequest, SnippetSecurity } from './request'
import { encodeIllegal, isEmpty, isFileValue, isStructure, jsonText, nonBlankText, valueToText } from './text'

export interface OperationToSample {
  document: OpenApiDocument
  path: string
  method: string
  /** Wins over the servers of the document. */
  serverUrl?: string | undefined
  /** Credentials by the name of their security scheme; the others become "{{name}}". */
  securityValues?: Record<string, string> | undefined
  /** Which of several ways to sign in the program shows: its place among those of `signInWays`. */
  signIn?: number | undefined
  /** Whose body it is: "answer" for what the API itself sends, with all that a server makes up. */
  bodySide?: Use['side']
  /** A reference that leads nowhere is passed over instead of failing. */
  softRefMode?: boolean | undefined
}

export const sampleOrigin = 'https://api.example.com'

/** The request that an operation of a document describes, with an example for each value. */
export function normalize(options: OperationToSample): SnippetRequest {
  if (!isRecord(options)) throw new TypeError('normalize options must be an object')
  const { document, securityValues } = options
  if (!isRecord(document)) throw new TypeError('OpenAPI document root must be a plain object')
  const read = options.softRefMode === true ? readerOf(document) : strictReaderOf(document)
  const path = nonBlankText(options.path)
  if (!path) throw new TypeError('OpenAPI path must be a non-empty string')
  const method = nonBlankText(options.method)?.toUpperCase()
  if (!isMethodToken(method)) throw new Error(`Unsupported HTTP method: ${options.method}`)
  if (!isRecord(document.paths)) throw new Error('OpenAPI document does not define a valid paths object')
  if (!Object.hasOwn(document.paths, path)) throw new Error(`Path not found: ${path}`)
  const pathItem = read(document.paths[path])
  if (!isRecord(pathItem)) throw new Error(`Invalid Path Item Object: ${path}`)
  const found = findOperation(document, { path, method })
  if (!found) throw new Error(`Operation not found: ${method} ${path}`)
  const operation = read(found.operation) as Operation

  const maker = exampleMaker(document, read)
  const parameters = operationParameters(document, found).flatMap(
    (parameter) => parameterOf(parameter, read, maker) ?? [],
  )
  return {
    method,
    baseUrl:
      nonBlankText(options.serverUrl) ?? encodeIllegal(serversOf(document, found)[0]?.url ?? sampleOrigin),
    path,
    parameters,
    headers: parameters.filter((parameter) => parameter.in === 'header'),
    body: bodyOf(operation, read, maker, options.bodySide),
    // Whoever listens does so until the end.
    ...(isStreamedMedia(documentedResponse(operation, document)?.media) && { timeoutMs: 0 }),
    security: securityOf(signInWays(document, { operation })[options.signIn ?? 0], securityValues),
  }
}

function parameterOf(
  unresolved: unknown,
  read: ReadReference,
  maker: ExampleMaker,
): SnippetParameter | undefined {
  const parameter = read(unresolved)
  if (!isRecord(parameter)) return undefined
  const name = nonBlankText(parameter.name)
  const place = nonBlankText(parameter.in)?.toLowerCase()
  if (!name || !place) return undefined
  const { explode, allowReserved } = parameter
  return {
    name,
    in: place,
    value: place === 'path' ? pathExample(parameter, read, maker) : parameterExample(parameter, read, maker),
    style: nonBlankText(parameter.style),
    ...(typeof explode === 'boolean' && { explode }),
    ...(typeof allowReserved === 'boolean' && { allowReserved }),
  }
}

/** Never an empty one, nor one that leads up: the sample that deletes one order would delete them all. */
function pathExample(parameter: JsonObject, read: ReadReference, maker: ExampleMaker): unknown {
  const example = parameterExample(parameter, read, maker)
  if (!isEmpty(example) && !/^\.{1,2}$/.test(String(example))) return example
  const schema = { ...recordOf(read(parameter.schema)), type: 'string', minLength: 1 }
  return maker.fitted('', schema, { name: textOf(parameter.name), side: 'request' })
}

/** What is described as a document of its own is sent as that document's text. */
function parameterExample(parameter: JsonObject, read: ReadReference, { exampleOf }: ExampleMaker): unknown {
  const purpose = { name: textOf(parameter.name), side: 'request' } as const
  const [mediaType, media] = Object.entries(recordOf(parameter.content))[0] ?? []
  if (mediaType === undefined || Object.hasOwn(parameter, 'schema')) return exampleOf(parameter, purpose)
  const value = exampleOf(parameter, purpose) ?? exampleOf(recordOf(read(media)), purpose)
  return typeof value === 'object' && value !== null && isJsonType(mediaType) ? jsonText(value) : value
}

function bodyOf(
  operation: JsonObject,
  read: ReadReference,
  maker: ExampleMaker,
  side: Use['side'] = 'request',
): SnippetBody | undefined {
  const content = read(ownMember(read(operation.requestBody), 'content'))
  const [mediaType] = bodyTypes(content)
  if (!mediaType?.trim()) return undefined
  const media = recordOf(read(ownMember(content, mediaType)))
  const value = asJsonText(withoutPaths(maker.bodyOf(media, mediaType, side)), mediaType)
  const encoding = formEncoding(media, read, maker)
  // No server knows a body of "image/*".
  const sent = mediaType.includes('*') && isSampleFile(value) ? value.contentType : mediaType
  return { mediaType: sent, value, ...(encoding && { encoding }) }
}

/** What a document says of the fields of a form. Of several types for a field the first one will do. */
export function formEncoding(
  media: JsonObject,
  read: ReadReference,
  maker?: ExampleMaker,
): SnippetBody['encoding'] {
  const encoding = Object.entries(recordOf(media.encoding)).flatMap(([name, written]) => {
    const { contentType, style, explode, headers } = recordOf(read(written))
    const sent = Object.entries(maker ? recordOf(headers) : {})
      .filter(([header]) => !/^content-type$/i.test(header))
      .map(([header, each]) => [
        header,
        valueToText(maker?.exampleOf(recordOf(read(each)), { name: header, side: 'request' })),
      ])
    const mediaType = /^[\w.+-]+\/[\w.+-]+(?=\s*(?:[,;]|$))/.exec(textOf(contentType).trim())?.[0]
    const field: FieldEncoding = {
      ...(mediaType && { mediaType }),
      ...(nonBlankText(style) && { style: nonBlankText(style) }),
      ...(typeof explode === 'boolean' && { explode }),
      ...(sent.length > 0 && { headers: Object.fromEntries(sent) }),
    }
    return Object.keys(field).length > 0 ? [[name, field] as const] : []
  })
  return encoding.length > 0 ? Object.fromEntries(encoding) : undefined
}

/** A text alone is no JSON without its quotes; a document may also show the JSON itself as a text. */
const asJsonText = (value: unknown, mediaType: string): unknown =>
  typeof value === 'string' && isJsonType(mediaType) && typeof tryJson(value) !== 'object'
    ? JSON.stringify(value)
    : value

/** A document that names a file of its reader would have the program send it. */
function withoutPaths(value: unknown): unknown {
  const withoutPath = (item: unknown) => (isFileValue(item) ? { ...item, path: undefined } : item)
  if (!isStructure(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [
      name,
      Array.isArray(item) ? item.map(withoutPath) : withoutPath(item),
    ]),
  )
}

const securityOf = (
  way: readonly AskedCredential[] = [],
  values: Record<string, string> | undefined,
): SnippetSecurity[] =>
  way.flatMap(({ name, scheme }) => {
    const type = nonBlankText(scheme.type)
    if (!type) return []
    return {
      name,
      type,
      scheme: nonBlankText(scheme.scheme)?.toLowerCase(),
      in: nonBlankText(scheme.in)?.toLowerCase(),
      paramName: nonBlankText(scheme.name),
      value: String(ownMember(values, name) ?? `{{${name}}}`),
    }
  })
