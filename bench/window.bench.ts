import { join } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { openApp, temporaryHome } from '../e2e/app'
import { needBrowser } from '../scripts/browser.mjs'
import type { Figure } from './frame'

/** An unpacked release of another version, whose starts are then measured in turn with ours. */
const other = process.env.KORRINDAL_AGAINST

/** The built application: from the start of the program to the first content, and the way to the host. */
export async function run(): Promise<Figure[]> {
  const home = temporaryHome()
  const starts = {
    'the browser alone': browserAlone(temporaryHome()),
    'cold start': application(home),
    ...(other ? { 'the other version': application(temporaryHome(), other) } : {}),
  }
  const times = Object.fromEntries(Object.keys(starts).map((name) => [name, [] as number[]]))
  // The browser keeps compiled code from the second start on.
  for (let round = 0; round < 10; round++) {
    for (const [name, start] of Object.entries(starts)) times[name]!.push(await start())
  }
  const later = (name: string) => times[name]!.slice(3).sort((a, b) => a - b)[3]!

  const app = await openApp({ home })
  const [small, large] = await app.page.evaluate(async () => {
    const { createFolder, getWindowState } = { ...window.shellApi!, ...window.desktopApi! }
    const begin = performance.now()
    for (let call = 0; call < 1000; call++) await createFolder('', '')
    const middle = performance.now()
    await createFolder('x'.repeat(5_000_000), '')
    await getWindowState()
    return [middle - begin, performance.now() - middle] as const
  })
  await app.quit()
  return [
    { name: 'cold start to the first content, first start', ms: times['cold start']![0]! },
    ...Object.keys(starts).map((name) => ({
      name: `${name} to the first content, later starts`,
      ms: later(name),
      ratio: later(name) / later('the browser alone'),
    })),
    { name: '1000 bridge calls, one after the other', ms: small },
    { name: 'one bridge call with 5 MB', ms: large },
  ]
}

const application = (home: string, program?: string) => async () => {
  const began = Date.now()
  const app = await openApp({ home, program })
  const shown = await firstContent(app.page)
  await app.quit()
  return shown - began
}

/** What no start can fall below: the same browser with a page of one word. */
const browserAlone = (home: string) => async () => {
  const began = Date.now()
  const browser = await puppeteer.launch({
    executablePath: needBrowser(),
    userDataDir: join(home, 'window'),
    args: ['--no-sandbox', '--app=data:text/html,Korrindal'],
  })
  const [page] = await browser.pages()
  const shown = await firstContent(page!)
  await browser.close()
  return shown - began
}

/** A page that is still on its way is waited for. */
async function firstContent(page: Page): Promise<number> {
  const found = await page.waitForFunction(() => {
    const [paint] = performance.getEntriesByName('first-contentful-paint')
    return paint && performance.timeOrigin + paint.startTime
  })
  return (await found.jsonValue()) as number
}
