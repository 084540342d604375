import { randomUUID } from 'node:crypto'
import { isRecord, type JsonObject, listOf } from '../../base/record'
import type { ProtocolResponse, ProtocolSendOptions } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { resolveServerUrl } from '../../openapi/server-url'
import { normalize } from '../../snippets/normalize'
import type { LocatedOperation } from './operations'
import type { ToolContext } from './tool'

const timeoutMs = 15_000

export type RequestValues = Pick<
  NonNullable<ProtocolSendOptions['values']>,
  'path' | 'query' | 'header' | 'cookie' | 'body'
>

const isWebAddress = (url: unknown): url is string => typeof url === 'string' && /^https?:\/\//i.test(url)

/** Where the backend is: as the call says, as the user has set it, or as the document has it. */
export function backendOf(document: OpenApiDocument, { baseUrl }: ToolContext, wanted?: unknown): string {
  const given = [wanted, baseUrl].find(isWebAddress)
  if (given) return given.replace(/\/+$/, '')
  for (const server of listOf(document.servers)) {
    if (!isRecord(server) || !isWebAddress(server.url)) continue
    try {
      return resolveServerUrl(server).replace(/\/+$/, '')
    } catch {
      // A variable without a value: the next server may do.
    }
  }
  throw new Error(
    'The document names no absolute server. Call again with a baseUrl such as "http://localhost:8080".',
  )
}

/** Sends a request of the operation and waits for its answer. Fails in words when there is none. */
export async function callBackend(
  { engine }: ToolContext,
  backend: string,
  { method, path, operation }: Pick<LocatedOperation, 'method' | 'path' | 'operation'>,
  values: RequestValues,
  signal: AbortSignal,
): Promise<ProtocolResponse> {
  const answer = await engine.send(
    {
      spec: { openapi: '3.2.0', paths: { [path]: { [method]: operation } } },
      target: { path, method },
      serverUrl: backend,
      sessionId: randomUUID(),
      values,
      timeoutMs,
      maxStreamMs: timeoutMs,
      transport: {},
      runner: { requester: { disableCookies: true } },
    },
    signal,
    () => {},
  )
  if (!answer.success) throw new Error(answer.error)
  return answer.result.response
}

/** What the document's examples put into a request: no more than it needs. */
export function exampleValues(
  document: OpenApiDocument,
  { path, method, operation }: LocatedOperation,
): RequestValues {
  const { parameters, body } = normalize({ document, path, method, softRefMode: true })
  const required = new Set(
    operation.parameters
      ?.filter((each) => each.required || each.in === 'path')
      .map((each) => `${each.in} ${each.name}`),
  )
  const valuesIn = (place: string): JsonObject =>
    Object.fromEntries(
      parameters
        .filter((each) => each.in === place && required.has(`${place} ${each.name}`))
        .map(({ name, value }) => [name, value]),
    )
  return {
    path: valuesIn('path'),
    query: valuesIn('query'),
    cookie: valuesIn('cookie'),
    ...withBody(valuesIn('header'), body?.value, body?.mediaType),
  }
}

/** A body as its media type wants it, and the header that tells the type. */
export function withBody(header: JsonObject, body: unknown, mediaType = 'application/json'): RequestValues {
  if (body === undefined) return { header }
  const own = Object.entries(header).find(([name]) => name.toLowerCase() === 'content-type')?.[1]
  const type = String(own ?? mediaType)
  const isForm = /^(application\/x-www-form-urlencoded|multipart\/form-data)/i.test(type)
  return {
    header: own === undefined ? { ...header, 'Content-Type': type } : header,
    body: isForm && isRecord(body) ? Object.entries(body) : body,
  }
}
