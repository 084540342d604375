import { abortError } from '../../ai/model/transport'
import { InvalidReview } from '../model/read-findings'

const busyStatus = 429
/** After the first and after the second time that the service was busy. */
const busyPausesMs = [15_000, 45_000]
const pauseMs = 500

/** Tries again where that may help: the service was busy or failed, nobody answered, or the answer was no review. */
export async function withReviewRetry<Result>(
  attempt: (number: number) => Promise<Result>,
  signal: AbortSignal,
  onRetryAt: (time: number) => void = () => {},
): Promise<Result> {
  for (let number = 0; ; number++) {
    if (signal.aborted) throw abortError('Aborted')
    try {
      return await attempt(number)
    } catch (error) {
      const pause = signal.aborted ? undefined : pauseAfter(error, number)
      if (pause === undefined) throw error
      onRetryAt(Date.now() + pause)
      await paused(pause, signal)
    }
  }
}

/** Undefined where another try would not help. */
function pauseAfter(error: unknown, number: number): number | undefined {
  const { status, code } = Object(error) as { status?: number; code?: string }
  if (status === busyStatus) return busyPausesMs[number]
  const mayPass =
    error instanceof InvalidReview || code === 'network_error' || status === 408 || (status ?? 0) >= 500
  return mayPass && number === 0 ? pauseMs : undefined
}

const paused = (ms: number, signal: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    const stop = () => {
      clearTimeout(timer)
      reject(abortError('Aborted'))
    }
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', stop)
      resolve()
    }, ms)
    signal.addEventListener('abort', stop, { once: true })
  })
