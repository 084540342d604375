import { textOf } from '../../base/record'
import { serverName } from '../../documents/environment/server-name'
import { readDebugDraft } from '../../documents/requests/debug-drafts'
import type { NamedRequest } from '../../documents/requests/named-requests'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { operationProtocol, type Protocol } from '../../openapi/operation-protocol'
import { type DescribedOperation, findOperation } from '../../openapi/reading/operations'
import { readJournal } from '../../request/draft-journal'
import type { DebugDraft } from '../../request/model/debug-draft'
import { type DocumentedRequest, followDocument } from '../../request/model/follow-document'
import { protocolConfigOf } from '../../request/model/grpc-call-kind'
import { operationRequest, operationServerRows } from '../../request/model/operation-request'
import { requestServers } from '../../request/model/request-servers'
import { requestToOperation } from '../../request/model/request-to-operation'
import { debugRequestKey, type SavedDebugRequest } from '../../request/model/saved-debug-request'
import { initialRequest } from '../../request/model/sending/initial-request'
import type { ParsedOperation } from '../../request/model/sending/parsed-operation'
import type { RequestState } from '../../request/model/sending/request-state'
import { environmentsFor, type ServerRow } from '../../request/model/server-rows'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { sharedSettings } from './follow-settings'
import { namedAuth, openingAuth } from './keep-auth'
import { journalKeyOf, type SessionTarget } from './session-target'

/** What a target is in its document as it stands now. */
export interface Found extends ParsedOperation {
  /** The document's servers for it. */
  servers: ServerRow[]
}

/** Undefined when the document has no such operation, or the quick request has gone. */
export function findTarget(target: SessionTarget, document: OpenApiDocument): Found | undefined {
  const found = 'scratchId' in target ? scratchOperation(target.scratchId) : findOperation(document, target)
  if (!found) return undefined
  // The address of a quick request is its own, and no server of the document.
  const described = 'scratchId' in target ? { operation: {}, pathItems: [] } : found
  return {
    doc: document,
    op: found.operation,
    servers: operationServerRows(document, described, serverName),
  }
}

function scratchOperation(id: string): DescribedOperation | undefined {
  const scratch = findScratchRequest(useScratchRequestStore.getState(), id)
  return scratch && { operation: requestToOperation(scratch), pathItems: [] }
}

/** Makes requests of what is kept of them, as the document is now; without a draft the one that it describes. */
function requestReader(target: SessionTarget, { doc, op, servers }: Found) {
  const protocol = operationProtocol(op)
  const variables = useVariablesStore.getState()
  const settings = sharedSettings()
  const described =
    'scratchId' in target
      ? (op[debugRequestKey] as SavedDebugRequest)
      : operationRequest(doc, target, settings)!
  const auth = openingAuth(target, { doc, op })

  const documented = documentedRequest(target, { doc, op, servers })
  return (draft: Partial<DebugDraft> | null | undefined): RequestState => {
    const { documented: before, ...own } = draft?.request ?? {}
    const { summary = textOf(op.summary ?? op.operationId), ...followed } =
      documented && draft
        ? followDocument({ ...own, summary: draft.summary }, before, documented)
        : { summary: draft?.summary }
    return initialRequest({
      protocol,
      summary,
      request: {
        ...described,
        ...own,
        ...followed,
        settings: { ...settings, ...described.settings, ...draft?.request?.settings },
      },
      isSaved: 'scratchId' in target || draft?.request?.url !== undefined,
      config: { ...protocolConfigOf(op, protocol), ...draft?.protocol?.[`x-${protocol}`] },
      auth,
      servers: requestServers(target.documentId, variables, servers),
      activeServerId: environmentsFor(target.documentId, variables).activeServerId,
      messageName: i18n.t('debug.newMessage'),
    })
  }
}

/** The request as it was saved and, when it was left unsaved, as it was left. */
export function openRequest(
  target: SessionTarget,
  found: Found,
): { protocol: Protocol; saved: RequestState; edited: RequestState } {
  const read = requestReader(target, found)
  const entry = readJournal(journalKeyOf(target))
  const draft = 'path' in target ? readDebugDraft(target.documentId, target.path, target.method) : null
  const saved = read(entry?.saved ?? draft)
  return { protocol: operationProtocol(found.op), saved, edited: entry ? read(entry.edited) : saved }
}

/** What changes of a request when its user chooses another one of those that its operation has under a name. */
export function fieldsOfNamed(
  target: SessionTarget,
  found: Found,
  { name, request = {}, auth }: NamedRequest,
  { values }: RequestState,
): Partial<RequestState> {
  if (request.url !== undefined) {
    const { auth: known, ...fields } = requestReader(target, found)({ request, summary: name })
    return { ...fields, auth: auth ? namedAuth(target, found, auth) : known }
  }
  // What a document gives as an example says nothing of the rest.
  const { body, bodyType, values: given } = request
  return { ...(body !== undefined && { body, bodyType: bodyType! }), values: { ...values, ...given } }
}

/** As somebody finds it who has never edited it. */
export const describedRequest = (target: SessionTarget, found: Found): RequestState =>
  requestReader(target, found)(null)

/** What a document says of a request; nothing for a quick one, which stands in none. */
export function documentedRequest(target: SessionTarget, { doc, op }: Found): DocumentedRequest | undefined {
  const described = 'scratchId' in target ? undefined : operationRequest(doc, target)
  if (!described) return undefined
  const { method, body, bodyType, parameters } = described
  return { summary: textOf(op.summary ?? op.operationId), method, body, bodyType, parameters }
}
