import { findOperationNode, getActiveSpec, useActiveSpec } from '../../documents/active-document/active-spec'
import { changeDocument, noteBeside } from '../../documents/active-document/edit-document'
import { readStoredAuth, storeAuth } from '../../documents/requests/auth-storage'
import { writeDebugDraft } from '../../documents/requests/debug-drafts'
import type { OpenApiDocument } from '../../openapi/document'
import type { NavigationNode } from '../../openapi/navigation/node'
import { isMethodToken } from '../../openapi/path-item'
import { findOperation } from '../../openapi/reading/operations'
import { serversOf } from '../../openapi/reading/servers'
import { wholeOf } from '../../openapi/reading/whole-document'
import { requestProtocols } from '../../request/model/request-protocols'
import { requestToOperation } from '../../request/model/request-to-operation'
import { relativeRequestPath } from '../../request/model/request-url'
import type { ScratchRequest } from '../../request/model/scratch-request'
import { suggestOperationPath } from '../../request/model/suggest-operation-path'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { liveSession } from '../session/session-registry'
import { authKeyOf } from '../session/session-target'
import { tabActions } from '../tabs/workspace-tabs'
import { addChosenOperation } from './add-chosen-operation'
import { AddToSpecModal, type OperationChoice } from './add-to-spec-modal'

interface PromoteScratchDialogProps {
  documentId: string
  /** The quick request that is to join the document. */
  scratchId: string
  onClose: () => void
  /** The request is now this operation. */
  onPromoted: (node: NavigationNode | undefined) => void
}

export function PromoteScratchDialog({
  documentId,
  scratchId,
  onClose,
  onPromoted,
}: PromoteScratchDialogProps) {
  const document = useActiveSpec((state) => state.document)
  const scratch = useScratchRequestStore((state) => findScratchRequest(state, scratchId))
  if (!scratch || !document) return null

  const session = liveSession(`scratch:${scratchId}`)
  const serverId = session?.store.getState().serverId
  const servers = serversOf(wholeOf(document))
  const { url } = scratch.request
  const ownServer = session?.servers().find(({ id }) => id === serverId)?.url
  // A typed address may lie on a server of the document all the same.
  const knownServer = [ownServer, ...servers.map((server) => server.url)].find(
    (server) => relativeRequestPath(url, server) !== url,
  )
  const suggested = suggestOperationPath(scratch, knownServer ?? ownServer)
  // A request that still has the address it was born with means the document's own server.
  const ownUrl = url === requestProtocols[scratch.protocol].url && servers[0]?.url
  if (suggested.serverUrl && typeof ownUrl === 'string' && URL.canParse(ownUrl)) {
    suggested.serverUrl = ownUrl
  }

  const add = (target: OpenApiDocument, choice: OperationChoice) => {
    const operation = operationFor(scratch, { serverUrl: suggested.serverUrl, ...choice })
    return { operation, added: addChosenOperation(target, choice, operation) }
  }

  function confirm(choice: OperationChoice) {
    const { path, method } = choice
    changeDocument(documentId, (current) => {
      const { operation, added } = add(current, choice)
      // First, while the quick request still holds everything, should the storage refuse it.
      writeDebugDraft(documentId, path, method, operation)
      return added
    })
    // Else the request that has just succeeded would be refused.
    const auth = readStoredAuth(authKeyOf({ documentId, scratchId }))
    if (auth) storeAuth(authKeyOf({ documentId, path, method }), auth)
    const { remove, addExisting, ...requests } = useScratchRequestStore.getState()
    const latest = findScratchRequest(requests, scratchId)!
    remove(scratchId)
    const changed = getActiveSpec().document
    const node = changed ? findOperationNode(changed, choice) : undefined
    const tabs = tabActions(documentId)
    noteBeside(
      documentId,
      {
        name: latest.title,
        undo() {
          addExisting(documentId, latest)
          if (node) tabs.demoteNode(node, scratchId)
        },
        redo() {
          remove(scratchId)
          if (node) tabs.promoteScratch(scratchId, node)
        },
      },
      true,
    )
    onPromoted(node)
  }

  return (
    <AddToSpecModal
      open
      onClose={onClose}
      onConfirm={confirm}
      tags={Array.isArray(document.tags) ? document.tags : []}
      servers={servers.map(({ server }) => server)}
      initialPath={suggested.path}
      initialMethod={isMethodToken(scratch.request.method) ? scratch.request.method.toLowerCase() : 'post'}
      initialTitle={scratch.title}
      serverUrl={suggested.serverUrl}
      protocol={scratch.protocol}
      checkExists={(path, method) => findOperation(document, { path, method }) !== undefined}
      buildPreview={(choice) => {
        const { swagger, host, basePath, schemes, servers, paths } = add(document, choice).added
        const address = { swagger, host, basePath, schemes, servers }
        return { ...address, paths: { [choice.path]: paths![choice.path]! } }
      }}
    />
  )
}

function operationFor(scratch: ScratchRequest, choice: OperationChoice) {
  const operation = requestToOperation(scratch, choice)
  return choice.title ? { ...operation, summary: choice.title } : operation
}
