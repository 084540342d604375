import { useEffect, useMemo, useRef } from 'react'
import { originsOfItems } from '../../openapi/text/arrange'

/**
 * A key for each entry of a list that goes where the entry goes: others may put one above it while its form is open, and
 * what is typed there is meant for what it shows.
 */
export function useEntryKeys(entries: unknown[]): number[] {
  const last = useRef({ entries: [] as unknown[], keys: [] as number[] })
  const next = useRef(0)
  const now = useMemo(() => {
    const { entries: old, keys } = last.current
    const origins = originsOfItems(old, entries)
    return { entries, keys: origins.map((at) => (at === undefined ? next.current++ : keys[at]!)) }
  }, [entries])
  useEffect(() => {
    last.current = now
  }, [now])
  return now.keys
}
