import { resolve } from 'node:path'
import { type JsonObject, textOf } from '../../base/record'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { longestAnswer, mostTestEvents, patienceMs, streamMs } from '../../openapi/judge/verdict'
import { type DescribedOperation, ownServers } from '../../openapi/reading/operations'
import { serversOf } from '../../openapi/reading/servers'
import { keyPlaces } from '../../openapi/reading/sign-in'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { type CredentialHome, originOf } from '../../request/model/credentials/credential-home'
import { documentOrigins } from '../../request/model/credentials/document-origins'
import { isAbsoluteUrl, typedBaseUrl } from '../../request/model/request-url'
import type { CallValues } from '../../request/model/sending/operation-call'
import { environmentUrl } from '../../request/model/server-rows'
import type { SnippetRequest } from '../../snippets/request'
import { callOperation } from '../calls/call-operation'
import { routed } from '../settings/stored-transport'
import type { LocatedOperation } from './operations'
import type { ToolContext } from './tool'

/**
 * Where the backend is, if the call or the user says so. Otherwise each operation has its own servers: also where the
 * user was offered the document's server, and left it.
 */
export function chosenBackend(
  document: OpenApiDocument,
  { baseUrl }: ToolContext,
  wanted: unknown,
  operation?: DescribedOperation,
): string | undefined {
  const given = typedBaseUrl(String(wanted ?? ''))
  if (given) return given
  const isOffered = serversOf(document).some(({ url, server }) => [url, server.url].includes(baseUrl))
  const isElsewhere = operation !== undefined && ownServers(operation) !== undefined
  // Of a path alone nobody knows the server.
  return isOffered && (isElsewhere || !isAbsoluteUrl(baseUrl)) ? undefined : typedBaseUrl(baseUrl)
}

/** The chosen backend, or the document's first server. */
export function backendOf(document: OpenApiDocument, context: ToolContext, wanted: unknown): string {
  const url = chosenBackend(document, context, wanted) ?? serversOf(document)[0]?.url
  if (!url) throw new Error('The document names no absolute server.')
  return url
}

/** What an agent signs in with goes to the document's servers and to the backend that its user has named, nowhere else. */
export const homeOfBackend = (
  document: OpenApiDocument,
  { baseUrl, specification }: ToolContext,
): CredentialHome => ({
  documentId: '',
  name: textOf(document.info?.title) || 'this document',
  file: resolve(specification.path),
  origins: [...documentOrigins(document), originOf(environmentUrl(baseUrl) ?? '') ?? []].flat(),
  environments: [],
  secrets: [],
  keys: keyPlaces(document),
  foreign: [],
})

/** Sends a request of the operation and waits for its answer. Fails in words when there is none. */
export async function callBackend(
  context: ToolContext,
  document: OpenApiDocument,
  { path, method }: Pick<LocatedOperation, 'method' | 'path'>,
  values: CallValues,
  serverUrl: string | undefined,
  signal: AbortSignal,
  auth?: AuthConfig,
): Promise<ProtocolResponse> {
  const { engine, folder } = context
  const { response, error } = await callOperation(
    {
      document,
      place: { path, method },
      values,
      serverUrl,
      auth,
      settings: {
        timeoutMs: patienceMs,
        maxStreamMs: streamMs,
        maxEvents: mostTestEvents,
        maxResponseSize: longestAnswer,
        // A redirect is an answer of its own, which the document describes.
        disableCookies: true,
        followRedirects: false,
      },
    },
    await routed({ engine, folder, home: homeOfBackend(document, context) }, folder),
    signal,
  )
  if (response) return response
  throw new Error(withHint(error))
}

/** What went wrong with a call, for an agent that can make it anew. */
export function withHint(error = ''): string {
  if (error.includes('no absolute server'))
    return `${error} Call again with a baseUrl such as "http://localhost:8080".`
  return error.includes('gets no credentials')
    ? `${error} Only servers of the document, the configured backend and this machine do: your user can configure another one.`
    : error
}

/** What an example puts into a request. */
export function valuesOf({ parameters, body }: SnippetRequest): CallValues {
  const valuesIn = (place: string): JsonObject =>
    Object.fromEntries(parameters.filter((each) => each.in === place).map(({ name, value }) => [name, value]))
  return {
    path: valuesIn('path'),
    query: valuesIn('query'),
    header: valuesIn('header'),
    cookie: valuesIn('cookie'),
    body: body?.value,
    contentType: body?.mediaType,
  }
}
