/*
 * Turns a quick request into an operation of the open document. The suggested server and path come
 * from the request's address, its live session and the document's servers, and a single add
 * function builds both the preview and the change that is confirmed. Confirming edits the
 * document, stores the request's draft and auth under the new operation, removes the quick request
 * and registers how to undo that beside the document's own edit. If another request has already
 * been typed at the chosen place, only the document changes and the quick request stays.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { findCurrentNode, useActiveSpec } from '../../documents/active-document/active-spec'
import { changeDocument, noteBeside } from '../../documents/active-document/edit-document'
import { documentPath } from '../../documents/document-location'
import { readStoredAuth, storeAuth } from '../../documents/requests/auth-storage'
import { readDebugDraft, writeDebugDraft } from '../../documents/requests/debug-drafts'
import { useNamedSecrets } from '../../documents/variables/named-secrets'
import type { OpenApiDocument } from '../../openapi/document'
import type { NavigationNode } from '../../openapi/navigation/node'
import { isMethodToken } from '../../openapi/path-item'
import { spelledAsInDocument } from '../../openapi/path-of-document'
import { findOperation } from '../../openapi/reading/operations'
import { serversOf } from '../../openapi/reading/servers'
import { wholeOf } from '../../openapi/reading/whole-document'
import { WordKeeperContext } from '../../reference/definition/open-text'
import { describeAnswer } from '../../request/model/describe-answer'
import { requestProtocols } from '../../request/model/request-protocols'
import { relativeRequestPath } from '../../request/model/request-url'
import { isSpecServer } from '../../request/model/server-rows'
import { suggestOperationPath } from '../../request/model/suggest-operation-path'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { appToaster } from '../../ui-kit/app-toaster'
import { isDraftDirty, liveSession } from '../session/session-registry'
import { authKeyOf, sessionKeyOf } from '../session/session-target'
import { tabActions } from '../tabs/workspace-tabs'
import { addScratch } from './add-scratch'
import { AddToSpecModal, type OperationChoice } from './add-to-spec-modal'
import { useKeptWords } from './use-kept-words'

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
  const { t } = useTranslation()
  const document = useActiveSpec((state) => state.document)
  const scratch = useScratchRequestStore((state) => findScratchRequest(state, scratchId))
  const secrets = useNamedSecrets(documentId)
  const { keeper, isTaken, remember } = useKeptWords(documentId)
  const session = liveSession(`scratch:${scratchId}`)
  // Read once per render without a subscription, so a result that arrives later does not redraw
  // the dialog by itself. Only an HTTP request has an answer that can be described.
  const answer = scratch?.protocol === 'http' ? session?.store.getState().result : null
  const answers = useMemo(() => (answer ? describeAnswer(answer) : {}), [answer])
  // All hooks stand above this return, since React needs the same ones in every render. What
  // follows may count on the request, the document and the secrets being there.
  if (!scratch || !document || !secrets) return null

  const serverId = session?.store.getState().serverId
  const servers = serversOf(wholeOf(document))
  const { url } = scratch.request
  // Undefined when the request has no live session, or when the chosen server is none of its rows.
  const ownRow = session?.servers().find(({ id }) => id === serverId)
  const ownServer = ownRow?.url
  // A typed address may lie on a server of the document all the same.
  const knownServer = [ownServer, ...servers.map((server) => server.url)].find(
    (server) => relativeRequestPath(url, server) !== url,
  )
  // An address that comes back unchanged from relativeRequestPath counts as not lying on that
  // server. The session's own server is tried first, so it wins over a server of the document that
  // would match as well.
  const suggested = suggestOperationPath(scratch, knownServer ?? ownServer, document)
  // True only if the chosen row is no server of the document and the address really lies on it:
  // another server typed by hand leaves the two unequal.
  const isInEnvironment = ownRow && !isSpecServer(ownRow) && knownServer === ownServer
  // An environment stands for the document's own server, and so does the address that a request is born with.
  const isHome = isInEnvironment || url === requestProtocols[scratch.protocol].url
  const ownUrl = isHome && servers[0]?.url
  // The document's first server replaces the suggestion only if it is a complete address. A
  // relative one such as "/v1" cannot be parsed alone, and then the suggested server stays.
  if (suggested.serverUrl && typeof ownUrl === 'string' && URL.canParse(ownUrl)) {
    suggested.serverUrl = ownUrl
  }

  const auth = readStoredAuth(authKeyOf({ documentId, scratchId }))
  // The choice is spread last, so a server that it names wins over the suggested one. The preview
  // passes no map for names, while confirm passes one and reads it afterwards.
  const add = (target: OpenApiDocument, choice: OperationChoice, given?: Map<string, string>) =>
    addScratch(
      target,
      scratch,
      { serverUrl: suggested.serverUrl, ...choice },
      { auth, answers, secrets, kept: keeper.kept, file: documentPath(documentId), isTaken, given },
    )

  // Ends in one of two ways: the operation alone is updated and the dialog closes, or the quick
  // request itself moves there and the caller gets its node.
  function confirm(choice: OperationChoice) {
    const given = new Map<string, string>()
    const { path, method } = choice
    // Unsaved edits may be in an open session or in the stored draft, so both places are asked.
    // Neither matters unless the document has an operation at that path and method.
    const hasRequest = isDraftDirty(sessionKeyOf({ documentId, path, method }))
    if (findOperation(document!, choice) && (hasRequest || readDebugDraft(documentId, path, method))) {
      // Somebody has typed another request there, and one of the two would be lost: this one stays what it is.
      changeDocument(documentId, (current) => add(current, choice, given).document)
      // Has to follow the change, because the map is empty until add has run inside it.
      remember(given)
      appToaster.create({ type: 'success', title: t('common.saved'), closable: true })
      return onClose()
    }
    changeDocument(documentId, (current) => {
      const { operation, document: changed } = add(current, choice, given)
      // First, while the quick request still holds everything, should the storage refuse it.
      writeDebugDraft(documentId, path, method, operation)
      return changed
    })
    // Once they are variables, their names are taken.
    remember(given)
    // Else the request that has just succeeded would be refused.
    if (auth) storeAuth(authKeyOf({ documentId, path, method }), auth)
    // The request is read afresh from the store before it is removed, since undo needs the whole
    // of it and the one from the last render may be older.
    const { remove, addExisting, ...requests } = useScratchRequestStore.getState()
    const latest = findScratchRequest(requests, scratchId)!
    remove(scratchId)
    // Looked up after the change, as a new operation has no node before it. Without a node, undo
    // and redo leave the tabs alone.
    const node = findCurrentNode(choice)
    const tabs = tabActions(documentId)
    noteBeside(
      documentId,
      {
        name: latest.title,
        // Puts the same request back into the store first, then turns the operation's tab into the
        // tab of that request again.
        undo() {
          addExisting(documentId, latest)
          if (node) tabs.demoteNode(node, scratchId)
        },
        // The same two steps the other way round: the request leaves the store and its tab becomes
        // the operation's.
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
    <WordKeeperContext value={keeper}>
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
        spell={(path) => spelledAsInDocument(document, path)}
        operationAt={(place) => findOperation(document, place)?.operation}
        buildPreview={(choice) => partAt(add(document, choice).document, choice.path)}
        original={({ path }) => partAt(document, path)}
      />
    </WordKeeperContext>
  )
}

/** Where the path lies, and what it holds. */
function partAt(document: OpenApiDocument, path: string): OpenApiDocument {
  // Everything but the one path and what tells the server is left out, so that the preview and the
  // original differ only where this request changes something. For a path that the document does
  // not have yet, the entry is undefined.
  const { swagger, host, basePath, schemes, servers, paths } = document
  return { swagger, host, basePath, schemes, servers, paths: { [path]: paths![path]! } }
}
