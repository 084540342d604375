import { isRecord, type JsonObject } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import type { Parameter } from '../../../openapi/document'
import type { Protocol } from '../../../openapi/operation-protocol'
import type { AuthConfig } from '../auth/auth-config'
import { grpcCallKind } from '../grpc-call-kind'
import type { MessageGroup } from '../message-group'
import { requestProtocols } from '../request-protocols'
import {
  type ParameterValues,
  parameterKey,
  type SavedDebugRequest,
  type WholeRequest,
} from '../saved-debug-request'
import type { ServerRow } from '../server-rows'
import { normalizeMessageGroups } from './message-groups'
import { addressAfterRows, rowsAfterAddress } from './query-rows'
import { chooseServer, placeOnServer } from './request-server'
import type { RequestState } from './request-state'
import { withUrlParameters } from './url-parameters'

export interface RequestSource {
  protocol: Protocol
  summary: string
  /** The request, as described by its operation or as the user left it. */
  request: WholeRequest
  /** Its address was chosen by the user. */
  isSaved: boolean
  /** The operation's "x-<protocol>" object, likewise. */
  config: JsonObject
  auth: AuthConfig
  servers: readonly ServerRow[]
  activeServerId: string
  /** Of the first message, where there is none yet. */
  messageName?: string
}

/** The state in which a request opens. */
export function initialRequest(source: RequestSource): RequestState {
  const { summary, request, config, auth } = source
  const { parameters, values } = withHeaderRows(request)
  const messageGroups = openingMessages(source)
  const server = chooseServer({ ...source, serverOverrideId: request.serverOverrideId })
  const address = server ? placeOnServer(source, request.url, server) : request.url
  const url = addressAfterRows(address, values)
  return {
    serverId: server?.id ?? '',
    serverOverrideId: request.serverOverrideId,
    summary,
    url,
    requestMethod: request.method.toUpperCase(),
    auth,
    // A document may name a placeholder in its path, and no parameter for it.
    parameters: withUrlParameters(parameters, url),
    values: { ...rowsAfterAddress({}, parameters, url, ''), ...values },
    settings: request.settings,
    body: request.body,
    bodyType: request.bodyType,
    otherBodies: request.otherBodies,
    bodyFiles: request.bodyFiles,
    headersText: '{}',
    scripts: request.scripts,
    protocolConfig: {
      ...config,
      ...(typeof config.transport === 'string' && { transport: config.transport.toLowerCase() }),
      callKind: grpcCallKind(config.kind),
    },
    messageGroups,
    selectedMessage: messageGroups[0]!.id,
  }
}

/** Earlier requests kept their headers as a text beside the rows. It would win over what is typed into the rows. */
function withHeaderRows({ headers, parameters, values }: SavedDebugRequest) {
  const names = parameters.filter((parameter) => parameter.in === 'header').map(({ name }) => name)
  const rows: Parameter[] = [...parameters]
  const rowValues: ParameterValues = {}
  for (const [name, value] of Object.entries(readHeaders(headers))) {
    if (!names.includes(name)) rows.push({ name, in: 'header', schema: { type: 'string' } })
    rowValues[parameterKey('header', name)] = { value, enabled: true }
  }
  return { parameters: rows, values: { ...rowValues, ...values } }
}

function readHeaders(text: string): JsonObject {
  const headers = tryJson(text)
  return isRecord(headers) ? headers : {}
}

function openingMessages({
  protocol,
  config,
  request,
  messageName = 'Message 1',
}: RequestSource): MessageGroup[] {
  const groups = normalizeMessageGroups(config.messages)
  if (groups.length > 0) return groups
  const { messageType = 'text' } = requestProtocols[protocol]
  return [
    {
      id: 'message-1',
      name: messageName,
      type: messageType,
      body: messageType === 'json' ? request.body || '{}' : '',
    },
  ]
}
