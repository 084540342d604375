import type { ScriptReport } from '../../../request/model/script-report'
import type { SentRequest } from '../../../request/model/sent-request'

/** Everything that one start has brought to life: connections, subscriptions, timers. */
export interface Run {
  /** Aborted when the time is up, and when the run ends. */
  readonly signal: AbortSignal
  /** Its request as the host has sent it. */
  sent?: SentRequest | undefined
  /** What its scripts did. */
  report?: ScriptReport | undefined
  /** The beginning of an answer is in view. */
  hasBegun?: boolean
  /** What was opened is closed here, whatever ends the run. */
  onEnd: (close: () => void) => void
  end: () => void
  /** A connection that stands may stay. */
  liftLimit: () => void
}

/** @param limitMs how long it may take; 0 for as long as it likes */
export function createRun(limitMs: number): Run {
  const controller = new AbortController()
  const hasLimit = Number.isFinite(limitMs) && limitMs > 0
  const timer = hasLimit ? setTimeout(() => controller.abort(), limitMs) : undefined
  let open: (() => void)[] = []
  return {
    signal: controller.signal,
    onEnd: (close) => {
      open.push(close)
    },
    end: () => {
      clearTimeout(timer)
      controller.abort()
      const all = open
      open = []
      for (const close of all.reverse()) close()
    },
    liftLimit: () => clearTimeout(timer),
  }
}
