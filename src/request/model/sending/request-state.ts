import type { JsonObject } from '../../../base/record'
import type { Parameter } from '../../../openapi/document'
import type { AuthConfig } from '../auth/auth-config'
import type { BodyFile } from '../body-formats'
import type { GrpcCallKind } from '../grpc-call-kind'
import type { MessageGroup } from '../message-group'
import type { RunnerSettings } from '../runner-settings'
import type { ParameterValues } from '../saved-debug-request'

/** The operation's "x-<protocol>" object as edited: typed by hand, so anything may stand in it. */
export interface ProtocolConfig extends JsonObject {
  /** Always there, also where the protocol isn't gRPC. */
  callKind: GrpcCallKind
}

/** The request as the user edits it. */
export interface RequestState {
  /** The server row whose URL the request's begins with; empty for none. */
  serverId: string
  /** Null follows the active environment, empty text leaves `url` as it is, other text names a server row. */
  serverOverrideId: string | null
  summary: string
  /** As typed: with {{variables}} and {placeholders}. */
  url: string
  /** Upper case. */
  requestMethod: string
  auth: AuthConfig
  parameters: Parameter[]
  values: ParameterValues
  settings: RunnerSettings
  /** Of a form: the JSON text of its `FormFieldRow`s. */
  body: string
  /** The media type; empty for none. */
  bodyType: string
  /** What was typed in other formats, by media type. */
  otherBodies?: Record<string, string> | undefined
  /** By media type: the file that goes out in place of `body`. */
  bodyFiles?: Record<string, BodyFile> | undefined
  /** JSON text of an object from header name to value. */
  headersText: string
  scripts: { before: string; after: string }
  protocolConfig: ProtocolConfig
  messageGroups: MessageGroup[]
  /** The id of a message group; the first counts when there is none of this id. */
  selectedMessage: string
}
