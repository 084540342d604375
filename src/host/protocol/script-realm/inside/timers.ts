/*
 * Runs callbacks of scripts after a time, though the clock is Node's. `start` keeps the callback
 * under an id and sends only the id out; `hearTime` gets it back when the time has come and runs
 * what is kept.
 */
import { ask } from './ask'
import { report } from './uncaught'

interface Timer {
  run(): void
  /** Of one that goes off again and again. */
  everyMs?: number
}

const waiting = new Map<number, Timer>()
let lastId = 0

/** As everywhere: what is to wait longer than a timer can is done at once. */
const limited = (ms: unknown) => (Number(ms) >= 1 && Number(ms) < 2 ** 31 ? Number(ms) : 1)

export function hearTime(text: string): void {
  const id = Number(text)
  const timer = waiting.get(id)
  // A stopped `setImmediate` is still announced, as `forget` reaches only timed ones; the missing
  // entry is what keeps it from running.
  if (!timer) return
  // Asked for again before the run, so a callback that clears its own interval also stops the next
  // round.
  if (timer.everyMs) ask('wait', `${id} ${timer.everyMs}`)
  else waiting.delete(id)
  try {
    timer.run()
  } catch (error) {
    report(error)
  }
}

function start(timer: Timer, ms?: number): number {
  const id = ++lastId
  waiting.set(id, timer)
  if (ms === undefined) ask('soon', String(id))
  else ask('wait', `${id} ${ms}`)
  return id
}

function stop(id: unknown): void {
  // An id that is unknown or already done asks nothing.
  if (waiting.delete(Number(id))) ask('forget', String(id))
}

type Callback = (...args: unknown[]) => void

export const timers = {
  setTimeout: (callback: Callback, ms?: unknown, ...args: unknown[]) =>
    start({ run: () => callback(...args) }, limited(ms)),
  setInterval: (callback: Callback, ms?: unknown, ...args: unknown[]) =>
    start({ run: () => callback(...args), everyMs: limited(ms) }, limited(ms)),
  setImmediate: (callback: Callback, ...args: unknown[]) => start({ run: () => callback(...args) }),
  clearTimeout: stop,
  clearInterval: stop,
  clearImmediate: stop,
  queueMicrotask: (callback: Callback) =>
    void Promise.resolve()
      .then(() => callback())
      .catch(report),
}
