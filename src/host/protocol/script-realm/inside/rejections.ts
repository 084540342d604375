import { timers } from './timers'
import { report } from './uncaught'

const failedPromises = new Map<object, unknown>()

/** Somebody may still care for it until all that is to be done at once is done. */
export function reportLater(promise: object, reason: unknown): void {
  if (failedPromises.size === 0) timers.setImmediate(reportFailed)
  failedPromises.set(promise, reason)
}
export const takeBack = (promise: object): void => void failedPromises.delete(promise)

function reportFailed(): void {
  const reasons = [...failedPromises.values()]
  failedPromises.clear()
  for (const reason of reasons) report(reason)
}
