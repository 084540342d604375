import { isRecord, recordOf, textOf } from '../../base/record'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { writtenParameters } from '../../openapi/edit/written-parameters'
import type { EndpointLocation } from '../../openapi/move-operation'
import { operationProtocol } from '../../openapi/operation-protocol'
import { type DescribedOperation, findOperation } from '../../openapi/reading/operations'
import { guessedServer, serversOf } from '../../openapi/reading/servers'
import { joinUrl } from '../../openapi/server-url'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { bodyExample } from './body-example'
import { originOf } from './credentials/credential-home'
import { requestParameters } from './operation-parameters'
import { requestProtocols } from './request-protocols'
import { RunnerDefaults, type RunnerSettings } from './runner-settings'
import type { WholeRequest } from './saved-debug-request'
import { serverOf } from './sending/request-server'
import { type NameByPlace, type ServerRow, serverRows } from './server-rows'

/** The request of an operation that nobody has edited yet; undefined when the document has no such operation. */
export function operationRequest(
  document: OpenApiDocument,
  { path, method }: EndpointLocation,
  settings: RunnerSettings = RunnerDefaults,
): WholeRequest | undefined {
  const found = findOperation(document, { path, method })
  if (!found) return undefined
  const { operation } = found
  const protocol = operationProtocol(operation)
  const { method: usualMethod, urlMember, body } = requestProtocols[protocol]
  const key = `x-${protocol}`
  const config = isRecord(operation[key]) ? operation[key] : {}
  const documented = bodyExample(operation.requestBody, document)
  const [server] = specServerRows(document, found)
  return {
    serverOverrideId: null,
    url: textOf(urlMember && config[urlMember]) || joinUrl(server?.url ?? guessedServer, path),
    method: protocol === 'graphql' ? usualMethod : method.toUpperCase(),
    body: body?.(config) ?? documented.body,
    bodyType: protocol === 'websocket' ? 'text/plain' : documented.bodyType,
    headers: '{}',
    values: {},
    scripts: { before: '', after: '' },
    parameters: requestParameters(document, found),
    settings,
  }
}

/**
 * The way back: an operation that was edited as a request, as the document should hold it. References, and parameters
 * that stand at the path, stay what they are.
 *
 * @param document as it is written
 */
export function documentOperation(
  document: OpenApiDocument,
  place: EndpointLocation,
  edited: Operation,
): Operation {
  const found: DescribedOperation = findOperation(document, place) ?? { operation: {}, pathItems: [] }
  const { parameters = [], ...rest } = edited
  const written = writtenParameters(parameters, document, found)
  // What somebody has written in place of a list is not ours to take.
  const before = found.operation.parameters
  const listed = written.length > 0 || Array.isArray(before) ? written : before
  return stripDebugRequest(listed === undefined ? rest : { ...edited, parameters: listed })
}

/** Where the requests of a document go that names no server: a guess. */
export const guessedRow: ServerRow = { id: 'spec-server-guessed', name: '', url: guessedServer }

/**
 * Where the document sends an operation, the usual place first: an endpoint may have a server of its own, which is none
 * that the document lists.
 */
export function operationServerRows(
  document: OpenApiDocument,
  described: DescribedOperation,
  nameByPlace?: NameByPlace,
): ServerRow[] {
  const rows = specServerRows(document, described, nameByPlace)
  const protocol = operationProtocol(described.operation)
  const { urlMember } = requestProtocols[protocol]
  const address = textOf(urlMember && recordOf(described.operation[`x-${protocol}`])[urlMember])
  const own = serverOf(address, rows) ? undefined : originOf(address)
  if (own) return [{ id: 'spec-server-own', name: '', url: own }, ...rows]
  return rows.length > 0 ? rows : [guessedRow]
}

export const specServerRows = (
  document: OpenApiDocument,
  described: DescribedOperation,
  nameByPlace?: NameByPlace,
): ServerRow[] => serverRows(serversOf(document, described), 'spec-server-', nameByPlace)
