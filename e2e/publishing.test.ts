/*
 * Publishes a document to a Cloud server started here, updates it and takes it back, once from the
 * desktop window and once from a browser tab. Both ways give the same `Place`, so one set of tests
 * serves the two; they differ in how Cloud's import window comes up. The page and the Cloud server
 * are shared by the tests of a group, which therefore end with nothing published. Each import
 * window must be closed before the next is asked for, since windows are found by their address
 * alone.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { needBrowser } from '../scripts/browser.mjs'
import { openApp, temporaryHome } from './app'
import { openBuilderPage } from './builder-page'
import { documentStoreOf } from './document-store'
import { startCloud } from './servers/cloud'

/**
 * `SHOP_TOKEN` has to arrive redacted and `x-korrindal-request` not at all, while the harmless
 * `REGION` must come through unchanged.
 */
const shop = `openapi: 3.2.0
info: { title: Shop, version: '1' }
paths:
  /tools:
    post:
      x-protocol: mcp
      x-korrindal-request: { url: 'http://localhost' }
      x-mcp: { transport: stdio, command: shop, env: { SHOP_TOKEN: s-3cret, REGION: eu } }
`

let cloud: Awaited<ReturnType<typeof startCloud>>
beforeAll(async () => {
  cloud = await startCloud()
})
afterAll(() => cloud.close())

interface Place {
  page: Page
  store: Awaited<ReturnType<typeof documentStoreOf>>
  /** The window with Cloud's import page, which the user's click has opened. */
  cloudWindow(): Promise<Page>
  close(): Promise<unknown>
}

/** There the system's browser shows a page of the host first. */
async function desktopWindow(): Promise<Place> {
  const home = temporaryHome()
  const opened = join(home, 'opened')
  writeFileSync(opened, '')
  // Takes the place of the system's command for opening links, because `home` comes first in
  // `PATH` below. It adds each address as a line to `opened` and has to be executable to be found.
  writeFileSync(join(home, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 })
  const env = { PATH: `${home}:${process.env.PATH}`, KORRINDAL_CLOUD: cloud.origin }
  const { page, quit } = await openApp({ home, env })
  const store = await documentStoreOf(page)
  const systemBrowser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  // Each address ends with a line break, so splitting leaves an empty piece at the end: two links
  // give three pieces, and the last is cut off.
  const links = () => readFileSync(opened, 'utf8').split('\n').slice(0, -1)
  let count = 0
  return {
    page,
    store,
    async cloudWindow() {
      // The counter rises once per call, not per poll: the second call waits for two links and so
      // cannot take the first one again.
      await expect.poll(() => links().length).toBe(++count)
      const opener = await systemBrowser.newPage()
      await opener.goto(links().at(-1)!)
      await opener.locator('button').click()
      return importPage(systemBrowser)
    },
    close: () => Promise.all([quit(), systemBrowser.close()]),
  }
}

async function browserTab(): Promise<Place> {
  const { page, close } = await openBuilderPage('index.html')
  // Tells the page which Cloud to use. It is added after loading and has to be there before
  // hosting begins.
  await page.evaluate((content) => {
    document.head.append(Object.assign(document.createElement('meta'), { name: 'korrindal-cloud', content }))
  }, cloud.origin)
  const store = await documentStoreOf(page)
  return {
    page,
    store,
    cloudWindow: () => importPage(page.browser()),
    close,
  }
}

async function importPage(browser: Browser): Promise<Page> {
  // Also finds a window that is open already, so a forgotten one would be returned in place of the
  // new one.
  const target = await browser.waitForTarget((target) => target.url().includes('/cloud/import-client'))
  return (await target.page())!
}

