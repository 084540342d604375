import { useState, useSyncExternalStore } from 'react'
import { useLocation } from 'react-router'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'
import { type PanelSizes, usePersistedSplit } from '../../ui-kit/use-persisted-split'

const collapsedKey = 'korrindal.sidebar.collapsed'
const defaultSizes: PanelSizes = [18, 82]

/** Nobody wants a column of this width (in pixels): a drag that ends below it collapses the sidebar. */
const leastWidth = 145
/** In percent. A sidebar that was collapsed opens at least this wide. */
const leastShare = 12

/** Here a request and its answer have room beside both the requests and the documents. */
const roomForTest = globalThis.matchMedia?.('(width >= 1700px)')

function followRoom(tell: () => void) {
  roomForTest?.addEventListener('change', tell)
  return () => roomForTest?.removeEventListener('change', tell)
}

/**
 * The width of the sidebar and whether it is collapsed, both kept over restarts. While requests are tested in a window
 * without much room, it makes way by itself, until its user wants it back there.
 */
export function useSidebar() {
  const isTesting = useLocation().pathname.startsWith('/test')
  const hasRoom = useSyncExternalStore(followRoom, () => roomForTest?.matches ?? true)
  const [isWantedBack, setWantedBack] = useState(false)
  const makesWay = isTesting && !hasRoom
  const split = usePersistedSplit('korrindal.sidebar.sizes.v1', defaultSizes)
  const [isPutAway, setPutAway] = useState(() => forgivingStorage.getItem(collapsedKey) === 'true')
  const isCollapsed = isPutAway || (makesWay && !isWantedBack)

  const collapse = (collapsed: boolean) => {
    if (makesWay) setWantedBack(!collapsed)
    if (makesWay && collapsed) return
    setPutAway(collapsed)
    forgivingStorage.setItem(collapsedKey, String(collapsed))
  }
  return {
    isCollapsed,
    makesWay,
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
