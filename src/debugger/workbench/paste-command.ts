import { findOperationNode } from '../../documents/active-document/active-spec'
import { openInTest } from '../../documents/active-document/current-operation'
import { i18n } from '../../locales/i18n'
import { namedOperation } from '../../request/model/named-operation'
import { type PastedRequest, readPasted } from '../../request/model/pasted-request'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import { showErrorToast } from '../../ui-kit/app-toaster'
import type { DebugSession } from '../session/debug-session'
import { openDebugSession } from '../session/open-debug-session'
import { isQuickSession, sessionKeyOf } from '../session/session-target'
import { showNewRequest, tabActions, tabsOf } from '../tabs/workspace-tabs'

type Open = Pick<DebugSession, 'key' | 'documentId' | 'parsed' | 'validServers' | 'paste'>

/** Each gets a tab. */
const mostAtOnce = 20

/**
 * Opens what was pasted into the address of a request. A command belongs to the operation that it calls, else to a new
 * request: in any other operation it would soon stand in the specification as that. Of several the first comes to the
 * front. False for a text that is no request.
 */
export function pasteIntoAddress(session: Open, text: string): boolean {
  const requests = readPasted(text)
  const [first] = requests
  if (!first?.more) return first !== undefined && session.paste(first)
  const taken = new Set<string>()
  const [showFirst, ...others] = requests
    .slice(0, mostAtOnce)
    .map((pasted) => putPasted(session, pasted, taken))
  showFirst!()
  for (const show of others) show()
  if (others.length > 0) showFirst!()
  if (requests.length > mostAtOnce) showErrorToast(i18n.t('debug.pastedTooMany', { most: mostAtOnce }))
  return true
}

/**
 * Fills one request, and answers how to show it.
 *
 * @param taken the requests that hold one of the others
 */
function putPasted(
  { key, documentId, parsed: { doc }, validServers, paste }: Open,
  pasted: PastedRequest,
  taken: Set<string>,
): () => void {
  const method = pasted.more!.requestMethod
  const place = namedOperation(doc, { url: pasted.url, method }, validServers)
  const named = place && sessionKeyOf({ documentId, ...place })
  const wanted = isQuickSession(key) && taken.size === 0 ? key : named
  const { openNode, selectTab } = tabActions(documentId)
  if (wanted && !taken.has(wanted)) {
    taken.add(wanted)
    if (wanted === key && paste(pasted)) {
      const { activeId } = tabsOf(documentId).getState()
      return () => activeId && selectTab(activeId)
    }
    const node = place && findOperationNode(doc, place)
    if (node && openDebugSession({ documentId, ...place }, doc)?.paste(pasted)) {
      return () => {
        openInTest(place)
        openNode(node, 'test', true)
      }
    }
  }
  const { id: scratchId } = useScratchRequestStore.getState().addDraft(documentId, 'http')
  openDebugSession({ documentId, scratchId }, doc)!.paste(pasted)
  return () => showNewRequest(documentId, scratchId)
}
