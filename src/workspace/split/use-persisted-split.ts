/*
 * Keeps the two pane sizes of a split in state and in storage. Stored values and resize events
 * pass the same check before they count. Moving changes only the state, the end of a resize also
 * writes to storage, and a window event puts the defaults back and forgets what was stored.
 */
import { useEffect, useState } from 'react'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

/** Percentages of the leading pane and of the one beside it. */
export type SplitSizes = [number, number]

/** The splits that several screens share, with the keys they are remembered under. */
export const layoutSplitKeys = {
  // Spelled without the last "t" since its first day.
  multiBody: { storageKey: 'main-layou:multi-body', defaultSizes: [35, 65] },
  requestResponse: { storageKey: 'main-layout:request-response', defaultSizes: [55.7, 44.3] },
  messageGroups: { storageKey: 'main-layout:message-groups-v2', defaultSizes: [24, 76] },
  terminal: { storageKey: 'main-layout:terminal-splitter', defaultSizes: [100, 0] },
} satisfies Record<string, { storageKey: string; defaultSizes: SplitSizes }>

/**
 * Both ends are allowed: the terminal split starts at 100 and 0.
 */
const isPercentage = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 && value <= 100

function validSizes(value: unknown): SplitSizes | null {
  if (!Array.isArray(value) || value.length !== 2 || !value.every(isPercentage)) return null
  const [leading, content] = value as SplitSizes
  // Rounding may leave the sum slightly off: 33.33 and 66.66 make 99.99 and pass, while 30 and 60
  // are refused.
  return Math.abs(leading + content - 100) < 0.1 ? [leading, content] : null
}

function storedSizes(storageKey: string): SplitSizes | null {
  try {
    // A missing entry is parsed as null, which the check refuses like any other value that is no
    // pair.
    return validSizes(JSON.parse(forgivingStorage.getItem(storageKey) ?? 'null'))
  } catch {
    return null
  }
}

/** The sizes of a split, remembered once a drag has ended. */
export function usePersistedSplit(storageKey: string, initialSizes: SplitSizes) {
  // Keeps the array of the first render, so a caller may pass a new literal each time without the
  // effect below subscribing anew.
  const [defaults] = useState(initialSizes)
  const [sizes, setSizes] = useState(() => storedSizes(storageKey) ?? defaults)

  useEffect(() => {
    const reset = () => {
      setSizes(defaults)
      forgivingStorage.removeItem(storageKey)
    }
    window.addEventListener('korrindal:reset-layout', reset)
    return () => window.removeEventListener('korrindal:reset-layout', reset)
  }, [storageKey, defaults])

  const handleResize = ({ size }: { size: unknown }): SplitSizes | null => {
    const valid = validSizes(size)
    // Equal sizes keep the current array, and React then has no new state to render.
    if (valid)
      setSizes((current) => (current.every((each, index) => each === valid[index]) ? current : valid))
    return valid
  }
  const handleResizeEnd = (event: { size: unknown }) => {
    const valid = handleResize(event)
    if (valid) forgivingStorage.setItem(storageKey, JSON.stringify(valid))
  }
  return { sizes, handleResize, handleResizeEnd }
}
