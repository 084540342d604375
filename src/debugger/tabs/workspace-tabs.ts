import { createStore, type StoreApi } from 'zustand'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import type { OpenApiDocument } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { serversOf } from '../../openapi/reading/servers'
import { joinUrl } from '../../openapi/server-url'
import { goTo, shownPath } from '../../platform/navigation'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { passOnRun } from '../session/session-registry'
import { sessionKeyOf } from '../session/session-target'
import { isUnsaved } from '../workbench/unsaved'
import { endSessions } from './end-sessions'
import * as edit from './open-tabs'
import { readTabs, storeTabs } from './stored-tabs'
import { tabTarget } from './tab-target'

/** By document: its tabs stay open while another one is worked on. */
const stores = new Map<string, StoreApi<edit.OpenTabs>>()

export function tabsOf(documentId: string): StoreApi<edit.OpenTabs> {
  const store = stores.get(documentId) ?? createStore(() => readTabs(documentId))
  stores.set(documentId, store)
  return store
}

/** A tab of another tool that comes to the front brings its tool along, if the user works on its document. */
function change(documentId: string, step: (open: edit.OpenTabs) => edit.OpenTabs): void {
  const store = tabsOf(documentId)
  const before = store.getState()
  const after = step(before)
  if (after === before) return
  store.setState(after)
  storeTabs(documentId, after)
  endSessions(documentId, before, after)
  const shown = edit.activeTab(after)
  if (!shown || after.activeId === before.activeId) return
  const path = `/${shown.mode}`
  if (useDocumentStore.getState().activeId === documentId && shownPath() !== path) goTo(path)
}

/** What can be done with the tabs of a document, on the screen or not. */
export function tabActions(documentId: string) {
  const closeTab = (id: string) => {
    const { tabs } = tabsOf(documentId).getState()
    const { scratchId } = tabs.find((tab) => tab.id === id) ?? {}
    const scratch = useScratchRequestStore.getState()
    if (scratchId && !findScratchRequest(scratch, scratchId)?.saved) scratch.remove(scratchId)
    change(documentId, (open) => edit.closeTab(open, id))
  }
  const keyOf = (tab: edit.WorkspaceTab) => sessionKeyOf(tabTarget(documentId, tab))
  return {
    openNode(node: edit.TabNode, tabMode: edit.TabMode, permanent?: boolean) {
      // Whoever types and clicks on at once finds the request where it was.
      const { tabs } = tabsOf(documentId).getState()
      const edited = tabs.find((tab) => tab.preview && isUnsaved(tabTarget(documentId, tab)))?.node
      change(documentId, (open) =>
        edit.openNode(edited ? edit.pinNode(open, edited) : open, node, tabMode, permanent),
      )
    },
    pinNode: (node: edit.TabNode) => change(documentId, (open) => edit.pinNode(open, node)),
    retargetNode: (old: edit.TabNode, node: edit.TabNode) =>
      change(documentId, (open) => edit.retargetNode(open, old, node)),
    closeNode: (node: edit.TabNode) => change(documentId, (open) => edit.closeNode(open, node)),
    selectTab: (id: string) => change(documentId, (open) => edit.selectTab(open, id)),
    closeTab,
    openScratch: (id: string) => change(documentId, (open) => edit.openTab(open, edit.scratchTab(id))),
    closeScratch: (id: string) => closeTab(edit.scratchTab(id).id),
    promoteScratch(id: string, node: edit.TabNode) {
      passOnRun(keyOf(edit.scratchTab(id)), keyOf(edit.nodeTab(node, 'test')))
      change(documentId, (open) => edit.promoteScratch(open, id, node))
    },
    demoteNode(node: edit.TabNode, scratchId: string) {
      passOnRun(keyOf(edit.nodeTab(node, 'test')), keyOf(edit.scratchTab(scratchId)))
      change(documentId, (open) => edit.demoteNode(open, node, scratchId))
    },
    followMode: (mode: string) => change(documentId, (open) => edit.followMode(open, mode)),
    closeLost: (document: OpenApiDocument) => change(documentId, (open) => edit.closeLost(open, document)),
  }
}

/** Opens an empty quick request, to the document's own server where it has one. */
export async function openNewRequest(protocol: Protocol): Promise<void> {
  const documents = useDocumentStore.getState
  // Each belongs to a document: the first one brings its own along.
  if (documents().activeId === null) await documents().create()
  const owner = documents().activeId
  if (owner === null) return
  const requests = useScratchRequestStore.getState()
  const { id, suggestedPath } = requests.addDraft(owner, protocol)
  const { whole } = getActiveSpec()
  const server = whole && serversOf(whole)[0]?.url
  if (server && (protocol === 'http' || protocol === 'sse')) {
    requests.updateRequest(id, { url: joinUrl(server, suggestedPath) })
  }
  showNewRequest(owner, id)
}

/** Whoever has made it goes on at its address. */
export function showNewRequest(documentId: string, scratchId: string): void {
  newest = scratchId
  tabActions(documentId).openScratch(scratchId)
}

let newest: string | undefined

/** Tells once, whoever shows a quick request, that it was just made. */
export function isJustMade(scratchId: string): boolean {
  if (newest !== scratchId) return false
  newest = undefined
  return true
}
