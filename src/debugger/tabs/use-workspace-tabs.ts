import { useEffect, useRef } from 'react'
import { useNavigate } from 'react-router'
import { createStore, type StoreApi, useStore } from 'zustand'
import { getActiveSpec, useActiveSpec } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import type { Protocol } from '../../openapi/operation-protocol'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { endSessions } from './end-sessions'
import * as edit from './open-tabs'
import { readTabs, storeTabs } from './stored-tabs'

/** By document: its tabs stay open while another one is worked on. */
const stores = new Map<string, StoreApi<edit.OpenTabs>>()

function tabsOf(documentId: string) {
  const store = stores.get(documentId) ?? createStore(() => readTabs(documentId))
  stores.set(documentId, store)
  return store
}

/**
 * The open tabs of one document. Selecting a tab of another tool shows that tool.
 *
 * @param mode the tool in front
 */
export function useWorkspaceTabs(documentId: string, mode: string) {
  const navigate = useNavigate()
  const open = useStore(tabsOf(documentId))

  const change = (step: (open: edit.OpenTabs) => edit.OpenTabs, owner = documentId) => {
    const store = tabsOf(owner)
    const before = store.getState()
    const after = step(before)
    if (after === before) return
    store.setState(after)
    storeTabs(owner, after)
    endSessions(owner, before, after)
    const shown = edit.activeTab(after)
    if (shown && after.activeId !== before.activeId && shown.mode !== mode) void navigate(`/${shown.mode}`)
  }

  useEffect(() => change((open) => edit.followMode(open, mode)), [mode])

  // Operations may have gone since the tabs were stored. Later on a tab outlives its operation: somebody may be typing.
  const isParsed = useActiveSpec((spec) => spec.document !== null)
  const isChecked = useRef(false)
  useEffect(() => {
    const { document } = getActiveSpec()
    if (isChecked.current || !document) return
    isChecked.current = true
    change((open) => edit.closeLost(open, document))
  }, [isParsed])

  const closeTab = (id: string) => {
    const { scratchId } = open.tabs.find((tab) => tab.id === id) ?? {}
    const scratch = useScratchRequestStore.getState()
    if (scratchId && !findScratchRequest(scratch, scratchId)?.saved) scratch.remove(scratchId)
    change((open) => edit.closeTab(open, id))
  }

  return {
    tabs: open.tabs,
    activeId: open.activeId,
    activeTab: edit.activeTab(open),
    openNode: (node: edit.TabNode, tabMode: edit.TabMode, permanent?: boolean) =>
      change((open) => edit.openNode(open, node, tabMode, permanent)),
    pinNode: (node: edit.TabNode) => change((open) => edit.pinNode(open, node)),
    retargetNode: (old: edit.TabNode, node: edit.TabNode) =>
      change((open) => edit.retargetNode(open, old, node)),
    closeNode: (node: edit.TabNode) => change((open) => edit.closeNode(open, node)),
    selectTab: (id: string) => change((open) => edit.selectTab(open, id)),
    closeTab,
    openScratch: (id: string) => change((open) => edit.openTab(open, edit.scratchTab(id))),
    closeScratch: (id: string) => closeTab(edit.scratchTab(id).id),
    promoteScratch: (id: string, node: edit.TabNode) => change((open) => edit.promoteScratch(open, id, node)),
    async newRequest(protocol: Protocol) {
      const documents = useDocumentStore.getState
      // Each belongs to a document: the first one brings its own along.
      if (documents().activeId === null) await documents().create()
      const owner = documents().activeId
      if (owner === null) return
      const { id } = useScratchRequestStore.getState().addDraft(owner, protocol)
      change((open) => edit.openTab(open, edit.scratchTab(id)), owner)
    },
  }
}

export type TabActions = ReturnType<typeof useWorkspaceTabs>
