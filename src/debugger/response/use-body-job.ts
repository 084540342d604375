import { useEffect, useMemo, useState } from 'react'
import { timedWorker } from '../../platform/timed-worker'
import { type BodyJob, type BodyResults, doBodyJob } from './body-job'

/** Up to here the page itself is done before a worker could answer. */
const short = 50_000

const run = timedWorker<BodyJob, BodyResults[BodyJob['kind']]>(
  () => new Worker(new URL('./body.worker.ts', import.meta.url), { type: 'module', name: 'body' }),
  10_000,
)

/**
 * What is made of the text of a body: undefined while a worker is at it, null when it took too long.
 *
 * @param job keep the object while it means the same job
 */
export function useBodyJob<Job extends BodyJob>(job: Job): BodyResults[Job['kind']] | null | undefined {
  type Result = BodyResults[Job['kind']] | null
  const isShort = job.text.length <= short
  const atOnce = useMemo(() => (isShort ? (doBodyJob(job) as Result) : undefined), [job, isShort])
  const [late, setLate] = useState<{ job: Job; result: Result }>()
  useEffect(() => {
    if (isShort) return
    const wanted = new AbortController()
    const show = (result: Result) => {
      if (!wanted.signal.aborted) setLate({ job, result })
    }
    run(job, wanted.signal).then(
      (result) => show(result as Result),
      () => show(null),
    )
    return () => wanted.abort()
  }, [job, isShort])
  return isShort ? atOnce : late?.job === job ? late.result : undefined
}
