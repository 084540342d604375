/*
 * Starts the whole program, host process and browser window, and tests what lies between the two:
 * who is let in to the bridge, how texts and links travel, and how closing, reloading, crashing
 * and killing end. Tests start their own program through openApp, and many finish with its exit
 * code, where 0 stands for an orderly end. The helpers ask and upgrade go to the host's port
 * without the browser, so that they can send headers a page could not choose. The port and the
 * browser's process are found through the home folder of the program.
 */
import { on, once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, request } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { WebSocket as SocketOfNode } from 'ws'
import { type App, isAlive, kill, openApp, processOf, temporaryHome } from './app'
import { startWithoutDisplay } from './without-display'

/** The port behind the window's constant address, as its command line tells it. */
const portOf = async ({ home }: App) => {
  // Reads the arguments of the running browser from /proc, so this works on Linux only. Without an
  // address in them the result is NaN.
  const { pid } = await processOf(home)
  return Number(/127\.0\.0\.1:(\d+)/.exec(readFileSync(`/proc/${pid}/cmdline`, 'utf8'))?.[1])
}

const ask = (port: number, path: string, headers: Record<string, string>) =>
  new Promise<{ status: number }>((resolve, reject) => {
    // The connection goes to the local address whatever the host header claims. Redirects are not
    // followed, so a 302 can be seen as such.
    request({ port, path, headers, host: '127.0.0.1' }, (response) => {
      // The body is of no interest, but "end" doesn't come before it has been read.
      response.resume().on('end', () => resolve({ status: response.statusCode! }))
    })
      .on('error', reject)
      .end()
  })

/** The first line of the answer to a request for the bridge's socket. */
const upgrade = (port: number, headers: Record<string, string>) =>
  new Promise<string>((resolve, reject) => {
    const socket = connect(port, '127.0.0.1')
    // The given headers come last and replace defaults of the same name; names have to be in lower
    // case for that, or both would be sent.
    const lines = Object.entries({
      connection: 'Upgrade',
      upgrade: 'websocket',
      'sec-websocket-version': '13',
      'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==',
      ...headers,
    })
    socket.write(
      `GET /bridge HTTP/1.1\r\n${lines.map(([name, value]) => `${name}: ${value}\r\n`).join('')}\r\n`,
    )
    socket.once('data', (data) => {
      resolve(String(data).split('\r\n')[0]!)
      // An accepted socket would otherwise stay open, as nobody speaks on it after the first line.
      socket.destroy()
    })
    socket.once('error', reject)
  })

test('the page finds every service in its fixed order, frozen, and reaches the host', async () => {
  const app = await openApp()
  const { names, frozen, state, flags } = await app.page.evaluate(async () => ({
    names: Object.keys(window).filter((name) => name.endsWith('Api')),
    frozen: Object.isFrozen(window.workspaceApi) && !Object.isFrozen(window.oauth2Api),
    state: await window.desktopApi!.getWindowState(),
    flags: [window.desktopApi!.isPackaged, typeof window.chatSessionsApi!.onBeforeQuit],
  }))
  // Object.keys lists such names in the order in which they were set, so the joined string checks
  // the order along with the names.
  expect(names.join(' ')).toBe(
    'mockApi terminalApi desktopApi workspaceApi protocolApi a2aApi sessionApi ' +
      'stdioPolicyApi cloudHostingApi appSettingsApi environmentStorageApi chatSessionsApi scenarioApi devmcpApi ' +
      'databaseApi accountApi qualityApi runnerApi aiToolApi aiChatApi importApi codeScanApi autoUpdateApi ' +
      'shellApi oauth2Api aiModelApi recordsApi lineApi',
  )
  expect(frozen).toBe(true)
  expect(state).toEqual({ maximized: false, fullscreen: false })
  expect(flags).toEqual([false, 'function'])

  // Else the browser would close the window, or load the page anew.
  const freeKeys = await app.page.evaluate(() =>
    ['w', 'F5'].filter((key) =>
      window.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, cancelable: true })),
    ),
  )
  // dispatchEvent returns false once a listener has prevented the default, so the filter keeps the
  // keys that the page left to the browser. Without cancelable it would return true for both.
  expect(freeKeys).toEqual([])
  expect(await app.quit()).toBe(0)
})

