import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach } from 'vitest'
import { type App, openApp } from './app'

/**
 * One running application for the tests of a file, where starting and quitting is not their subject. Each test finds
 * it as a new user would: without documents and without anything remembered.
 */
export function sharedApp(path = '/'): Pick<App, 'page' | 'home'> {
  let app: App
  beforeAll(async () => {
    app = await openApp()
  })
  beforeEach(() => beginAnew(app.page, path))
  afterAll(() => app?.quit())
  return {
    get page() {
      return app.page
    },
    get home() {
      return app.home
    },
  }
}

async function beginAnew(page: Page, path: string): Promise<void> {
  await page.evaluate(async () => {
    const { documents = [] } = await window.workspaceApi!.listDocuments()
    for (const { id } of documents) await window.workspaceApi!.removeDocument(id)
  })
  // What the old page still writes as it goes must not be there for the new one.
  const { origin } = new URL(page.url())
  // A way from inside: one from outside is taken for the window's X, and ends the application.
  const away = page.waitForNavigation()
  await page.evaluate(() => location.assign('/bridge.js'))
  await away
  const secret = await page.evaluate(() => localStorage.getItem('korrindal.session')!)
  const session = await page.createCDPSession()
  await session.send('Storage.clearDataForOrigin', { origin, storageTypes: 'local_storage,indexeddb' })
  await session.detach()
  // Without it the host would not let the page in again.
  await page.evaluate((kept) => localStorage.setItem('korrindal.session', kept), secret)
  await page.goto(`${origin}/#${path}`)
  await page.setViewport({ width: 1280, height: 800 })
  await page.waitForFunction(() => document.querySelector('#root > *'))
}
