import { useEffect, useState } from 'react'

/** Counts the seconds since a moment. */
export function ElapsedTime({ since }: { since: number }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  // Whoever hears the page is told once that something runs, not each second.
  return <span aria-hidden="true">{Math.max(0, Math.round((now - since) / 1000))} s</span>
}
