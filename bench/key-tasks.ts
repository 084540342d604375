import type { Page } from 'puppeteer-core'

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** Microseconds; `tdur` counts only the thread's own work, whatever else the machine does. */
  ts: number
  dur?: number
  tdur?: number
  args: { data?: { type?: string } }
}

/** For each key that `type` presses, the page's longest task before the next one; the shortest first. */
export async function keyTasksDuring(page: Page, type: () => Promise<unknown>): Promise<number[]> {
  await page.tracing.start({ categories: ['toplevel', 'devtools.timeline'] })
  await type()
  const trace = new TextDecoder().decode(await page.tracing.stop())
  const events: TraceEvent[] = JSON.parse(trace).traceEvents
  const pressed = events.filter(({ name, args }) => name === 'EventDispatch' && args.data?.type === 'keydown')
  const { pid, tid } = pressed[0]!
  const tasks = events.filter(
    (event) => event.pid === pid && event.tid === tid && event.name.endsWith('RunTask'),
  )
  const keys = pressed.map(({ ts }) => ts)
  return keys
    .map((key, index) => {
      const next = keys[index + 1] ?? Number.POSITIVE_INFINITY
      const between = tasks.filter(({ ts, dur }) => ts + (dur ?? 0) > key && ts < next)
      return Math.max(0, ...between.map(({ tdur }) => tdur ?? 0)) / 1000
    })
    .sort((a, b) => a - b)
}
