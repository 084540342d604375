/*
 * Reads the catalogue of the connected database on demand and keeps the outcome as component
 * state. A read, its end and a change of connection each replace that state, and one
 * AbortController at a time decides whose answer still counts.
 */
import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../base/error-text'
import { type CatalogSnapshot, captureCatalogSnapshot } from '../connections/catalog-snapshot'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import { useConnectedProfile } from '../connections/use-connected-profile'

interface Comparison {
  /** The catalogue that the model is compared with. */
  snapshot?: CatalogSnapshot
  isReading?: boolean
  error?: string
}

/** The catalogue of the connected database, read when the user asks for it; another connection begins without. */
export function useLiveComparison() {
  const profile = useConnectedProfile()
  const activeProfileId = useDatabaseConnectionStore((state) => state.activeProfileId)
  const status = useDatabaseConnectionStore((state) => state.status)
  const [comparison, setComparison] = useState<Comparison>({})
  const reading = useRef<AbortController>(undefined)
  useEffect(
    () => () => {
      // Runs when the profile or status changes and on unmount. Snapshot and reading mark go, but
      // an error stays until the next compare.
      reading.current?.abort()
      setComparison(({ error }) => ({ error }))
    },
    [activeProfileId, status],
  )

  const compare = async (profileId: string) => {
    reading.current?.abort()
    reading.current = new AbortController()
    const { signal } = reading.current
    setComparison({ isReading: true })
    const outcome = await captureCatalogSnapshot(profileId, signal).then(
      (snapshot) => ({ snapshot }),
      (error) => ({ error: errorText(error) }),
    )
    // A read that was overtaken may still settle; its outcome is dropped here.
    if (!signal.aborted) setComparison(outcome)
  }
  // Without a connected profile compare is undefined, so callers have to check for it.
  return { ...comparison, profile, compare: profile && (() => void compare(profile.id)) }
}
