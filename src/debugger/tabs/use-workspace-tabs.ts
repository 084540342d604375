import { useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { activeTab } from './open-tabs'
import { openNewRequest, tabActions, tabsOf } from './workspace-tabs'

/**
 * The open tabs of one document. Selecting a tab of another tool shows that tool.
 *
 * @param mode the tool in front
 */
export function useWorkspaceTabs(documentId: string, mode: string) {
  const open = useStore(tabsOf(documentId))
  const actions = useMemo(() => tabActions(documentId), [documentId])

  useEffect(() => actions.followMode(mode), [mode])

  return {
    ...actions,
    tabs: open.tabs,
    activeId: open.activeId,
    activeTab: activeTab(open),
    newRequest: openNewRequest,
  }
}

export type TabActions = ReturnType<typeof useWorkspaceTabs>
