import { useEffect, useState } from 'react'
import { forgivingStorage } from '../ui-kit/forgiving-storage'

const storageKey = 'kre-oas-sidebar-width'
export const sidebarLimits = { min: 200, max: 480 }
const usual = { min: 240, max: 340 }

/** In pixels: what the host asks for, else as the reader left it, else as usual, but in the room that there is. */
export function useSidebarWidth(asked: number | undefined, room: number) {
  const [chosen, setWidth] = useState(storedWidth)
  useEffect(() => {
    if (asked !== undefined && Number.isFinite(asked)) {
      setWidth(Math.min(Math.max(asked, sidebarLimits.min), sidebarLimits.max))
    }
  }, [asked])
  return {
    width: chosen ?? Math.min(Math.max(room, usual.min), usual.max),
    setWidth,
    storeWidth: (next: number) => forgivingStorage.setItem(storageKey, String(next)),
  }
}

function storedWidth(): number | undefined {
  const stored = Number(forgivingStorage.getItem(storageKey) ?? Number.NaN)
  return stored >= usual.min && stored <= sidebarLimits.max ? stored : undefined
}