test('only our own page with its secret gets the bridge', async () => {
  const app = await openApp()
  const port = await portOf(app)
  const secret = await app.page.evaluate(() => localStorage.getItem('korrindal.session'))
  const host = 'korrindal.localhost'
  const ours = { host, origin: `http://${host}`, 'sec-websocket-protocol': `korrindal, ${secret}` }

  // The full set of headers has to succeed first; without that, the refusals below would prove
  // nothing.
  expect(await upgrade(port, ours)).toContain('101')
  const strangers: Record<string, string>[] = [
    { 'sec-websocket-protocol': 'korrindal' },
    { 'sec-websocket-protocol': `korrindal, ${'x'.repeat(64)}, key` },
    { 'sec-websocket-protocol': `korrindal, ${'\xe9'.repeat(64)}` },
    { origin: 'http://evil.example' },
    { origin: `http://${host}:8080` },
    { host: 'evil.example', origin: 'http://evil.example' },
  ]
  // Each entry replaces only what it names and keeps the rest of the good headers, so the refusal
  // is due to that difference. The row of \xe9 has 64 characters but goes out as 128 bytes, and
  // still has to get an answer.
  for (const headers of strangers) expect(await upgrade(port, { ...ours, ...headers })).toContain('403')
  expect((await ask(port, '/', { host: 'evil.example' })).status).toBe(421)
  expect((await ask(port, '/', { host: '127.0.0.1' })).status).toBe(302)
  // The encoded slashes keep the path from being shortened on its way, so the host itself has to
  // turn it down.
  expect((await ask(port, '/..%2f..%2fpackage.json', { host })).status).toBe(404)
  // Nonsense ends no host.
  await app.page.evaluate(
    (known) =>
      new Promise<void>((done) => {
        const socket = new WebSocket('/bridge', ['korrindal', known!])
        socket.addEventListener('open', () => {
          socket.send('{')
          socket.close()
        })
        socket.addEventListener('close', () => done())
      }),
    secret,
  )
  // A cookie would reach every other port of the name.
  expect(await app.browser.cookies()).toEqual([])

  // A sandboxed frame inside our page, and our page inside a foreign one.
  const refused = await app.page.evaluate(
    () =>
      new Promise((resolve) => {
        const frame = document.createElement('iframe')
        // With scripts allowed by the sandbox, a silent frame shows that something else kept its
        // script from running.
        frame.sandbox.add('allow-scripts')
        frame.srcdoc = `<script>parent.postMessage('ran', '*')</script>`
        window.addEventListener('message', () => resolve('its script ran'))
        // The first resolve wins. The 200 ms after loading leave time for a message that is still
        // on its way.
        frame.addEventListener('load', () => setTimeout(() => resolve('nothing ran'), 200))
        document.body.append(frame)
      }),
  )
  expect(refused).toBe('nothing ran')
  expect(await app.quit()).toBe(0)
})

