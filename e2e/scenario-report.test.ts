/*
 * Builds the HTML report of a small failed run, writes it to a temporary folder once for each
 * language and opens it from there in a browser of its own. Each version is checked for
 * accessibility in light and dark and for its width on a narrow screen. After both, the recorded
 * requests must all be for local files. The print check then uses the page that is still open,
 * which is the Arabic one.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import puppeteer from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { needBrowser } from '../scripts/browser.mjs'
import { buildScenarioReportHtml } from '../src/scenario/model/report/report-html'
import type { ReportStep, ScenarioReport } from '../src/scenario/model/run/scenario-report'
import { accessFindings } from './builder-page'

/**
 * A passed step, unless `changes` say otherwise: they are spread last and win. The URL repeats
 * `orders/` 20 times, 140 characters without a space, which would push a narrow page wide if it
 * could not break.
 */
const step = (index: number, name: string, changes: Partial<ReportStep>): ReportStep => ({
  index,
  name,
  ref: 'POST /orders',
  method: 'POST',
  durationMs: 12,
  status: 'passed',
  request: {
    url: `https://shop.example.com/v1/${'orders/'.repeat(20)}`,
    target: '/orders',
    headers: { accept: '*/*' },
  },
  ...changes,
})

/**
 * One step of each outcome, so 1 of 3 passed gives the rate of 33. The 500 lines of `out of tea`
 * are far taller than a screen and give the print check something to unfold.
 */
const report: ScenarioReport = {
  name: 'A customer can order',
  status: 'failed',
  generatedAt: '2025-01-31T09:00:00Z',
  summary: { total: 3, passed: 1, failed: 1, errors: 0, skipped: 1, passRate: 33, durationMs: 1234 },
  variables: { orderId: '7' },
  steps: [
    step(0, 'Sign in', { response: { status: 200, body: { greeting: 'Hello Ann' } } }),
    step(1, 'Order', {
      status: 'failed',
      assertions: [{ name: 'Responds with 201', passed: false, error: 'Expected 201, got 500' }],
      response: { status: 500, body: 'out of tea\n'.repeat(500) },
    }),
    step(2, 'Pay', { status: 'skipped', notRun: true, notRunReason: 'Stopped after failed step 2' }),
  ],
}

test('a report reads well from the disk: on a phone, in the dark, on paper, in both directions', async () => {
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const [page] = await browser.pages()
  const requests: string[] = []
  // Listens before the first page is opened, so that nothing it loads goes unrecorded.
  page!.on('request', (request) => requests.push(request.url()))
  const folder = mkdtempSync(join(tmpdir(), 'reports-'))
  for (const language of ['en-US', 'ar-SA']) {
    const path = join(folder, `${language}.html`)
    writeFileSync(path, buildScenarioReportHtml(report, language))
    await page!.goto(pathToFileURL(path).href)
    for (const value of ['light', 'dark']) {
      await page!.emulateMediaFeatures([{ name: 'prefers-color-scheme', value }])
      expect(await accessFindings(page!)).toEqual([])
    }
    await page!.setViewport({ width: 360, height: 700 })
    // Content that sticks out would make the scroll width larger than the 360 pixels of the
    // window.
    expect(await page!.evaluate(() => document.documentElement.scrollWidth)).toBe(360)
    await page!.setViewport({ width: 1000, height: 800 })
  }
  expect(requests.every((url) => url.startsWith('file:'))).toBe(true)

  // What is closed on the screen, and what scrolls there.
  const isShown = (text: string) =>
    page!.evaluate(
      (wanted) =>
        [...document.querySelectorAll('pre')]
          .filter((pre) => pre.textContent.includes(wanted))
          .every((pre) => pre.checkVisibility() && pre.scrollHeight <= pre.clientHeight + 1),
      text,
    )
  // `every` is true for an empty list, so the false here also proves that the report has a `pre`
  // with this text.
  expect(await isShown('Hello Ann')).toBe(false)
  await page!.emulateMediaType('print')
  expect([await isShown('Hello Ann'), await isShown('out of tea')]).toEqual([true, true])
})
