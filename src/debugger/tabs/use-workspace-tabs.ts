import { useEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import { getActiveSpec, useActiveSpec } from '../../documents/active-document/active-spec'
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

  // Operations may have gone since the tabs were stored. Later on a tab outlives its operation: somebody may be typing.
  const isParsed = useActiveSpec((spec) => spec.whole !== null)
  const isChecked = useRef(false)
  useEffect(() => {
    const { whole } = getActiveSpec()
    if (isChecked.current || !whole) return
    isChecked.current = true
    actions.closeLost(whole)
  }, [isParsed])

  return {
    ...actions,
    tabs: open.tabs,
    activeId: open.activeId,
    activeTab: activeTab(open),
    newRequest: openNewRequest,
  }
}

export type TabActions = ReturnType<typeof useWorkspaceTabs>
