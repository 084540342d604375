import { errorText } from '../base/error-text'

/** What a worker of jobs posts: null once it is ready, then one answer for each job. */
type Answer<Result> = null | { result: Result } | { error: string }

/**
 * Runs one job after another away from the page. A job that takes too long ends the worker and fails alone: what comes
 * from a document may keep a pattern or a generator busy for ever.
 */
export function timedWorker<Job, Result>(start: () => Worker, mostMs: number) {
  let worker: Promise<Worker> | undefined
  let last: Promise<unknown> = Promise.resolve()

  const open = () =>
    new Promise<Worker>((resolve, reject) => {
      const started = start()
      started.onmessage = () => resolve(started)
      started.onerror = ({ message }) => reject(new Error(message || 'The worker did not start.'))
    })

  async function ask(job: Job): Promise<Result> {
    worker ??= open()
    const asked = await worker.catch((error) => {
      worker = undefined
      throw error
    })
    return new Promise((resolve, reject) => {
      // Fails for what can't be copied: no timer may then run on against a later job.
      asked.postMessage(job)
      const fail = (message: string) => {
        clearTimeout(timer)
        asked.terminate()
        worker = undefined
        reject(new Error(message))
      }
      const timer = setTimeout(fail, mostMs, 'This took too long.')
      asked.onerror = ({ message }) => fail(message || 'The worker failed.')
      asked.onmessage = ({ data }: MessageEvent<NonNullable<Answer<Result>>>) => {
        clearTimeout(timer)
        if ('error' in data) reject(new Error(data.error))
        else resolve(data.result)
      }
    })
  }

  /** @param signal a job that is given up before its turn is never begun */
  return (job: Job | (() => Job), signal?: AbortSignal): Promise<Result> => {
    const mine = last.then(() => {
      signal?.throwIfAborted()
      return ask(typeof job === 'function' ? (job as () => Job)() : job)
    })
    last = mine.catch(() => {})
    return mine
  }
}

/** The other side: what the worker's file calls. */
export function answerJobs<Job, Result>(answer: (job: Job) => Result | Promise<Result>): void {
  const post = (data: Answer<Result>) => globalThis.postMessage(data)
  globalThis.onmessage = async ({ data }: MessageEvent<Job>) => {
    try {
      post({ result: await answer(data) })
    } catch (error) {
      post({ error: errorText(error) })
    }
  }
  post(null)
}
