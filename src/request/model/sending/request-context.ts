import type { ValueFor } from '../../../base/names-in-braces'
import type { OpenApiDocument } from '../../../openapi/document'
import type { Protocol } from '../../../openapi/operation-protocol'
import type { AuthConfig } from '../auth/auth-config'
import { fillJson } from '../fill-json'
import { fillXml } from '../fill-xml'
import { generatedFor } from '../generated-values'
import { isOpenJson } from '../strict-json'
import type { Translate } from '../translate'
import { substituteVariables, type Variable } from '../variables'
import { fillAddress } from './fill-address'
import type { RequestState } from './request-state'

/** All that decides what a request will look like when it goes out. */
export interface RequestContext {
  request: RequestState
  protocol: Protocol
  /** The root of references. */
  document?: OpenApiDocument
  /** The path of its operation. */
  template?: string
  /** As it applies now: a token may have been refreshed. */
  auth: AuthConfig
  /** Those of the selected server. */
  variables: readonly Variable[]
  /** To whom those belong that a script adds to the environment. */
  variableHome?: string
  /** Whose request it is. */
  documentId?: string
  environmentName?: string | undefined
  /** Every brace means itself: whoever made the request knows no variables. */
  isLiteral?: boolean
  /** With the mistakes that somebody wants its server to judge: values that are missing, a body that is no JSON. */
  isAsItIs?: boolean
  baseUrl: string
  /** What {{$guid}} and its like make up, where the request has one. */
  generated?: ValueFor
  /** The page has a host that sends for it. */
  onDesktop: boolean
  t: Translate
}

/** The same with what makes up the values of {{$guid}} and its like. */
export const withGenerated = async (context: RequestContext): Promise<RequestContext> => {
  const { request, auth, variables } = context
  return { ...context, generated: await generatedFor([request, auth, variables]) }
}

/** Whether the host fills in variables and authentication itself, after the request's scripts have run. */
export const isResolvedByHost = ({ onDesktop, protocol, request }: RequestContext): boolean =>
  onDesktop &&
  (protocol === 'http' ||
    protocol === 'sse' ||
    (protocol === 'a2a' && request.protocolConfig.binding !== 'GRPC'))

/** Whether a script may still change what the path holds. */
export const isPathFilledLater = (context: RequestContext): boolean =>
  isResolvedByHost(context) && !context.isLiteral && context.request.scripts.before.trim() !== ''

/** An MCP server that runs as a process of this machine has neither address nor headers. */
export const isLocalProcess = ({ protocol, request }: RequestContext): boolean =>
  protocol === 'mcp' && request.protocolConfig.transport === 'stdio'

export const isSessionProtocol = (protocol: Protocol): boolean =>
  protocol === 'websocket' || protocol === 'grpc' || protocol === 'mcp'

/** With the variables' values in place of their names. */
export const filledIn = (
  text: string,
  { variables, baseUrl, isLiteral, generated }: RequestContext,
): string => (isLiteral ? text : substituteVariables(text, variables, baseUrl, generated))

/** The same in an address. */
export const filledAddress = (
  url: string,
  { variables, baseUrl, isLiteral, generated, t }: RequestContext,
): string =>
  isLiteral
    ? url
    : substituteVariables(url, variables, baseUrl, generated, (text, valueFor) =>
        fillAddress(text, valueFor, t),
      )

/** The same in JSON: a value stands in its texts as it is, whatever marks it holds. */
export const filledJson = (
  json: string,
  { variables, baseUrl, isLiteral, generated }: RequestContext,
): string => (isLiteral ? json : substituteVariables(json, variables, baseUrl, generated, fillJson))

/** The same in XML. */
export const filledXml = (
  xml: string,
  { variables, baseUrl, isLiteral, generated }: RequestContext,
): string => (isLiteral ? xml : substituteVariables(xml, variables, baseUrl, generated, fillXml))

/** The same in a message, which is JSON where it reads like it: the name of a variable alone may stand for any text. */
export const filledMessage = (text: string, context: RequestContext): string =>
  /^\s*(?:\[|\{(?!\{))/.test(text) && isOpenJson(text) ? filledJson(text, context) : filledIn(text, context)

/** The same, unless the host does it later. */
export const filledInHere = (text: string, context: RequestContext): string =>
  isResolvedByHost(context) ? text : filledIn(text, context)
