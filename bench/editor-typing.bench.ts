import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { build, preview } from 'vite'
import { needBrowser } from '../scripts/browser.mjs'
import type { Figure } from './frame'
import { keyTasksDuring } from './key-tasks'
import { largeDocument } from './large-document'

const root = resolve(import.meta.dirname, '..')

/** Opening a document in the source editor, and typing 200 characters into it at an ordinary speed. */
export async function run(): Promise<Figure[]> {
  const outDir = mkdtempSync(join(tmpdir(), 'korrindal-editor-'))
  const configFile = join(root, 'vite.config.ts')
  const input = join(root, 'src/editor-preview.html')
  await build({ configFile, logLevel: 'error', build: { outDir, rolldownOptions: { input } } })
  const server = await preview({
    configFile,
    build: { outDir },
    preview: { host: '127.0.0.1', port: 0 },
  })
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  try {
    const page = await browser.newPage()
    await page.goto(new URL('editor-preview.html', server.resolvedUrls!.local[0]).href)
    const first = await page.evaluate(async () => {
      while (!document.querySelector('.view-line span')) await new Promise(requestAnimationFrame)
      return performance.now()
    })
    const large = largeDocument()
    const small = large.split('\n').slice(0, 100).join('\n')
    const baseline = await typeInto(page, small)
    const figures = await typeInto(page, large)
    return [
      { name: 'first editor of a page, with its code', ms: first },
      { name: 'open 100 lines', ms: baseline.open, ratio: 1 },
      { name: 'open 13 MB', ms: figures.open, ratio: figures.open / baseline.open },
      ...(['median', '95th percentile', 'longest'] as const).flatMap((which) => [
        { name: `longest task after a key, ${which}, 100 lines`, ms: baseline[which], ratio: 1 },
        {
          name: `longest task after a key, ${which}, 13 MB`,
          ms: figures[which],
          ratio: figures[which] / baseline[which],
        },
      ]),
    ]
  } finally {
    await browser.close()
    await server.close()
    rmSync(outDir, { recursive: true, force: true })
  }
}

async function typeInto(page: Page, text: string) {
  const open = await page.evaluate(async (source) => {
    const start = performance.now()
    openSource(source)
    await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)))
    return performance.now() - start
  }, text)
  // The colours of a long text follow while the page is idle.
  await new Promise((done) => setTimeout(done, 3000))
  await page.click('.view-line')
  for (let pages = 0; pages < 3; pages++) await page.keyboard.press('PageDown')

  const tasks = await keyTasksDuring(page, async () => {
    for (let key = 0; key < 200; key++) {
      await page.keyboard.press('a')
      // Now and then the user thinks, and the editor hands out the text.
      await new Promise((done) => setTimeout(done, key % 40 === 39 ? 800 : 100))
    }
  })
  const at = (share: number) => tasks[Math.floor((tasks.length - 1) * share)]!
  return { open, median: at(0.5), '95th percentile': at(0.95), longest: at(1) }
}
