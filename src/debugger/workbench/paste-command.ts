import { findOperationNode } from '../../documents/active-document/active-spec'
import { openInTest } from '../../documents/active-document/current-operation'
import { namedOperation } from '../../request/model/named-operation'
import { readPasted } from '../../request/model/pasted-request'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import type { DebugSession } from '../session/debug-session'
import { openDebugSession } from '../session/open-debug-session'
import { isQuickSession, sessionKeyOf } from '../session/session-target'
import { showNewRequest, tabActions } from '../tabs/workspace-tabs'

type Open = Pick<DebugSession, 'key' | 'documentId' | 'parsed' | 'validServers' | 'paste'>

/**
 * Opens what was pasted into the address of a request. A command belongs to the operation that it calls, else to a new
 * request: in any other operation it would soon stand in the specification as that. False for a text that is no request.
 */
export function pasteIntoAddress(session: Open, text: string): boolean {
  const { key, documentId, parsed, validServers, paste } = session
  const { url, more } = readPasted(text) ?? {}
  if (!url || !more || isQuickSession(key)) return paste(text)
  const { doc } = parsed
  const place = namedOperation(doc, { url, method: more.requestMethod }, validServers)
  if (place && sessionKeyOf({ documentId, ...place }) === key) return paste(text)

  const node = place && findOperationNode(doc, place)
  if (node && openDebugSession({ documentId, ...place }, doc)?.paste(text)) {
    openInTest(place)
    tabActions(documentId).openNode(node, 'test', true)
    return true
  }
  const { id: scratchId } = useScratchRequestStore.getState().addDraft(documentId, 'http')
  openDebugSession({ documentId, scratchId }, doc)!.paste(text)
  showNewRequest(documentId, scratchId)
  return true
}
