import { useEffect, useState } from 'react'
import { forgivingStorage } from './forgiving-storage'

/** Shares of the two panels in percent. */
export type PanelSizes = [number, number]

const isPanelSizes = (value: unknown): value is PanelSizes =>
  Array.isArray(value) &&
  value.length === 2 &&
  value.every((size) => typeof size === 'number' && size >= 0 && size <= 100) &&
  Math.abs(value[0] + value[1] - 100) < 0.1

function storedSizes(key: string | undefined): PanelSizes | undefined {
  if (!key) return
  try {
    const value: unknown = JSON.parse(forgivingStorage.getItem(key) ?? 'null')
    return isPanelSizes(value) ? value : undefined
  } catch {
    // Not ours, or half written: the defaults serve.
  }
}

/**
 * The sizes of a split. Under a key they are remembered once a drag has ended, until the layout is reset. What is shown
 * in the split may change, and the key with it: each has its own sizes.
 */
export function usePersistedSplit(storageKey: string | undefined, initialSizes: PanelSizes) {
  const sizesOf = (key: string | undefined) => storedSizes(key) ?? initialSizes
  const [shown, setShown] = useState({ storageKey, defaults: initialSizes })
  const [sizes, setSizes] = useState(() => sizesOf(storageKey))
  if (shown.storageKey !== storageKey) {
    setShown({ storageKey, defaults: initialSizes })
    setSizes(sizesOf(storageKey))
  }
  const { defaults } = shown

  useEffect(() => {
    if (!storageKey) return
    const reset = () => {
      setSizes(defaults)
      forgivingStorage.removeItem(storageKey)
    }
    window.addEventListener('korrindal:reset-layout', reset)
    return () => window.removeEventListener('korrindal:reset-layout', reset)
  }, [storageKey, defaults])

  const handleResize = ({ size }: { size: unknown }) => {
    if (!isPanelSizes(size)) return
    setSizes((current) => (current[0] === size[0] && current[1] === size[1] ? current : size))
  }
  const handleResizeEnd = (event: { size: unknown }) => {
    handleResize(event)
    if (storageKey && isPanelSizes(event.size)) {
      forgivingStorage.setItem(storageKey, JSON.stringify(event.size))
    }
  }
  return { sizes, defaults, handleResize, handleResizeEnd }
}