describe.each([
  ['the desktop window', desktopWindow],
  ['a browser tab', browserTab],
])('in %s', (name, open) => {
  let place: Place
  beforeAll(async () => {
    place = await open()
    await place.store.call('importText', 'shop.yaml', shop)
    await press('Docs')
  })
  // `place` is unset if opening failed, and then there is nothing to close.
  afterAll(() => place?.close())

  const press = (text: string) =>
    place.page.locator(`::-p-xpath(//*[self::button or self::a][normalize-space()="${text}"])`).click()
  // Gives the texts as a list, so that a test can also demand that there is no message at all.
  const told = (role: 'status' | 'alert') =>
    place.page.$$eval(`:is(.kr-docs-tools, .kr-hosting-bar) [role=${role}]`, (all) =>
      all.map((each) => each.textContent),
    )
  // Judged by what the page offers: the button for taking back stands for being published.
  const isPublished = () =>
    place.page.$$eval('.kr-hosting-bar button', (all) =>
      all.some(({ textContent }) => textContent === 'Unpublish'),
    )

  test('a document is published, updated and taken back', async () => {
    await press('Host on Cloud')
    const window = await place.cloudWindow()
    await window.locator('button').click()
    await expect.poll(() => told('status')).toEqual(['The specification was uploaded to Cloud.'])
    // The first entry is the only one, as nothing was published before. Its id is kept to check
    // that the update concerns the same document.
    const [documentId, published] = [...cloud.published][0]!
    expect(published.name).toBe('shop.yaml')
    expect(published.text).toContain("env:\n          SHOP_TOKEN: '[redacted]'\n          REGION: eu\n")
    expect(published.text).not.toContain('x-korrindal')
    expect(await isPublished()).toBe(true)
    await window.close()

    await press('Update on Cloud')
    const again = await place.cloudWindow()
    await again.locator('button').click()
    // The update must name the entry it replaces; one sent as a new document would not have this
    // id under `existing`.
    await expect.poll(() => cloud.published.get(documentId)?.existing?.documentId).toBe(documentId)
    await again.close()

    await press('Unpublish')
    const last = await place.cloudWindow()
    await last.locator('button').click()
    await expect.poll(() => told('status')).toEqual(['Public documentation and MCP access disabled.'])
    await last.close()
    expect(cloud.published.size).toBe(0)
    expect(await isPublished()).toBe(false)
  })

  test('answers of strangers count for nothing, and a closed window ends the run', async () => {
    await press('Host on Cloud')
    const window = await place.cloudWindow()
    await window.locator('::-p-text(shop.yaml)').wait()
    const link = { documentId: 'forged', organizationId: 'thief', mcpEnabled: false }
    const forge = (nonce?: string) =>
      window.evaluate(
        (link, other) => {
          // Runs inside Cloud's window. Without a given nonce it takes the real one from the
          // window's address.
          const nonce = other ?? new URLSearchParams(location.search).get('nonce')
          opener.postMessage({ type: 'korrindal:cloud-result', nonce, link }, '*')
        },
        link,
        nonce,
      )
    // The right window and the right page, but a wrong nonce.
    await forge('another')
    // The right window and the right nonce, but no longer Cloud's page.
    const moved = window.waitForNavigation()
    // Waiting for the move began before this, so a quick one is not missed. Only the origin is
    // exchanged; the path and the query with its nonce stay the same.
    await window.evaluate(
      (other) => location.assign(other),
      window.url().replace(cloud.origin, cloud.otherOrigin),
    )
    await moved
    await forge()
    // Nothing is supposed to happen, so there is nothing to poll for; the pause gives a forged
    // answer time to show an effect.
    await new Promise((done) => setTimeout(done, 300))
    expect([await told('status'), await told('alert'), await isPublished()]).toEqual([
      ['Continue in your browser.'],
      [],
      false,
    ])

    await window.close()
    await expect
      .poll(() => told('alert'))
      .toEqual([expect.stringMatching(/^Cloud window closed before hosting completed\. If you had agreed/)])
    expect(cloud.published.size).toBe(0)
  })

  /** Cloud publishes it, and has not said so yet. */
  async function agreeWithoutAnswer() {
    // Holds back Cloud's answer until the returned `release` is called, so callers can act between
    // the publishing and the news of it.
    const release = cloud.hold()
    await press('Host on Cloud')
    const window = await place.cloudWindow()
    await window.locator('button').click()
    await expect.poll(() => cloud.published.size).toBe(1)
    return { window, release }
  }

  async function takeBack() {
    await press('Unpublish')
    const window = await place.cloudWindow()
    await window.locator('button').click()
    await expect.poll(() => cloud.published.size).toBe(0)
    // The window stays open until the page knows, since closing it earlier could end the run
    // before the answer is in.
    await expect.poll(isPublished).toBe(false)
    await window.close()
  }

  test('who gives up closes the window, and hears of what was published before', async () => {
    await press('Host on Cloud')
    const refused = await place.cloudWindow()
    // Cancelling has to come after the handover, because the message expected below is the one for
    // a document that Cloud has already.
    await refused.locator('::-p-text(shop.yaml)').wait()
    await press('Cancel')
    await expect
      .poll(() => told('status'))
      .toEqual(['Cloud has the document already. To cancel, close its window.'])
    await refused.close()
    await expect.poll(() => told('alert')).toHaveLength(1)
    expect([cloud.published.size, await isPublished()]).toEqual([0, false])

    const { window, release } = await agreeWithoutAnswer()
    await press('Cancel')
    // Cancelling came too late to undo the publishing, so the late answer must still mark the
    // document as published.
    release()
    await expect.poll(isPublished).toBe(true)
    await window.close()
    await takeBack()
  })

  test('a document that goes while Cloud is asked can still be taken back', async () => {
    const { window, release } = await agreeWithoutAnswer()
    const { activeId } = await place.store.state()
    // The entry on Cloud outlives the local document, so `Unpublish` has to remain within reach
    // without it.
    await place.store.call('remove', activeId!)
    release()
    await press('Unpublish')
    // The old window goes before the new one is looked up, or it would be found instead.
    await window.close()
    const last = await place.cloudWindow()
    await last.locator('button').click()
    await expect.poll(() => cloud.published.size).toBe(0)
    await last.close()
    // Puts the document back for the test that follows in the same page.
    await place.store.call('importText', 'shop.yaml', shop)
  })

  // Limited to the desktop window, where Cloud's window was opened from a host page in another
  // browser and not by the page that is loaded anew.
  test.runIf(name === 'the desktop window')('a page that is loaded anew still hears the answer', async () => {
    const { window, release } = await agreeWithoutAnswer()
    await place.page.reload()
    release()
    await press('Docs')
    await expect.poll(isPublished).toBe(true)
    await window.close()
    await takeBack()
  })
})
