/*
 * Drives the application through its page, from settings and languages to an update of the
 * installed program. The helpers act as a user does: they click by accessible name, press keys and
 * wait for text, so a step that never takes effect fails by timeout. What `serve` and `install`
 * set up is cleared away when the test ends. A test that needs a restart opens the application
 * again with the same home folder, which carries the saved state over.
 */
import { execFileSync } from 'node:child_process'
import { generateKeyPairSync, type KeyObject } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { KeyInput, Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { installTo } from '../scripts/install.mjs'
import { pack, release } from '../scripts/release.mjs'
import { openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'

const root = resolve(import.meta.dirname, '..')

/**
 * Holds the keys down in order and lets them go in reverse, so that Control is still down while
 * the comma is struck.
 */
async function press(page: Page, ...keys: KeyInput[]) {
  for (const key of keys) await page.keyboard.down(key)
  for (const key of keys.toReversed()) await page.keyboard.up(key)
}

const click = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"])`).click()

/**
 * Searches the text of the whole body, so a text that already stood there satisfies it at once.
 */
const shows = (page: Page, text: string) =>
  page.waitForFunction((wanted) => document.body.textContent.includes(wanted), {}, text)

async function openSettings(page: Page, key: KeyInput = ',') {
  // Keys pressed before the page stands could be lost. Both texts are English, so this helper
  // works only in that language.
  await shows(page, 'API Workspace')
  await press(page, 'Control', key)
  await shows(page, 'Keyboard shortcuts')
}

/** Chooses from a list of the kit, which opens on a click. */
async function choose(page: Page, list: string, option: string) {
  await click(page, list)
  await page.locator(`[role="option"] ::-p-text(${option})`).click()
}

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener)
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  // Tied to the running test, so `serve` has to be called from within one. It also runs when the
  // test fails.
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const documentState = (page: Page) =>
  page.evaluate(() => {
    const { lang, dir, dataset } = document.documentElement
    return { lang, dir, theme: dataset.theme }
  })

test('theme, settings and shortcuts take effect at once and survive a restart', async () => {
  const first = await openApp()
  await shows(first.page, 'Stay in control of every change')
  await openSettings(first.page)
  await click(first.page, 'Dark')
  await first.page.waitForSelector('[data-theme="dark"]')
  // This button takes the next keys as the new shortcut; from then on Control and K open the
  // settings.
  await click(first.page, 'Open settings')
  await press(first.page, 'Control', 'k')
  await shows(first.page, 'Changes saved')
  await press(first.page, 'Escape')
  // `openSettings` waits for a text of this dialog, and would find it in the old one if that had
  // not gone yet.
  await first.page.waitForSelector('[role="dialog"]', { hidden: true })
  await openSettings(first.page, 'k')
  // Quits before the change has been saved by itself.
  await click(first.page, 'Follow redirects')
  expect(await first.quit()).toBe(0)

  // With the same home folder, what the first run saved has to be there again.
  const { page, quit } = await openApp({ home: first.home })
  expect((await documentState(page)).theme).toBe('dark')
  await openSettings(page, 'k')
  expect(
    await page.$eval('[aria-label="Follow redirects"]', (field) => (field as HTMLInputElement).checked),
  ).toBe(false)
  await quit()
})

test('the theme is set before anything is painted', async () => {
  const { page, quit } = await openApp()
  // The system asks for light, so a dark page can only come from the stored preference.
  await page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value: 'light' }])
  await page.evaluate(() => {
    localStorage.setItem('store:setting:theme', '{"state":{"preference":"dark"},"version":0}')
  })
  // Runs in the next document ahead of its own scripts. It watches `document`, since the root
  // element may not exist yet.
  await page.evaluateOnNewDocument(() => {
    new MutationObserver(() => {
      if (document.documentElement?.dataset.theme) performance.mark('theme')
    }).observe(document, { attributes: true, childList: true, subtree: true })
  })
  await page.reload()
  await shows(page, 'Stay in control of every change')
  // Before the first paint there is no entry to read below. Of the theme marks the earliest
  // counts, as later changes to the page add more.
  await page.waitForFunction(() => performance.getEntriesByName('first-paint').length > 0)
  const { theme, painted } = await page.evaluate(() => ({
    theme: performance.getEntriesByName('theme')[0]!.startTime,
    painted: performance.getEntriesByName('first-paint')[0]!.startTime,
  }))
  expect(theme).toBeLessThan(painted)
  await quit()
})

