import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { gzipSync } from 'node:zlib'
import { openApp } from '../e2e/app'
import type { Figure } from './frame'

const page = resolve(import.meta.dirname, '../build/page')
const usable = '.kr-start-choices button:enabled'

/** From the start of the program to the first screen that takes a click, and the code that it takes. */
export async function run(): Promise<Figure[]> {
  const starts: number[] = []
  let home: string | undefined
  let code = 0
  for (let round = 0; round < 4; round++) {
    const began = Date.now()
    const app = await openApp({ home })
    await app.page.waitForSelector(usable)
    starts.push(Date.now() - began)
    home = app.home
    if (round === 3) code = await compressedSize(app.page)
    await app.quit()
  }
  const [first, ...later] = starts
  const note = `${Math.round(code / 1000)} kB of code, compressed`
  return [
    { name: 'cold start to a usable start page, first start', ms: first!, note },
    { name: 'cold start to a usable start page, later starts', ms: Math.min(...later) },
  ]
}

/** What the page had asked for when it became usable; the next screen's code follows when the page is idle. */
async function compressedSize(app: Awaited<ReturnType<typeof openApp>>['page']): Promise<number> {
  await app.evaluateOnNewDocument((selector) => {
    new MutationObserver((_, observer) => {
      if (!document.querySelector(selector)) return
      performance.mark('usable')
      observer.disconnect()
    }).observe(document, { attributes: true, childList: true, subtree: true })
  }, usable)
  await app.reload()
  await app.waitForSelector(usable)
  const files = await app.evaluate(() => {
    const [mark] = performance.getEntriesByName('usable')
    return performance
      .getEntriesByType('resource')
      .filter(({ startTime }) => startTime < mark!.startTime)
      .map(({ name }) => new URL(name).pathname)
  })
  return files
    .filter((file) => /^\/assets\/.*\.(js|css)$/.test(file))
    .reduce((sum, file) => sum + gzipSync(readFileSync(join(page, file))).length, 0)
}
