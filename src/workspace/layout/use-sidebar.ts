import { useState } from 'react'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'
import { type PanelSizes, usePersistedSplit } from '../../ui-kit/use-persisted-split'

const collapsedKey = 'korrindal.sidebar.collapsed'
const defaultSizes: PanelSizes = [18, 82]

/** Nobody wants a column of this width (in pixels): a drag that ends below it collapses the sidebar. */
const leastWidth = 145
/** In percent. A sidebar that was collapsed opens at least this wide. */
const leastShare = 12

/** The width of the sidebar and whether it is collapsed, both kept over restarts. */
export function useSidebar() {
  const split = usePersistedSplit('korrindal.sidebar.sizes.v1', defaultSizes)
  const [isCollapsed, setIsCollapsed] = useState(() => forgivingStorage.getItem(collapsedKey) === 'true')

  const collapse = (collapsed: boolean) => {
    setIsCollapsed(collapsed)
    forgivingStorage.setItem(collapsedKey, String(collapsed))
  }
  return {
    isCollapsed,
    /** In percent, when it is open. */
    width: split.sizes[0],
    size: isCollapsed ? ([0, 100] satisfies PanelSizes) : split.sizes,
    defaultSizes,
    toggle() {
      if (isCollapsed && split.sizes[0] < leastShare) split.handleResizeEnd({ size: defaultSizes })
      collapse(!isCollapsed)
    },
    settle(size: PanelSizes) {
      if ((size[0] * window.innerWidth) / 100 < leastWidth) collapse(true)
      else split.handleResizeEnd({ size })
    },
  }
}
