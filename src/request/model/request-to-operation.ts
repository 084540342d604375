import { inBraces, namesInBraces } from '../../base/names-in-braces'
import { isRecord, recordOf } from '../../base/record'
import type { Operation, Parameter } from '../../openapi/document'
import { templateNames } from '../../openapi/path-template'
import { joinUrl, splitUrl } from '../../openapi/server-url'
import { describeRequest } from './describe-request'
import { dropAbsentMembers } from './drop-absent-members'
import { requestProtocols } from './request-protocols'
import {
  debugRequestKey,
  type ParameterValues,
  parameterKey,
  type SavedDebugRequest,
} from './saved-debug-request'
import type { ScratchRequest } from './scratch-request'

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
  const { parameters = request.parameters, requestBody } = isAimed ? describeRequest(request) : {}
  return dropAbsentMembers({
    ...operation,
    parameters: eachOnce(parameters.filter(isNamed)),
    ...(requestBody && { requestBody }),
    [debugRequestKey]: { ...request, parameters, ...aim?.request },
    ...(urlMember && {
      [key]: {
        ...config,
        [urlMember]: url,
        ...(messageType && { messages }),
        ...changes?.(config, url, body),
      },
    }),
    ...(aim && { servers: aim.servers }),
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

/** A URL that still holds {{baseUrl}} can't be taken apart and stays as it is. */
function aimAt({ serverUrl, path, method }: OperationTarget, { url, values }: SavedDebugRequest) {
  const parts = URL.canParse(url) ? splitUrl(url) : undefined
  if (!parts) return undefined
  // Not as written: that may hold a user name and password.
  const base = serverUrl || new URL(url).origin
  const query = parts.suffix.replace(/#.*$/s, '')
  return {
    servers: [{ url: base }],
    request: {
      url: joinUrl(base, path) + query,
      method: method.toUpperCase(),
      values: { ...values, ...variablesOfPath(path, url) },
    },
  }
}

/** Where the URL had a variable, the path now has a parameter of its name: the variable is its value. */
function variablesOfPath(path: string, url: string): ParameterValues {
  const variables = templateNames(path).filter((name) => namesInBraces(url).includes(name))
  return Object.fromEntries(
    variables.map((name) => [parameterKey('path', name), { value: inBraces(name), enabled: true }]),
  )
}
