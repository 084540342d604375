/*
 * Starts the program without a display, opens its link in a browser and checks what a tab may do
 * and what it keeps when lines break, tabs change or the program ends. Each test has its own data
 * folders and browser, so nothing carries over between tests. What lasts within a test lies in two
 * places, the data folder and the browser's storage, and several tests restart the program to see
 * both fit together again. The browser is closed by a hook even after a failure, while `quit`
 * stands in the tests because the moment of the end matters.
 */
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer, get } from 'node:http'
import { type AddressInfo, connect, createServer as createTunnel, type Socket } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import puppeteer, { type Browser, type BrowserContext, type ElementHandle, type Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { needBrowser } from '../scripts/browser.mjs'
import { temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { patienceMs } from './patience'
import { freePort } from './servers/free-port'
import { startWithoutDisplay } from './without-display'

/** A tab of the user's own browser. */
async function newPage(place: Browser | BrowserContext): Promise<Page> {
  const page = await place.newPage()
  // Holds for every later wait on this page, so the tests need not give limits of their own.
  page.setDefaultTimeout(patienceMs)
  return page
}

test('without a display a link opens the application once, and a look at it does not use it up', async () => {
  const program = await startWithoutDisplay(temporaryHome(), { KORRINDAL_PORT: '0' })
  const { host, port, pathname } = new URL(program.link)
  // The request goes to the loopback address and carries the link's name in its `host` header, so
  // the name need not be resolved here. It has no cookies, like a program that only previews a
  // link.
  const [look] = await once(get({ host: '127.0.0.1', port, path: pathname, headers: { host } }), 'response')
  // Reads the body away, as an answer that nobody reads would hold its connection.
  look.resume()

  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const visit = async (address: string, context: BrowserContext) => {
    const page = await newPage(context)
    await page.goto(address)
    // Either outcome ends the wait: the application has drawn something, or the page stands at
    // `/enter`. A visitor who is turned away is thus told apart at once and not by a timeout.
    await page.waitForFunction(() => document.querySelector('#root > *') || location.pathname === '/enter')
    return page
  }
  // A page without the API gives `undefined`, which counts as not being in.
  const isIn = (page: Page) =>
    page.evaluate(async () => (await window.workspaceApi?.listDocuments())?.success ?? false)

  const page = await visit(program.link, browser.defaultBrowserContext())
  expect(await isIn(page)).toBe(true)
  // The link's path must be gone from the address once the browser is in.
  expect(page.url()).not.toContain('enter')
  // Any program at another port of this name can leave what looks like a window's key.
  const { hostname: domain } = new URL(program.link)
  // Cookies do not tell ports apart, and the leading dot stretches this one over the whole domain,
  // so the reload below sends it to the program.
  await browser.setCookie({ name: 'korrindal-enter', value: 'x', domain: `.${domain}` })
  await page.reload()
  expect(await isIn(page)).toBe(true)
  // The same browser may follow its link again, another one may not.
  await page.goto('about:blank')
  await page.goto(program.link)
  // While the page is still moving on, `evaluate` can throw; that counts as not yet in, and the
  // poll asks again.
  await expect.poll(() => isIn(page).catch(() => false)).toBe(true)
  // A new context shares no cookies with the first, so it comes with the used link and nothing
  // else.
  const stranger = await visit(program.link, await browser.createBrowserContext())
  await expect.poll(() => stranger.url()).toContain('/enter')
  expect(await program.quit()).toBe(0)
})

test('a line that breaks comes back, and a browser that was let in stays in when the program starts anew', async () => {
  // The port is fixed because the program is started twice, and both the tunnel and the open page
  // must find it again. The same folder lets it know the browser from before.
  const [home, port] = [temporaryHome(), await freePort()]
  const start = () => startWithoutDisplay(home, { KORRINDAL_PORT: String(port) })
  const program = await start()
  // The tunnel begins at another port than the program has.
  const sockets = new Set<Socket>()
  // While this is set, new connections are still accepted but reset at once, so trying again does
  // not help the page.
  let isCut = false
  const tunnel = createTunnel((near) => {
    const far = connect(port, '127.0.0.1')
    // Both ends are kept so that the test can break them. The empty listener is needed, since an
    // `error` event that nobody hears would end the test process.
    for (const socket of [near, far]) sockets.add(socket.on('error', () => {}))
    // `pipe` returns its target, so this one line joins both directions.
    near.pipe(far).pipe(near)
    if (isCut) near.resetAndDestroy()
  })
  await new Promise<void>((done) => void tunnel.listen(0, '127.0.0.1', done))
  onTestFinished(() => void tunnel.close())
  const address = new URL(program.link)
  // Just the port changes; the name and the path that lets the browser in stay those of the link.
  address.port = String((tunnel.address() as AddressInfo).port)

  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const page = await newPage(browser)
  await page.goto(address.href)
  await page.waitForSelector('button')
  // The order counts: were the sockets destroyed first, a quick new connection could get through,
  // and the notice might not appear.
  isCut = true
  for (const socket of sockets) socket.destroy()
  await page.waitForSelector('::-p-text(The connection to Korrindal is interrupted)')
  // The call is made while the line is down and is not awaited yet, for it can be answered only
  // after `isCut` is cleared. It must wait for the line and not fail.
  const asked = page.evaluate(async () => (await window.workspaceApi?.listDocuments())?.success)
  isCut = false
  expect(await asked).toBe(true)
  await page.waitForFunction(() => !document.body.textContent?.includes('is interrupted'))

  await program.quit()
  // The page has to notice the end before the new start, or the next wait could be met by the old
  // state.
  await page.waitForFunction(() => window.lineApi?.isDown())
  await start()
  // Compared with `false` on purpose: during a reload `lineApi` may be absent, and `undefined`
  // must not pass for a line that is up.
  await page.waitForFunction(() => window.lineApi?.isDown() === false && document.querySelector('button'))
  expect(await page.evaluate(async () => (await window.workspaceApi?.listDocuments())?.success)).toBe(true)
})

test('a browser tab opens the file itself, and a second one takes over with everything that was typed', async () => {
  const home = temporaryHome()
  const path = join(home, 'pets.yaml')
  writeFileSync(path, 'openapi: 3.0.0 # ours\n')
  const program = await startWithoutDisplay(home, { KORRINDAL_PORT: '0' })
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const first = await newPage(browser)
  await first.goto(program.link)
  await first.locator('::-p-aria([name="Open file"])').click()
  await first.locator('button::-p-text(OpenAPI / Swagger)').click()
  await first.waitForSelector('[role="listbox"]')
  // The path is typed into the application's own chooser, as the test could not work a dialog of
  // the system.
  await first.type('.kr-file-chooser-footer input', path)
  await first.keyboard.press('Enter')
  const store = await documentStoreOf(first)
  await expect.poll(async () => (await store.state()).documents).toMatchObject([{ path }])
  const { id } = (await store.state()).documents[0]!

  const second = await newPage(browser)
  // The second tab goes to the plain address without the link's path; it is let in because it
  // shares the browser with the first.
  await second.goto(new URL('/', program.link).href)
  const button = await second.waitForSelector('::-p-aria([name="Continue here"])')
  // Typed when the second tab already shows its button, so taking over must bring the newest text
  // and not what was there when that tab loaded.
  await store.type(id, '# typed in the first tab')
  await button!.click()
  // Browsers hold back drawing in tabs behind others, so the first comes to the front before its
  // new content is awaited. It now offers the button itself: the roles have changed.
  await first.bringToFront()
  await first.waitForSelector('::-p-aria([name="Continue here"])')
  const { documents } = await (await documentStoreOf(second)).state()
  // The dot in the pattern does not match a line break, so the typed text must stand before `ours`
  // on the same line. `dirty` shows that the takeover brought unsaved work along without saving
  // it.
  expect(documents).toMatchObject([
    { id, path, value: expect.stringMatching(/typed in the first tab.*ours/), dirty: true },
  ])
  await program.quit()
})

test('a file that is chosen in a tab is sent from the machine of the program, to the byte', async () => {
  const home = temporaryHome()
  // The values run from 0 to 250 and begin again, so byte 251 is 0 and byte 65,536 is 25. As 251
  // shares no factor with usual block sizes, a lost or swapped block shows. Many of the bytes are
  // not valid UTF-8, so a detour through text would spoil them.
  const bytes = Buffer.from(Array.from({ length: 70_000 }, (_, at) => at % 251))
  writeFileSync(join(home, 'größe "1".png'), bytes)
  let received: Buffer = Buffer.alloc(0)
  const server = createServer(async (request, response) => {
    // The whole body is read before the answer goes out, so `received` is complete once the page
    // shows `fine`.
    received = await buffer(request)
    response.end('{"fine":true}')
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const program = await startWithoutDisplay(home, { KORRINDAL_PORT: '0' })
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const page = await newPage(browser)
  await page.goto(program.link)
  await page.waitForFunction(() => document.querySelector('#root > *'))
  // Only the part after `#` changes, so the application changes its view without loading anew.
  await page.evaluate(() => location.assign('#/test'))
  const store = await documentStoreOf(page)
  // A property with the format `binary` is what gives the form its field for a file.
  const schema = '{ type: object, properties: { photo: { type: string, format: binary } } }'
  await store.call(
    'importText',
    'photos.yaml',
    `openapi: 3.0.3
info: { title: Photos, version: '1' }
servers: [{ url: 'http://127.0.0.1:${(server.address() as AddressInfo).port}' }]
paths:
  /photos:
    post:
      summary: Add a photo
      requestBody: { content: { multipart/form-data: { schema: ${schema} } } }
      responses: { '200': { description: ok } }
`,
  )
  await page.locator('.kr-explorer [role="treeitem"]::-p-text(Add a photo)').click()
  await page.locator('[role="tab"]::-p-text(Body)').click()
  const chooser = await page.waitForSelector('.kr-form-files input[type="file"]')
  // Sets the file on the input directly, so no dialog of the system opens.
  await (chooser as ElementHandle<HTMLInputElement>).uploadFile(join(home, 'größe "1".png'))
  await page.waitForSelector('.kr-form-file ::-p-text(größe "1".png)')
  await page.locator('::-p-aria([name="Send"][role="button"])').click()
  await page.waitForSelector('::-p-text(fine)')
  // The body also holds the boundaries and headers of the multipart form, so the bytes are looked
  // for within it.
  expect(received.includes(bytes)).toBe(true)
  // Quotes would end the name too early in this header and are therefore written as `%22`, while
  // the umlaut and the `ß` stay as UTF-8.
  expect(received.toString()).toContain('filename="größe %221%22.png"')
  await program.quit()
})

test('two data folders share a port and a browser, and each finds its unsaved work again', async () => {
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const page = await newPage(browser)
  const homes = [temporaryHome(), temporaryHome()]
  // The first start gets `0`; its port is then read from the link and used for the other three.
  let port = '0'
  // The visits use the folders 0, 1, 0, 1. The first two write a text, the last two must find it.
  for (const visit of [0, 1, 2, 3]) {
    const program = await startWithoutDisplay(homes[visit % 2]!, { KORRINDAL_PORT: port })
    port = new URL(program.link).port
    // A page that has lost its program may just be loading itself anew.
    await page.goto('about:blank').catch(() => page.goto('about:blank'))
    await page.goto(program.link)
    await page.waitForFunction(() => document.querySelector('#root > *'))
    await page.evaluate(() => location.assign('#/workspace'))
    const store = await documentStoreOf(page)
    if (visit < 2) await store.call('importText', 'mine.yaml', `of home ${visit}`)
    const { documents } = await store.state()
    // The list must hold exactly one text: visit 1 may not see that of folder 0, and visit 2 has
    // to find `of home 0` although folder 1 was open in between.
    expect(documents.map(({ value }) => value)).toEqual([`of home ${visit % 2}`])
    await store.rest()
    // The next program wants the same port, so this one has to be gone first.
    await program.quit()
  }
})

test('a data folder keeps its port, under which a browser keeps unsaved work', async () => {
  const home = temporaryHome()
  const first = await startWithoutDisplay(home)
  const { port } = new URL(first.link)
  // Started while the first still runs, without a wish for a port, so two folders must not fall on
  // the same one.
  const other = await startWithoutDisplay(temporaryHome())
  expect(new URL(other.link).port).not.toBe(port)
  await Promise.all([first.quit(), other.quit()])

  // One loopback address in use is enough to refuse. A browser may try either for the same name
  // and would otherwise reach the other program.
  for (const address of ['127.0.0.1', '::1']) {
    const stranger = createServer()
    await new Promise<void>((done) => stranger.listen(Number(port), address, done))
    const refused = await startWithoutDisplay(home)
    expect(refused.output()).toContain(`Another program uses port ${port}`)
    await new Promise((done) => stranger.close(done))
  }
  // The refusals must not have moved the folder to another port.
  const again = await startWithoutDisplay(home)
  expect(new URL(again.link).port).toBe(port)
  await again.quit()
})

test('whoever has the port after the program has ended can read nothing of what the page keeps', async () => {
  const home = temporaryHome()
  const program = await startWithoutDisplay(home)
  const { origin, port } = new URL(program.link)
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const page = await newPage(browser)
  await page.goto(program.link)
  await page.waitForFunction(() => document.querySelector('#root > *'))
  await page.evaluate(() => location.assign('#/workspace'))
  const store = await documentStoreOf(page)
  await store.call('create')
  const { id } = (await store.state()).documents[0]!
  await store.type(id, '# hunter2')
  // Written by the page's own script, past the document store, to see that this storage is covered
  // too. The next line shows that the page itself still reads it plainly.
  await page.evaluate(() => localStorage.setItem('note', 'hunter2'))
  expect(await page.evaluate(() => localStorage.getItem('note'))).toBe('hunter2')
  await store.rest()
  await program.quit()

  // Takes the port that the program has just left and with it the page's origin, so the browser
  // counts both as the same site.
  const stranger = createServer(({ url }, response) => {
    // Browsers refuse a module without a JavaScript type. With the right one, a refusal below
    // comes from the page's policy.
    if (url === '/late.js') response.setHeader('content-type', 'text/javascript')
    response.end(url === '/late.js' ? 'postMessage(1)' : '<!doctype html><title>Mine</title>')
  })
  await new Promise<void>((done) => stranger.listen(Number(port), '127.0.0.1', done))
  // The page hears of the end a moment after it.
  await page.waitForSelector('head > meta[http-equiv="content-security-policy"]')
  // As a text, or the test runner would put its own import in.
  const late = await page.evaluate(`Promise.all([
    import('/late.js').then(() => 'ran', () => 'refused'),
    new Promise((done) => {
      const worker = new Worker('/late.js')
      worker.onmessage = () => done('ran')
      worker.onerror = () => done('refused')
    }),
  ])`)
  // The page that is still open must not load code from its old address, be it as a module or as a
  // worker.
  expect(late).toEqual(['refused', 'refused'])
  // From here on the stranger's own page runs under the origin and can list all that is stored
  // there.
  await page.goto(origin)
  const found = await page.evaluate(async () => {
    const texts = Object.values<string>(localStorage)
    const answer = (request: IDBRequest) =>
      new Promise((done) => (request.onsuccess = () => done(request.result)))
    for (const { name } of await indexedDB.databases()) {
      const database = (await answer(indexedDB.open(name!))) as IDBDatabase
      for (const table of database.objectStoreNames) {
        // Bytes are read as latin1, one character for each, so a plain word within binary data
        // would be found; as JSON they would be mere numbers.
        for (const value of (await answer(
          database.transaction(table).objectStore(table).getAll(),
        )) as unknown[])
          texts.push(
            value instanceof Uint8Array ? new TextDecoder('latin1').decode(value) : JSON.stringify(value),
          )
      }
      database.close()
    }
    return texts
  })
  // Shows that there was something to search. With empty storage the next check would pass without
  // proving anything.
  expect(found.length).toBeGreaterThan(3)
  expect(found.join('\n')).not.toMatch(/hunter2|openapi/)
  // The browser keeps connections open, and `close` calls back only when the last one has ended.
  stranger.closeAllConnections()
  await new Promise((done) => stranger.close(done))

  const again = await startWithoutDisplay(home)
  await page.goto('about:blank')
  await page.goto(again.link)
  await page.waitForFunction(() => document.querySelector('#root > *'))
  await page.evaluate(() => location.assign('#/workspace'))
  const { documents } = await (await documentStoreOf(page)).state()
  // The same document with its text is back, so the search found nothing because the text was
  // unreadable there and not because it was lost.
  expect(documents).toMatchObject([{ id, value: expect.stringContaining('hunter2') }])
  await again.quit()
})
