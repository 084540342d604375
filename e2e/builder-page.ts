import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import axe from 'axe-core'
import puppeteer, { type Page } from 'puppeteer-core'
import { createServer } from 'vite'
import { needBrowser } from '../scripts/browser.mjs'
import { atRest } from './findings'

export interface BuilderPage {
  page: Page
  /** What the page reported as errors. */
  errors: string[]
  close(): Promise<void>
}

/** Opens a page that only builders see (`src/gallery.html`, for one) from its sources in a headless browser. */
export async function openBuilderPage(path: string): Promise<BuilderPage> {
  const root = resolve(import.meta.dirname, '..')
  const cacheDir = mkdtempSync(join(tmpdir(), 'korrindal-vite-'))
  const server = await createServer({
    configFile: join(root, 'vite.config.ts'),
    cacheDir,
    logLevel: 'error',
    server: { host: '127.0.0.1', port: 0, hmr: false },
  })
  await server.listen()
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  const page = await browser.newPage()
  await page.setViewport({ width: 1280, height: 900 })
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(String(error)))
  await page.goto(new URL(path, server.resolvedUrls!.local[0]).href, {
    waitUntil: 'networkidle0',
    // The first visit bundles every package that the page uses.
    timeout: 90_000,
  })
  return {
    page,
    errors,
    async close() {
      await browser.close()
      await server.close()
      rmSync(cacheDir, { recursive: true, force: true })
    },
  }
}

/** What keeps people with assistive technology from using the page as it stands. */
export async function accessFindings(page: Page): Promise<string[]> {
  await atRest(page)
  await page.evaluate(axe.source)
  return page.evaluate(async () => {
    const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run()
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  })
}
