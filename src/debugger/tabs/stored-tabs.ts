/*
 * Carries a document's open tabs from one visit to the next. Writing drops the ids and the tabs
 * that need not come back; reading checks each entry and builds its tab anew, so ids follow from
 * the node's pointer or the quick request. Reading looks into the quick request store, which has
 * to hold the document's requests by then, or their tabs are lost.
 */
import { isRecord, listOf, recordOf } from '../../base/record'
import { readView, storeView } from '../../documents/remembered-views'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { nodeTab, type OpenTabs, overviewTab, scratchTab, type TabNode, type WorkspaceTab } from './open-tabs'

const mostTabs = 100

/** The tabs that a document had when it was last shown, but for quick requests that are gone. */
export function readTabs(documentId: string): OpenTabs {
  const { tabs: listed, active: activeId, left } = recordOf(readView('open-tabs', documentId))
  // The limit applies before the entries are checked, so unusable ones count towards it.
  const kept = listOf(listed)
    .slice(0, mostTabs)
    .flatMap((tab) => readTab(tab, documentId))
  const { drafts } = useScratchRequestStore.getState()
  // A quick request that was never saved has no other place where somebody would find it.
  const unlisted = (drafts[documentId] ?? []).filter(
    ({ id }) => !kept.some(({ scratchId }) => scratchId === id),
  )
  // The overview is never among the stored tabs, so it is put in front here.
  const tabs = [overviewTab, ...kept, ...unlisted.map(({ id }) => scratchTab(id))]
  // The stored id may name a tab that was dropped above.
  const active = tabs.find(({ id }) => id === activeId) ?? overviewTab
  return { tabs, activeId: active.id, ...(typeof left === 'string' && { leftId: left }) }
}

/**
 * Gives a list of one or none, so that `flatMap` leaves out what cannot be used.
 */
function readTab(stored: unknown, documentId: string): WorkspaceTab[] {
  if (!isRecord(stored)) return []
  const { mode, preview, scratchId, node } = stored
  if (typeof scratchId === 'string') {
    const request = findScratchRequest(useScratchRequestStore.getState(), scratchId)
    return request?.documentId === documentId ? [scratchTab(scratchId)] : []
  }
  const isNode = isRecord(node) && isRecord(node.metadata) && typeof node.metadata.pointer === 'string'
  return isNode && (mode === 'spec' || mode === 'test')
    ? [nodeTab(node as unknown as TabNode, mode, preview === true)]
    : []
}

export function storeTabs(documentId: string, { tabs, activeId, leftId }: OpenTabs): void {
  // Schema tabs have no method and the overview has no node, so neither is written.
  const kept = tabs.filter(({ node, scratchId }) => scratchId || node?.metadata?.method)
  const stored = kept.map(({ id: _, ...tab }) => tab)
  storeView('open-tabs', documentId, { active: activeId, left: leftId, tabs: stored })
}
