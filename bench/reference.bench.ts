import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { build, preview } from 'vite'
import { needBrowser } from '../scripts/browser.mjs'
import { type Figure, median } from './frame'
import { largeDocument } from './large-document'
import { pageMemory } from './page-memory'

const root = resolve(import.meta.dirname, '..')

/** Reading a document of 13 MB and over 1,000 operations: how soon, how smoothly, and for how much memory. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const baseline = await median(() => JSON.parse(text))

  // The viewer's own page, built as the product is.
  const outDir = mkdtempSync(join(tmpdir(), 'korrindal-reference-'))
  const configFile = join(root, 'vite.config.ts')
  await build({
    configFile,
    logLevel: 'error',
    build: { outDir, rolldownOptions: { input: join(root, 'src/reference-preview.html') } },
  })
  const server = await preview({ configFile, logLevel: 'error', build: { outDir }, preview: { port: 0 } })
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  try {
    const page = await browser.newPage()
    await page.setViewport({ width: 1440, height: 900 })
    const address = new URL('reference-preview.html?document=large', server.resolvedUrls!.local[0]).href
    const first: number[] = []
    for (let round = 0; round < 3; round++) first.push(await firstContent(page, address))
    const ms = first.sort((a, b) => a - b)[1]!
    await page.waitForSelector('.kre-oas-root[aria-busy=false]')

    await scrollThrough(page)
    const before = await pageMemory(page)
    const scroll = await scrollThrough(page)
    const after = await pageMemory(page)
    return [
      { name: 'JSON.parse of the 13 MB document', ms: baseline },
      { name: 'from the parsed document to the first operation', ms, ratio: ms / baseline },
      {
        name: 'a frame while scrolling from end to end (median)',
        ms: scroll.median,
        note: `slowest of 20: ${scroll.slow.toFixed(0)} ms; blank places ${scroll.blanks}; memory ${before} MB, then ${after} MB`,
      },
    ]
  } finally {
    await browser.close()
    await server.close()
    rmSync(outDir, { recursive: true, force: true })
  }
}

async function firstContent(page: Page, address: string): Promise<number> {
  await page.goto(address)
  await page.waitForSelector('.kre-oas-operation', { timeout: 60_000 })
  return page.evaluate(
    () =>
      new Promise<number>((done) =>
        requestAnimationFrame(() => setTimeout(() => done(performance.now() - window.began))),
      ),
  )
}

const scrollThrough = (page: Page) =>
  page.evaluate(async () => {
    const region = document.querySelector('.kre-oas-content')!
    const { left, top, width, height } = region.getBoundingClientRect()
    const isBlank = (y: number) =>
      !document
        .elementFromPoint(left + width / 2, top + y)
        ?.closest('.kre-oas-operation, .kre-oas-introduction')
    const frames: number[] = []
    let blanks = 0
    region.scrollTop = 0
    for (let step = 1; step <= 300; step++) {
      const start = performance.now()
      region.scrollTop = (region.scrollHeight * step) / 300
      blanks += [height / 4, height / 2, height - 10].filter(isBlank).length
      await new Promise(requestAnimationFrame)
      frames.push(performance.now() - start)
    }
    frames.sort((a, b) => a - b)
    return { median: frames[150]!, slow: frames[285]!, blanks }
  })