test('another language speaks everywhere, and Arabic runs from right to left', async () => {
  const { page, quit } = await openApp()
  await openSettings(page)
  await choose(page, 'Language', 'Deutsch')
  await page.waitForSelector('[lang="de-DE"][dir="ltr"]')
  await page.reload()
  // A text that was not found stands there as its key.
  const groups = readdirSync(join(root, 'src/locales/en')).map((file) => file.slice(0, -'.json'.length))
  // For a group "a" it finds "a.title" but not "a. Title" at the end of a sentence: a lower-case
  // letter has to follow the dot directly.
  const key = new RegExp(`\\b(${groups.join('|')})\\.[a-z]\\w+`)
  for (const path of [
    '/quality',
    '/spec',
    '/docs',
    '/test',
    '/mcp',
    '/mock',
    '/environment',
    '/models',
    '/',
  ]) {
    await page.evaluate((path) => {
      location.hash = path
    }, path)
    await page.waitForSelector('.kr-sidebar-foot')
    // Waits until the network has been quiet for 100 ms, so that what the page loads late is
    // looked at too.
    await page.waitForNetworkIdle({ idleTime: 100 })
    expect(await page.evaluate(() => document.body.textContent)).not.toMatch(key)
  }
  // Not through `openSettings`, which waits for English texts while the page now speaks German.
  await press(page, 'Control', ',')
  await choose(page, 'Sprache', 'العربية')
  await page.waitForSelector('[dir="rtl"]')
  // From right to left the sidebar stands on the right, so its left edge has the greater value.
  const [sidebar, main] = await page.evaluate(() =>
    ['aside', 'main'].map((name) => document.querySelector(name)!.getBoundingClientRect().left),
  )
  expect(sidebar).toBeGreaterThan(main!)

  // Editor and terminal know only one direction, and once lost their text beyond the edge.
  await press(page, 'Escape')
  const documents = await documentStoreOf(page)
  // Gives the editor a document whose text can be looked for.
  await documents.call('importText', 'pets.yaml', 'openapi: 3.2.0\n')
  await page.evaluate(() => {
    location.hash = '/spec'
  })
  await click(page, 'YAML')
  await click(page, 'فتح الطرفية')
  for (const text of ['.view-line span', '.xterm-rows span']) {
    // Asks again until the element exists and is in view, as editor and terminal may draw their
    // text some time after the click.
    await expect.poll(async () => (await page.$(text))?.isIntersectingViewport()).toBe(true)
  }

  // The edge of the sidebar follows the pointer.
  const edge = (await page.$('.kr-splitter-handle'))!
  const { x, y } = (await edge.boundingBox())!
  // Takes hold 3 pixels inside the handle and moves from x + 3 to x - 37, which is 40 to the left.
  // The precision of -1 below allows a difference of less than 5 pixels.
  await page.mouse.move(x + 3, y + 200)
  await page.mouse.down()
  await page.mouse.move(x - 37, y + 200, { steps: 4 })
  await page.mouse.up()
  expect((await edge.boundingBox())!.x).toBeCloseTo(x - 40, -1)
  await quit()
})

test('the account menu shows the plan of the configured service', async () => {
  const account = {
    user: { displayName: 'Ann Archer', email: 'ann@example.com' },
    credits: { name: 'Free', remaining: 50, allowance: 200, resetsAt: '2030-01-02T03:04:00Z' },
    tasks: {
      name: 'Team',
      chat: { remaining: 1, allowance: 40 },
      review: { remaining: 7, allowance: 10 },
      resetsAt: '2030-01-02T03:04:00Z',
    },
  }
  // Knows the account alone and answers 404 to everything else, which is why signing out fails at
  // the end.
  const service = await serve((request, response) => {
    response.writeHead(request.url === '/api/ai/account' ? 200 : 404).end(JSON.stringify(account))
  })
  const { page, quit } = await openApp({ env: { KORRINDAL_SERVICE: service } })
  await shows(page, 'Team · 1 AI conversation')
  await click(page, 'Ann Archer · Korrindal account')
  await shows(page, 'Code reviews · 7 / 10')
  await click(page, 'Refresh credits')
  await shows(page, 'Credits are up to date')
  await click(page, 'Sign out')
  await shows(page, 'Could not sign out. Please retry.')
  await quit()
})

