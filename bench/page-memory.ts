import type { Page } from 'puppeteer-core'

/** What a page's scripts hold, in MB, after a garbage collection. */
export async function pageMemory(page: Page): Promise<number> {
  const session = await page.createCDPSession()
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  await session.detach()
  return Math.round(usedSize / 1_000_000)
}
