import { isRecord, textOf } from '../../base/record'
import { type OpenApiDocument, type Operation, ownMember, type PathItem } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { operationProtocol } from '../../openapi/operation-protocol'
import { getOperation } from '../../openapi/path-item'
import { dereference } from '../../openapi/references/resolve-reference'
import { joinUrl } from '../../openapi/server-url'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { isInBody } from '../../openapi/upgrade/request-20-to-30'
import { documentServers } from '../../openapi/upgrade/servers-20-to-30'
import { bodyExample } from './body-example'
import { operationBody, operationParameters, writtenParameters } from './operation-parameters'
import { requestProtocols } from './request-protocols'
import { RunnerDefaults, type RunnerSettings } from './runner-settings'
import type { SavedDebugRequest } from './saved-debug-request'
import { type ServerRow, serverRows } from './server-rows'

/** The request of an operation that nobody has edited yet; undefined when the document has no such operation. */
export function operationRequest(
  document: OpenApiDocument,
  { path, method }: EndpointLocation,
  settings: RunnerSettings = RunnerDefaults,
): SavedDebugRequest | undefined {
  const { pathItem, operation } = readPlace(document, { path, method })
  if (!operation) return undefined
  const protocol = operationProtocol(operation)
  const { method: usualMethod, urlMember, body } = requestProtocols[protocol]
  const key = `x-${protocol}`
  const config = isRecord(operation[key]) ? operation[key] : {}
  const documented = bodyExample(operationBody(document, pathItem, operation), document)
  const [server] = specServerRows(document, pathItem, operation)
  return {
    serverOverrideId: null,
    url: textOf(urlMember && config[urlMember]) || joinUrl(server?.url ?? 'http://localhost:8080', path),
    method: protocol === 'graphql' ? usualMethod : method.toUpperCase(),
    body: body?.(config) ?? documented.body,
    bodyType: protocol === 'websocket' ? 'text/plain' : documented.bodyType,
    headers: '{}',
    values: {},
    scripts: { before: '', after: '' },
    parameters: operationParameters(document, pathItem, operation).filter(
      (parameter) => !isInBody(parameter),
    ),
    settings,
  }
}

/**
 * The way back: an operation that was edited as a request, as the document should hold it. References, and parameters
 * that stand at the path, stay what they are.
 */
export function documentOperation(
  document: OpenApiDocument,
  place: EndpointLocation,
  edited: Operation,
): Operation {
  const { pathItem, operation = {} } = readPlace(document, place)
  const { parameters = [], ...rest } = edited
  const written = writtenParameters(parameters, document, pathItem, operation)
  // What somebody has written in place of a list is not ours to take.
  const listed = written.length > 0 || Array.isArray(operation.parameters) ? written : operation.parameters
  return stripDebugRequest(listed === undefined ? rest : { ...edited, parameters: listed })
}

function readPlace(document: OpenApiDocument, { path, method }: EndpointLocation) {
  const item = dereference(ownMember(document.paths, path), document)
  const pathItem: PathItem = isRecord(item) ? item : {}
  const operation = getOperation(pathItem, method)
  return { pathItem, operation: isRecord(operation) ? operation : undefined }
}

/** The servers that an operation may be sent to: its own, else its path's, else the document's. */
export const specServerRows = (
  document: OpenApiDocument,
  pathItem: PathItem,
  operation: Operation,
): ServerRow[] =>
  serverRows(operation.servers ?? pathItem.servers ?? documentServers(document), 'spec-server-')
