import puppeteer, { type Page } from 'puppeteer-core'
import { inject } from 'vitest'
import { needBrowser } from '../scripts/browser.mjs'
import { patienceMs } from './patience'

export interface BuilderPage {
  page: Page
  /** What the page reported as errors. */
  errors: string[]
  close(): Promise<void>
}

/** Opens a page that only builders see (`src/gallery.html`, for one) in a headless browser. */
export async function openBuilderPage(path: string): Promise<BuilderPage> {
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  const page = await browser.newPage()
  page.setDefaultTimeout(patienceMs)
  await page.setViewport({ width: 1280, height: 900 })
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(String(error)))
  const answer = await page.goto(new URL(path, inject('builderPages')).href, {
    waitUntil: 'networkidle0',
    // The first visit of a run has all pages built: only the test's own limit counts.
    timeout: 0,
  })
  if (!answer?.ok()) throw new Error(await answer?.text())
  return {
    page,
    errors,
    close: () => browser.close(),
  }
}

/** Builders' pages are held to the same as the application. */
export { findings as accessFindings } from './findings'
