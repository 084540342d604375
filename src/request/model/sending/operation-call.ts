import { newId } from '../../../base/id'
import { recordOf } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { type OpenApiDocument, ownMember } from '../../../openapi/document'
import type { EndpointLocation } from '../../../openapi/move-operation'
import { operationProtocol, type Protocol } from '../../../openapi/operation-protocol'
import { findOperation } from '../../../openapi/reading/operations'
import { joinUrl } from '../../../openapi/server-url'
import type { AuthConfig } from '../auth/auth-config'
import { type FormFieldRow, isFormType } from '../form-rows'
import { protocolConfigOf } from '../grpc-call-kind'
import { operationRequest, specServerRows } from '../operation-request'
import { requestProtocols } from '../request-protocols'
import { isAbsoluteUrl } from '../request-url'
import { RunnerDefaults, type RunnerSettings } from '../runner-settings'
import { type ParameterValues, parameterKey } from '../saved-debug-request'
import type { ServerRow } from '../server-rows'
import type { Translate } from '../translate'
import type { Variable } from '../variables'
import { initialRequest } from './initial-request'
import type { ParsedOperation } from './parsed-operation'
import type { RequestContext } from './request-context'
import { placeOnServer } from './request-server'
import type { RequestState } from './request-state'
import { withUrlParameters } from './url-parameters'

/** A request of an operation, made by a program: nobody has edited it, and nothing goes out but what is given here. */
export interface OperationCall {
  document: OpenApiDocument
  /** As the document has them. */
  place: EndpointLocation
  values?: CallValues
  /** In place of the operation's own. */
  serverUrl?: string
  /** Without them every brace goes out as it stands. */
  variables?: Record<string, string>
  scripts?: { before: string; after: string }
  /** Whoever calls has filled it in. */
  auth?: AuthConfig | null
  settings?: Partial<RunnerSettings>
}

export interface CallValues {
  path?: Record<string, unknown>
  query?: Record<string, unknown>
  header?: Record<string, unknown>
  cookie?: Record<string, unknown>
  /** The whole query as a text. */
  querystring?: string
  /**
   * A text goes out as it stands, another value as JSON. A form is an object, pairs, or a text such as "a=1&b=2". For protocols that send
   * messages it is the message.
   */
  body?: unknown
  /** Of the body, in place of the documented one. */
  contentType?: string
}

/** A file that the program itself has made. A text that names one of the user's is never taken for such. */
export class OwnFile {
  constructor(
    readonly path: string,
    readonly mediaType: string,
  ) {}
}

/** The call as the other functions of this folder take it. Fails for an operation that the document doesn't have. */
export function callContext(
  { document, place, values = {}, serverUrl, variables, scripts, auth, settings }: OperationCall,
  t: Translate,
): { context: RequestContext; parsed: ParsedOperation } {
  const found = findOperation(document, place)
  const documented = operationRequest(document, place, { ...RunnerDefaults, ...settings })
  if (!found || !documented) throw new Error(`There is no operation "${place.method} ${place.path}".`)
  const op = found.operation
  const protocol = operationProtocol(op)
  const config = protocolConfigOf(op, protocol)
  const servers = specServerRows(document, found)
  const address = addressOf(protocol, place.path, documented.url, servers, serverUrl)
  const url = values.querystring ? `${address}?${values.querystring}` : address
  const opened = initialRequest({
    protocol,
    config,
    summary: '',
    isSaved: false,
    auth: { type: 'none' },
    servers: [],
    activeServerId: '',
    request: { ...documented, scripts: scripts ?? documented.scripts },
  })

  const given = documented.parameters.filter(
    ({ in: location = '', name = '' }) => ownMember(values[location as 'query'], name) !== undefined,
  )
  return {
    parsed: { doc: document, op },
    context: {
      request: {
        ...opened,
        url,
        parameters: withUrlParameters(given, url),
        values: parameterValues(values),
        ...(bodyOf(values, documented.bodyType) ?? { body: documentedMessage(protocol, opened) }),
      },
      protocol,
      document,
      auth: auth ?? { type: 'none' },
      variables: Object.entries(variables ?? {}).map(asVariable),
      isLiteral: !variables,
      baseUrl: variables?.baseUrl ?? serverUrl ?? servers[0]?.url ?? '',
      onDesktop: true,
      t,
    },
  }
}

/** What goes out when nobody has given a body. */
function documentedMessage(protocol: Protocol, { messageGroups, body }: RequestState): string {
  if (!hasOwnMessage(protocol)) return ''
  return requestProtocols[protocol].messageType ? messageGroups[0]!.body : body
}

/** These say in the document what they send, and where. */
const hasOwnMessage = (protocol: Protocol): boolean => protocol !== 'http' && protocol !== 'sse'

function addressOf(
  protocol: Protocol,
  path: string,
  documented: string,
  servers: readonly ServerRow[],
  serverUrl: string | undefined,
): string {
  if (hasOwnMessage(protocol)) {
    if (!serverUrl) return documented
    if (protocol === 'grpc') {
      const { hostname, port, protocol: scheme } = new URL(serverUrl)
      return `${hostname}:${port || (scheme === 'https:' ? 443 : 80)}`
    }
    const wanted = { id: '', name: '', url: serverUrl }
    return placeOnServer({ protocol, servers: [wanted, ...servers], isSaved: false }, documented, wanted)
  }
  const server = serverUrl ?? servers.find(({ url }) => isAbsoluteUrl(url))?.url
  if (!server) throw new Error('The document names no absolute server.')
  return joinUrl(server, path)
}

const parameterValues = ({ path, query, header, cookie }: CallValues): ParameterValues =>
  Object.fromEntries(
    Object.entries({ path, query, header, cookie }).flatMap(([location, values = {}]) =>
      Object.entries(values).map(([name, value]) => [parameterKey(location, name), { value, enabled: true }]),
    ),
  )

function bodyOf({ body, contentType, header = {} }: CallValues, documentedType: string) {
  if (body === undefined) return undefined
  const own = Object.entries(header).find(([name]) => name.toLowerCase() === 'content-type')?.[1]
  const bodyType = contentType ?? (String(own ?? '') || documentedType)
  if (isFormType(bodyType)) return { bodyType, body: JSON.stringify(formRows(body)) }
  // Whoever sends it takes it from the call.
  if (body instanceof OwnFile) return { bodyType, body: '' }
  return { bodyType, body: typeof body === 'string' ? body : JSON.stringify(body) }
}

/** Texts alone: a document or a model that names a file of the user's must not have it sent. */
function formRows(form: unknown): FormFieldRow[] {
  const given = typeof form === 'string' ? (tryJson(form) ?? [...new URLSearchParams(form)]) : form
  const fields = Array.isArray(given) ? given : Object.entries(recordOf(given))
  if (!fields.every(Array.isArray)) throw new Error('Give the fields of a form as an object.')
  return fields.flatMap(([key, value]) =>
    [value].flat().map((item) => ({
      id: newId(),
      key: String(key),
      enabled: true,
      ...(item instanceof OwnFile
        ? { value: '', file: true, files: [{ name: '', path: item.path }], mediaType: item.mediaType }
        : { value: typeof item === 'string' ? item : JSON.stringify(item) }),
    })),
  )
}

const asVariable = ([name, value]: [string, string]): Variable => ({
  id: name,
  name,
  value,
  scope: 'environment',
  enabled: true,
})
