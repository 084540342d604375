import { useEffect, useMemo, useState } from 'react'
import { timedWorker } from '../../platform/timed-worker'
import { indentJson } from '../../request/model/preview/json-text'

/** Up to here the page itself is done before a worker could answer. */
export const shortBody = 50_000

const run = timedWorker<string, string>(
  () => new Worker(new URL('./indent.worker.ts', import.meta.url), { type: 'module', name: 'indent' }),
  10_000,
)

/** JSON in lines that a person can read: undefined while a worker is at it, and the text itself when that took too long. */
export function useIndented(text: string): string | undefined {
  const isShort = text.length <= shortBody
  const atOnce = useMemo(() => (isShort ? indentJson(text) : undefined), [text, isShort])
  const [late, setLate] = useState<{ text: string; indented: string }>()
  useEffect(() => {
    if (isShort) return
    const wanted = new AbortController()
    const show = (indented: string) => !wanted.signal.aborted && setLate({ text, indented })
    run(text, wanted.signal).then(show, () => show(text))
    return () => wanted.abort()
  }, [text, isShort])
  return isShort ? atOnce : late?.text === text ? late.indented : undefined
}
