import { useEffect, useRef, useState } from 'react'
import type { AccountSummary } from '../../bridge/services/account'
import { NoServiceError, readAccount, signOut } from './service'

const refreshEveryMs = 60_000
const praiseMs = 3_000

/** An answer from this machine is there sooner: nobody needs to hear that it is awaited. */
const waitingMs = 1_000

type Problem = 'loadError' | 'logoutError' | 'noService'

/** It stays so until the application starts anew. */
let hasNoService = false

/** The account's figures, kept fresh. A failed load leaves the last ones standing. */
export function useAccount() {
  const [summary, setSummary] = useState<AccountSummary>()
  const [problem, setProblem] = useState<Problem | undefined>(hasNoService ? 'noService' : undefined)
  const [refreshing, setRefreshing] = useState(false)
  const [upToDate, setUpToDate] = useState(false)
  const [isWaiting, setWaiting] = useState(false)
  /** What was asked last. An answer to anything else is about who was signed in before. */
  const asked = useRef<object>(undefined)

  async function load(byHand: boolean) {
    if (asked.current) return
    const mine = {}
    asked.current = mine
    if (byHand) {
      setRefreshing(true)
      setUpToDate(false)
    }
    try {
      const read = await readAccount()
      if (asked.current !== mine) return
      setSummary(read)
      setProblem(undefined)
      if (byHand) setUpToDate(true)
    } catch (error) {
      if (asked.current !== mine) return
      hasNoService = error instanceof NoServiceError
      setProblem(hasNoService ? 'noService' : 'loadError')
    }
    asked.current = undefined
    setRefreshing(false)
  }

  useEffect(() => {
    const refresh = () => void load(false)
    refresh()
    const timer = setInterval(refresh, refreshEveryMs)
    const waiting = setTimeout(setWaiting, waitingMs, true)
    window.addEventListener('korrindal:credits-changed', refresh)
    return () => {
      clearInterval(timer)
      clearTimeout(waiting)
      window.removeEventListener('korrindal:credits-changed', refresh)
    }
  }, [])

  useEffect(() => {
    if (!upToDate) return
    const timer = setTimeout(() => setUpToDate(false), praiseMs)
    return () => clearTimeout(timer)
  }, [upToDate])

  return {
    summary,
    problem,
    isWaiting,
    refreshing,
    upToDate,
    refresh: () => load(true),
    signOut: async () => {
      try {
        await signOut()
        asked.current = undefined
        setSummary(undefined)
        await load(false)
      } catch {
        setProblem('logoutError')
      }
    },
  }
}
