import { isRecord, recordOf } from '../../base/record'
import type { Operation, Parameter } from '../../openapi/document'
import { joinUrl, splitUrl } from '../../openapi/server-url'
import { describeParameters, describeRequest } from './describe-request'
import { dropAbsentMembers } from './drop-absent-members'
import { realAddress } from './real-address'
import { requestProtocols } from './request-protocols'
import { debugRequestKey, parameterKey, type SavedDebugRequest } from './saved-debug-request'
import type { ScratchRequest } from './scratch-request'
import { withoutMark } from './sending/url-parameters'

/** Where a request is about to stand in a document. */
export interface OperationTarget {
  /** The origin of the request's URL when absent. */
  serverUrl?: string
  path: string
  method: string
}

type RequestSource = Pick<ScratchRequest, 'protocol' | 'operation' | 'request' | 'messages'>

/** A quick request as an operation, which carries the request itself. */
export function requestToOperation(
  { protocol, operation, request, messages = [] }: RequestSource,
  target?: OperationTarget,
): Operation {
  const key = `x-${protocol}`
  const config = isRecord(operation[key]) ? operation[key] : {}
  const { urlMember, messageType, changes } = requestProtocols[protocol]
  const { url, body } = request
  const isAimed = target !== undefined && (protocol === 'http' || protocol === 'sse')
  const aim = isAimed ? aimAt(target, request) : undefined
  const aimed = { ...request, ...aim?.request }
  const { parameters, requestBody } = isAimed
    ? describeRequest(aimed)
    : // The query of these stands in the address that they have of their own.
      { parameters: target ? describeParameters({ ...request, url: '' }) : request.parameters }
  return dropAbsentMembers({
    ...operation,
    parameters: eachOnce(parameters.filter(isNamed).map(withoutMark)),
    ...(requestBody && { requestBody }),
    [debugRequestKey]: aimed,
    ...(urlMember && {
      [key]: {
        ...config,
        [urlMember]: url,
        ...(messageType && { messages }),
        ...changes?.(config, url, body),
      },
    }),
    ...(aim?.server && { servers: [{ url: aim.server }] }),
  })
}

/** A document has each parameter once: what several rows send is a list. */
function eachOnce(parameters: readonly Parameter[]): Parameter[] {
  const found = new Map<string, Parameter>()
  for (const parameter of parameters) {
    const key = parameter.$ref ?? parameterKey(parameter.in ?? '', parameter.name ?? '')
    const first = found.get(key)
    const isList = first && recordOf(first.schema).type !== 'array'
    found.set(
      key,
      isList ? { ...first, schema: { type: 'array', items: first.schema ?? {} } } : (first ?? parameter),
    )
  }
  return [...found.values()]
}

const isNamed = (parameter: Parameter | undefined): boolean =>
  typeof parameter?.$ref === 'string' || (typeof parameter?.name === 'string' && parameter.name.trim() !== '')

/** What stood in the places of the path is the request's own. A URL that still holds {{baseUrl}} has no server yet. */
function aimAt({ serverUrl, path, method }: OperationTarget, { url, values }: SavedDebugRequest) {
  const isWhole = URL.canParse(url) && splitUrl(url) !== undefined
  // Not as written: that may hold a user name and password.
  const server = isWhole ? serverUrl || new URL(url).origin : undefined
  const [, address = '', query = ''] = /^([^?#]*)(\?[^#]*)?/s.exec(url)!
  const real = realAddress(address, path, server)
  const placed = Object.entries(real?.values ?? {}).map(([name, value]) => [
    parameterKey('path', name),
    { value, enabled: true },
  ])
  return {
    server,
    request: {
      url: server ? joinUrl(server, path) + query : (real?.url ?? address) + query,
      method: method.toUpperCase(),
      values: { ...values, ...Object.fromEntries(placed) },
    },
  }
}