test('a long text goes to a page that was let in, until that has it, and waits for no page that left', async () => {
  const app = await openApp()
  const port = await portOf(app)
  const secret = await app.page.evaluate(() => localStorage.getItem('korrindal.session'))
  const path = join(app.home, 'long.yaml')
  // A byte-order mark inside of a text belongs to it.
  const text = `title: "\ufeff – 🐟"\n${'# comment\n'.repeat(50_000)}`
  // The comment lines alone make 500,000 characters, ten for each of the 50,000.
  writeFileSync(path, text)
  const opened = await app.page.evaluate((path) => window.workspaceApi!.openPaths(path), path)
  // Compared outside of the matcher, so that a failure prints false instead of two huge texts.
  expect(opened.documents?.[0]?.value === text).toBe(true)
  const { id } = opened.documents![0]!

  const host = 'korrindal.localhost'
  /** Asks for the document as a page does, up to the ticket. */
  const askForTicket = async () => {
    const socket = new SocketOfNode(`ws://127.0.0.1:${port}/bridge`, ['korrindal', secret!], {
      headers: { host },
      origin: `http://${host}`,
    })
    // Several messages may come in one go.
    const messages = on(socket, 'message')
    // The iterator above collects from the moment it is made, so it has to exist before the socket
    // opens; a message that comes early would be lost otherwise.
    await once(socket, 'open')
    socket.send(JSON.stringify({ id: 1, channel: 'workspace:load-document', payload: { id } }))
    // Messages without tickets are passed over. The socket stays open on return, because the
    // ticket is tied to it.
    for await (const [data] of messages) {
      const { tickets } = JSON.parse(String(data))
      if (tickets) return { socket, ticket: tickets[0] as string }
    }
    throw new Error('The line was closed.')
  }
  const fetchWith = (ticket: string, known: string | null) =>
    ask(port, `/text/${ticket}`, { host, authorization: `Bearer ${known}` })

  const { socket, ticket } = await askForTicket()
  // The ticket alone isn't enough. The refused request doesn't use it up either, as the next two
  // show.
  expect((await fetchWith(ticket, 'x'.repeat(64))).status).toBe(403)
  // A ticket can be fetched repeatedly until the page confirms, so a transfer that broke off can
  // be tried again.
  for (const _ of ['broke on its way', 'arrived']) expect((await fetchWith(ticket, secret)).status).toBe(200)
  socket.send(JSON.stringify({ heard: 1 }))
  // The confirmation and this request travel on different connections, so the request may overtake
  // it and still get 200.
  await expect.poll(async () => (await fetchWith(ticket, secret)).status).toBe(404)
  socket.close()

  // Makes a new ticket at each attempt, leaves without confirming it, and only then asks for the
  // text.
  const fetchAfterLeaving = async () => {
    const left = await askForTicket()
    left.socket.close()
    await once(left.socket, 'close')
    return (await fetchWith(left.ticket, secret)).status
  }
  // A busy host hears of it later than who left.
  await expect.poll(fetchAfterLeaving).toBe(404)
  await app.quit()
})

