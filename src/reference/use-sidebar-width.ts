import { useEffect, useState } from 'react'
import { forgivingStorage } from '../ui-kit/forgiving-storage'

const storageKey = 'kre-oas-sidebar-width'
export const sidebarLimits = { min: 200, max: 480 }

/** In pixels: what the host asks for, else as the reader left it. */
export function useSidebarWidth(asked: number | undefined) {
  const [width, setWidth] = useState(storedWidth)
  useEffect(() => {
    if (asked !== undefined && Number.isFinite(asked)) {
      setWidth(Math.min(Math.max(asked, sidebarLimits.min), sidebarLimits.max))
    }
  }, [asked])
  return {
    width,
    setWidth,
    storeWidth: (next: number) => forgivingStorage.setItem(storageKey, String(next)),
  }
}

function storedWidth(): number {
  const stored = Number(forgivingStorage.getItem(storageKey) ?? Number.NaN)
  return stored >= 240 && stored <= sidebarLimits.max ? stored : 340
}