/** As people do it: the archive is unpacked where no other folder has packages. */
function install(): { folder: string; program: string } {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-installed-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const made = join(folder, 'made', 'korrindal')
  installTo(made)
  const archive = pack(made, '0.1.0', folder)
  execFileSync('tar', ['-xzf', archive], { cwd: folder })
  // Only the unpacked copy stays, so the program cannot lean on the files that it was packed from.
  rmSync(dirname(made), { recursive: true })
  return { folder, program: join(folder, 'korrindal') }
}

test('an update is found, stopped, downloaded, and in place after a restart', async () => {
  const { folder, program } = install()
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const next = join(folder, 'next')
  const feed = join(folder, 'feed')
  // Makes a release out of the same program: it is installed afresh, the version in its built
  // `main.js` is rewritten, and the result goes into the feed under `key`. The folder in
  // `versions` still bears the current version at that point, hence the look into package.json.
  const publish = (version: string, key: KeyObject) => {
    installTo(next)
    const { version: current } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
    const main = join(next, 'versions', current, 'host/main.js')
    writeFileSync(
      main,
      readFileSync(main, 'utf8').replaceAll(`version=\`${current}\``, `version="${version}"`),
    )
    release({ program: next, feed, version, key, notes: 'Faster than before.' })
  }

  let slow = true
  const address = await serve(async (request, response) => {
    try {
      // Until `publish` has run there is nothing to read; this throws, and the 503 makes the first
      // check report an unavailable source.
      const content = readFileSync(join(feed, request.url!))
      if (!slow || !request.url!.endsWith('.tgz')) return void response.end(content)
      // So slowly that there is always something to watch and to stop.
      const step = content.length / 1000
      for (let part = 0; part < 1000 && !response.destroyed; part++) {
        response.write(content.subarray(part * step, (part + 1) * step))
        await new Promise((done) => setTimeout(done, 50))
      }
    } catch {
      response.writeHead(503).end()
    }
  })
  // The program accepts releases for this public key; its private half signs 7.0.0 below.
  const env = {
    KORRINDAL_UPDATE_FEED: address,
    KORRINDAL_UPDATE_KEY: publicKey.export({ type: 'spki', format: 'pem' }) as string,
  }
  const home = temporaryHome()
  // Packing takes longer than the program waits before it looks by itself.
  writeFileSync(join(home, 'updates.json'), '{"autoCheckEnabled":false}')
  const app = await openApp({ home, program, env })
  const { page } = app
  await openSettings(page)
  await click(page, 'Check for updates')
  await shows(page, 'The update source for this channel is unavailable.')

  publish('7.0.0', privateKey)
  await click(page, 'Check for updates')
  await shows(page, 'Update available')
  await click(page, 'Download now')
  const percent = async () =>
    Number(/update · (\d+)%/.exec(await page.evaluate(() => document.body.textContent))?.[1])
  // Waits for at least 1 percent, so that there is a number to compare with.
  await page.waitForFunction(() => /update · [1-9]\d*%/.test(document.body.textContent))
  const before = await percent()
  await page.waitForFunction(
    (before) => !document.body.textContent.includes(`update · ${before}%`),
    {},
    before,
  )
  // Had the text vanished instead of growing, `percent` would give NaN and this would fail.
  expect(await percent()).toBeGreaterThan(before)
  await click(page, 'Cancel download')
  await shows(page, 'Update available')

  // Looked at anew for each request, so the next download comes in one piece.
  slow = false
  await click(page, 'Download now')
  await shows(page, 'Update ready')
  expect(await app.quit()).toBe(0)

  // Started from the same path as before, so the new version can only come from the update.
  const updated = await openApp({ home, program, env })
  await openSettings(updated.page)
  await shows(updated.page, 'Current version 7.0.0')

  // Made with a fresh key that does not belong to the one in `env`, so the program has to turn the
  // update down.
  publish('8.0.0', generateKeyPairSync('ed25519').privateKey)
  await click(updated.page, 'Check for updates')
  await click(updated.page, 'Download now')
  await shows(updated.page, 'This update was not made by')
  await updated.quit()
})