test('links to the web open in the system browser and leave the application where it is', async () => {
  const home = temporaryHome()
  const opened = join(home, 'opened')
  writeFileSync(join(home, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 })
  // The folder comes first in PATH, so the host finds this script in place of the real xdg-open,
  // and addresses end up in a file instead of a browser.
  const app = await openApp({ home, env: { PATH: `${home}:${process.env.PATH}` } })
  await app.page.evaluate(() => {
    const link = Object.assign(document.createElement('a'), {
      href: 'https://one.example/',
      target: '_blank',
    })
    document.body.append(link)
    link.click()
    window.open('https://two.example/')
    location.assign('https://three.example/')
  })
  // The file doesn't exist before the first link arrives, and the three may arrive in any order,
  // hence the check and the sorting.
  await expect
    .poll(() => existsSync(opened) && readFileSync(opened, 'utf8').trim().split('\n').sort())
    .toEqual(['https://one.example/', 'https://three.example/', 'https://two.example/'])
  expect(app.page.url()).toMatch(/^http:\/\/korrindal\.localhost\//)
  // Polled, because a tab may exist for a moment before it is closed again.
  await expect.poll(async () => (await app.browser.pages()).length).toBe(1)
  await app.quit()
})

// The void keeps evaluate from waiting for the promise of close, which may not settle while the
// question is open.
test.each<[string, (page: Page) => unknown]>([
  ['the page', (page) => page.evaluate(() => void window.desktopApi!.close())],
  [
    "the window's X",
    async (page) => {
      // Until somebody has touched the page, a browser closes it without a word.
      await page.mouse.click(600, 500)
      await page.close({ runBeforeUnload: true })
    },
  ],
  [
    'Ctrl+Q',
    async (page) => {
      await page.keyboard.down('Control')
      await page.keyboard.press('q')
      await page.keyboard.up('Control')
    },
  ],
])('closing by %s asks the page to write first; a refusal keeps the window', async (_, close) => {
  const app = await openApp()
  await app.page.evaluate((home) => {
    Object.assign(window, { refuse: true, asked: [] })
    const test = window as unknown as { refuse: boolean; asked: unknown[] }
    window.shellApi!.onAsk((question) => test.asked.push(question))
    // The first attempt fails and must lead to a question with the words of this error. Once
    // refuse is false, the handler leaves a folder behind as proof that it ran to its end.
    window.chatSessionsApi!.onBeforeQuit(async () => {
      if (test.refuse) throw new Error('Environment changes have not been saved.')
      await window.shellApi!.createFolder(home, 'written')
    })
  }, app.home)
  await close(app.page)

  const isAsked = () => (window as unknown as { asked: unknown[] }).asked.length > 0
  // The user waits for it. Three ways to quit that all lead nowhere would else take a quarter of an hour.
  await app.page.waitForFunction(isAsked, { timeout: 20_000 })
  const question = await app.page.evaluate(
    () => (window as unknown as { asked: { id: string; text: string; accept: string }[] }).asked[0]!,
  )
  expect(question).toMatchObject({
    text: 'Environment changes have not been saved.',
    accept: 'hostQuestions.quit.accept',
  })
  // The refusal is lifted before the answer, so that only the answer null keeps the window now,
  // and the later quit can write.
  await app.page.evaluate(async (id) => {
    Object.assign(window, { refuse: false })
    await window.shellApi!.answer(id, null)
  }, question.id)
  // Node keeps exitCode at null for as long as the process runs.
  expect(app.process.exitCode).toBe(null)

  expect(await app.quit()).toBe(0)
  expect(existsSync(join(app.home, 'written'))).toBe(true)
})

test('what is pending arrives when the system closes the window', async () => {
  const app = await openApp()
  await app.page.evaluate((home) => {
    // This handler doesn't fail, so the window closes without a question. The folder shows that
    // the program waited for it.
    window.chatSessionsApi!.onBeforeQuit(() => window.shellApi!.createFolder(home, 'written'))
  }, app.home)
  await app.page.close({ runBeforeUnload: true })
  expect(await app.ended()).toBe(0)
  expect(existsSync(join(app.home, 'written'))).toBe(true)
})

test('a reload ends the requests of the old page', async () => {
  const app = await openApp()
  let isOpen: boolean | undefined
  // Never answers, so the request stays open until the other side drops it; isOpen follows its
  // socket.
  const server = createServer((request) => {
    isOpen = true
    request.socket.once('close', () => (isOpen = false))
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  await app.page.evaluate(
    (port) => {
      const get = { responses: { 200: { description: 'Never comes' } } }
      // Not awaited, as the answer never comes and evaluate would hang.
      void window.protocolApi!.send({
        spec: { openapi: '3.2.0', info: { title: 'Slow', version: '1' }, paths: { '/': { get } } },
        target: { path: '/', method: 'get' },
        serverUrl: `http://127.0.0.1:${port}`,
        sessionId: 'slow',
      })
    },
    (server.address() as AddressInfo).port,
  )
  // The request must have reached the server before the reload, or there would be nothing to end.
  await expect.poll(() => isOpen).toBe(true)
  await app.page.reload()
  await expect.poll(() => isOpen).toBe(false)
  server.close()
  await app.quit()
})

test('a page may be loaded anew while the program still starts', async () => {
  const home = temporaryHome()
  const ready = join(home, 'ready')
  // The code of the host's services takes until that file is there.
  const hook = `import { existsSync } from 'node:fs'
    export async function load(url, context, next) {
      while (url.includes('/services') && !existsSync('${ready}')) await new Promise((done) => setTimeout(done, 20))
      return next(url, context)
    }`
  const asModule = (code: string) => `data:text/javascript,${encodeURIComponent(code)}`
  // The hook is a module within a module: its code becomes a data URL, which the registering code
  // names, and that code becomes a data URL for --import. The encoding also leaves no spaces, at
  // which NODE_OPTIONS would be split.
  const register = `import { register } from 'node:module'; register(${JSON.stringify(asModule(hook))})`
  const app = await openApp({ home, env: { NODE_OPTIONS: `--import=${asModule(register)}` } })
  for (let times = 0; times < 2; times++) await app.page.reload()
  writeFileSync(ready, '')
  // Until the services are there the page may lack workspaceApi; the result is then undefined and
  // the poll goes on.
  await expect
    .poll(() => app.page.evaluate(async () => (await window.workspaceApi?.listDocuments())?.success))
    .toBe(true)
  expect(await app.quit()).toBe(0)
})

test('a page that crashes starts again where it was, and as large', async () => {
  const app = await openApp()
  const width = () => app.page.evaluate(() => innerWidth)
  const first = await width()
  const { keyboard } = app.page
  await keyboard.down('Control')
  await keyboard.press('+')
  await keyboard.up('Control')
  // Zooming in by a tenth makes the page narrower in its own pixels: 1280 would become 1164.
  await expect.poll(width).toBe(Math.round(first / 1.1))
  await app.page.evaluate(() => {
    location.hash = '/quality'
    // Only the page that comes after the crash is without it.
    document.documentElement.dataset.doomed = ''
  })
  const crash = await app.page.createCDPSession()
  // The command can fail along with the page that it crashes, so its error is dropped.
  crash.send('Page.crash').catch(() => {})
  // Needs both a new document, without the mark, and something drawn in its root. While the page
  // is down evaluate fails, which counts as an empty string.
  await expect
    .poll(() =>
      app.page
        .evaluate(() => document.querySelector(':root:not([data-doomed]) #root > *') && location.hash)
        .catch(() => ''),
    )
    .toBe('#/quality')
  expect(await width()).toBe(Math.round(first / 1.1))
  expect(await app.page.evaluate(() => window.desktopApi!.getWindowState())).toMatchObject({
    maximized: false,
  })
  expect(await app.quit()).toBe(0)
})

test('a page whose code is lost on its way opens all the same, or says so and offers a way on', async () => {
  const { page, quit } = await openApp()
  const session = await page.createCDPSession()
  await session.send('Network.enable')
  // From the cache the script wouldn't be requested again, and no request would be there to fail.
  await session.send('Network.setCacheDisabled', { cacheDisabled: true })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*/assets/index-*.js' }] })
  let losses = 1
  session.on('Fetch.requestPaused', ({ requestId }) => {
    // Counts down the requests still to fail. With 1 the second request gets through, so the page
    // recovers alone; with 2 that one fails too, and only the click on the button leads to a
    // third.
    void (losses-- > 0
      ? session.send('Fetch.failRequest', { requestId, errorReason: 'ConnectionReset' })
      : session.send('Fetch.continueRequest', { requestId }))
  })
  await page.reload()
  await page.waitForSelector('::-p-text(Stay in control of every change)')

  losses = 2
  await page.reload()
  const again = await page.waitForSelector('::-p-text(Open it again)', { visible: true })
  await again!.click()
  await page.waitForSelector('::-p-text(Stay in control of every change)')
  expect(await quit()).toBe(0)
})

test('a page that hangs does not keep the program alive', async () => {
  const app = await openApp()
  await app.page.evaluate(
    () =>
      void setTimeout(() => {
        for (;;);
      }, 50),
  )
  // The loop starts after 50 ms, late enough for evaluate to return; by 200 ms the page hangs for
  // certain.
  await new Promise((done) => setTimeout(done, 200))
  app.process.kill('SIGTERM')
  expect(await app.ended()).toBe(0)
})

test('neither process outlives the other', async () => {
  const first = await openApp()
  const { pid } = await processOf(first.home)
  kill(pid!)
  expect(await first.ended()).toBe(1)
  expect(first.output()).toContain('Your work is kept')

  const second = await openApp()
  // Has to be looked up while the host still lives, since it is checked after the host is gone.
  const browser = (await processOf(second.home)).pid!
  kill(second.process.pid!)
  await expect.poll(() => isAlive(browser)).toBe(false)
})

// One ends at once, the other only after a second, when it might already pass for started.
test.each(['exit 3', 'sleep 1; exit 3'])(
  'a browser that does "%s" leaves a sentence that helps',
  async (end) => {
    const home = temporaryHome()
    const KORRINDAL_BROWSER = join(home, 'broken')
    writeFileSync(KORRINDAL_BROWSER, `#!/bin/sh\n${end}\n`, { mode: 0o755 })
    const program = await startWithoutDisplay(home, { KORRINDAL_HEADLESS: '1', KORRINDAL_BROWSER })
    expect(program.output()).toContain('broken did not start (it ended with code 3)')
  },
)

test('a second start wakes the first; after a crash a new one takes over', async () => {
  const home = temporaryHome()
  const app = await openApp({ home })
  // Turns the expected failure into its message. Should the second program start after all, the
  // value is no string and the next check fails.
  const second = await openApp({ home }).catch((error: Error) => error.message)
  expect(second).toContain('already running')
  await app.kill()
  // Killing leaves the home as it was, without an orderly end, and that must not count as a
  // program still running.
  const third = await openApp({ home })
  expect(await third.quit()).toBe(0)
})
