/*
 * Folds the edited state of a request back into its OpenAPI operation. The saved request goes
 * under one key of its own, and for each protocol but HTTP a further "x-" member describes the
 * call in that protocol's terms. Both are laid over a copy of the operation, which then passes
 * through dropAbsentMembers.
 */
import type { JsonObject } from '../../../base/record'
import type { Operation } from '../../../openapi/document'
import type { Protocol } from '../../../openapi/operation-protocol'
import { dropAbsentMembers } from '../../../request/model/drop-absent-members'
import type { DocumentedRequest } from '../../../request/model/follow-document'
import { requestProtocols } from '../../../request/model/request-protocols'
import { ownSettings, type RunnerSettings } from '../../../request/model/runner-settings'
import { debugRequestKey, type SavedDebugRequest } from '../../../request/model/saved-debug-request'
import type { RequestState } from '../../../request/model/sending/request-state'

/** The request as it is saved. */
const savedRequestOf = (state: RequestState, shared: RunnerSettings): SavedDebugRequest => ({
  serverOverrideId: state.serverOverrideId,
  url: state.url,
  method: state.requestMethod,
  body: state.body,
  bodyType: state.bodyType,
  otherBodies: state.otherBodies,
  bodyFiles: state.bodyFiles,
  headers: state.headersText,
  values: state.values,
  scripts: state.scripts,
  parameters: state.parameters,
  settings: ownSettings(state.settings, shared),
})

/** The operation with everything that was edited, and the request itself beside it. */
export function buildEditedOperation(
  operation: Operation,
  protocol: Protocol,
  state: RequestState,
  /** What the application's settings say to every request. */
  shared: RunnerSettings,
  documented?: DocumentedRequest,
): Operation {
  // The debugger calls a request without a title by its id, which nobody has typed as one.
  const isTitled = operation.summary !== undefined || state.summary !== operation.operationId
  // Later members win: an "x-" object that the operation had is replaced whole, not merged, so
  // protocolObject has to supply everything that should remain in it.
  return dropAbsentMembers({
    ...operation,
    ...(isTitled && state.summary && { summary: state.summary }),
    [debugRequestKey]: { ...savedRequestOf(state, shared), documented },
    ...(protocol !== 'http' && { [`x-${protocol}`]: protocolObject(protocol, state) }),
  })
}

/**
 * Starts from the protocol's own settings and adds what the requestProtocols entry asks for; what
 * `changes` returns comes last and so overrides members of the same name.
 */
function protocolObject(protocol: Protocol, state: RequestState): JsonObject {
  const { protocolConfig, url, body, messageGroups } = state
  // Taken out here so that the spread below doesn't write it for every protocol; gRPC puts it
  // back, also as `kind`, which protocolShapeOf reads.
  const { callKind, ...config } = protocolConfig
  const { urlMember, messageType, changes } = requestProtocols[protocol]
  const isLocalProcess = protocolConfig.transport === 'stdio'
  return {
    ...config,
    ...(urlMember && !isLocalProcess && { [urlMember]: url }),
    ...(protocol === 'grpc' && { callKind, kind: callKind }),
    ...(messageType && { messages: messageGroups }),
    ...changes?.(protocolConfig, url, body),
  }
}
