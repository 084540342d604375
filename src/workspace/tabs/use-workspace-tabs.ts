import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { createStore, useStore } from 'zustand'
import type { OpenApiDocument } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { getOperation } from '../../openapi/path-item'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import * as edit from './open-tabs'
import { readTabs, storeTabs } from './stored-tabs'

/**
 * The open tabs of one document. Selecting a tab of another tool shows that tool.
 *
 * @param mode the tool in front
 * @param document null until it is parsed
 */
export function useWorkspaceTabs(documentId: string, mode: string, document: OpenApiDocument | null) {
  const navigate = useNavigate()
  // A store and not a state: of several actions in one event, each builds on the one before.
  const [store] = useState(() => createStore(() => readTabs(documentId)))
  const open = useStore(store)

  const change = (step: (open: edit.OpenTabs) => edit.OpenTabs) => {
    const before = store.getState()
    const after = step(before)
    if (after === before) return
    store.setState(after)
    storeTabs(documentId, after)
    const shown = edit.activeTab(after)
    if (shown && after.activeId !== before.activeId && shown.mode !== mode) void navigate(`/${shown.mode}`)
  }

  useEffect(() => change((open) => edit.followMode(open, mode)), [mode])

  // Operations may have gone since the tabs were stored. Later on a tab outlives its operation: somebody may be typing.
  const [isChecked, setIsChecked] = useState(false)
  useEffect(() => {
    if (isChecked || !document) return
    setIsChecked(true)
    change((open) => withoutLostNodes(open, document))
  })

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
    newRequest(protocol: Protocol) {
      const { id } = useScratchRequestStore.getState().addDraft(documentId, protocol)
      change((open) => edit.openTab(open, edit.scratchTab(id)))
    },
  }
}

export type TabActions = ReturnType<typeof useWorkspaceTabs>

function withoutLostNodes(open: edit.OpenTabs, document: OpenApiDocument): edit.OpenTabs {
  const isLost = ({ node }: edit.WorkspaceTab) => {
    const { kind, path = '', method = '' } = node?.metadata ?? {}
    return kind === 'operation' && !getOperation(document.paths?.[path], method)
  }
  return open.tabs.filter(isLost).reduce((left, { id }) => edit.closeTab(left, id), open)
}
