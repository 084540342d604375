import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach } from 'vitest'
import { type App, leave, openApp } from './app'

/**
 * One running application for the tests of a file, where starting and quitting is not their subject. Each test finds
 * it as a new user would: without documents and without anything remembered.
 */
export function sharedApp(path = '/'): Pick<App, 'page' | 'home'> {
  let app: App
  beforeAll(async () => {
    app = await openApp()
  })
  beforeEach(() => beginAnew(app, path))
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

async function beginAnew({ page, home }: App, path: string): Promise<void> {
  await page.evaluate(async () => {
    const { documents = [] } = await window.workspaceApi!.listDocuments()
    for (const { id } of documents) await window.workspaceApi!.removeDocument(id)
    await window.aiModelApi!.disconnect()
  })
  // What the old page still writes as it goes must not be there for the new one.
  const { origin } = new URL(page.url())
  // A page that does not leave by itself is closed, and with it the program.
  await leave(page, () => location.assign('/bridge.js'))
  // By the page itself: asked for the same, the browser sometimes never answers.
  await page.evaluate(async (key) => {
    // Without it the host would not let the page in again.
    const secret = localStorage.getItem(key)!
    localStorage.clear()
    localStorage.setItem(key, secret)
    for (const { name } of await indexedDB.databases()) {
      await new Promise((deleted) => {
        indexedDB.deleteDatabase(name!).onsuccess = deleted
      })
    }
  }, 'korrindal.session')
  // The host may still be writing what the old page has sent it last, also into a folder that is about to go.
  const records = join(home, 'records')
  do {
    await rm(records, { recursive: true, force: true }).catch(() => {})
    await new Promise((resolve) => setTimeout(resolve, 100))
  } while (existsSync(records))
  await page.goto(`${origin}/#${path}`)
  await page.setViewport({ width: 1280, height: 800 })
  await page.waitForFunction(() => document.querySelector('#root > *'))
}
