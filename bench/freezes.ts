import type { Page } from 'puppeteer-core'

/** How long the page stood still, each time. Longest first, in processor time: other programs may be at work. */
export async function freezesDuring(page: Page, work: () => Promise<unknown>): Promise<number[]> {
  await page.tracing.start({ categories: ['-*', 'toplevel'] })
  await work()
  await pause(2000)
  return longestTasks((await page.tracing.stop())!)
}

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** Microseconds of the thread; of the clock where the system doesn't tell. */
  tdur?: number
  dur?: number
  args: { name?: string }
}

/** Of the page's own thread, in milliseconds. */
function longestTasks(trace: Uint8Array): number[] {
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(Buffer.from(trace).toString())
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid}/${tid}`
  const pages = new Set(
    traceEvents
      .filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain')
      .map(threadOf),
  )
  return traceEvents
    .filter((event) => event.name === 'ThreadControllerImpl::RunTask' && pages.has(threadOf(event)))
    .map(({ tdur, dur = 0 }) => (tdur ?? dur) / 1000)
    .sort((a, b) => b - a)
}

export const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
