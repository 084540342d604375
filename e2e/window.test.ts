import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, request } from 'node:http'
import { type AddressInfo, connect, createServer as createTunnel, type Socket } from 'node:net'
import { join } from 'node:path'
import puppeteer, { type Browser, type BrowserContext, type Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket as SocketOfNode } from 'ws'
import { needBrowser } from '../scripts/browser.mjs'
import { type App, isAlive, kill, openApp, processOf, temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { patienceMs } from './patience'
import { freePort } from './servers/free-port'

/** The port behind the window's constant address, as its command line tells it. */
const portOf = async ({ home }: App) => {
  const { pid } = await processOf(home)
  return Number(/127\.0\.0\.1:(\d+)/.exec(readFileSync(`/proc/${pid}/cmdline`, 'utf8'))?.[1])
}

const ask = (port: number, path: string, headers: Record<string, string>) =>
  new Promise<{ status: number }>((resolve, reject) => {
    request({ port, path, headers, host: '127.0.0.1' }, (response) => {
      response.resume().on('end', () => resolve({ status: response.statusCode! }))
    })
      .on('error', reject)
      .end()
  })

/** The first line of the answer to a request for the bridge's socket. */
const upgrade = (port: number, headers: Record<string, string>) =>
  new Promise<string>((resolve, reject) => {
    const socket = connect(port, '127.0.0.1')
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
  expect(freeKeys).toEqual([])
  expect(await app.quit()).toBe(0)
})

test('only our own page with its secret gets the bridge', async () => {
  const app = await openApp()
  const port = await portOf(app)
  const secret = await app.page.evaluate(() => localStorage.getItem('korrindal.session'))
  const host = 'korrindal.localhost'
  const ours = { host, origin: `http://${host}`, 'sec-websocket-protocol': `korrindal, ${secret}` }

  expect(await upgrade(port, ours)).toContain('101')
  const strangers: Record<string, string>[] = [
    { 'sec-websocket-protocol': 'korrindal' },
    { 'sec-websocket-protocol': `korrindal, ${'x'.repeat(64)}, key` },
    { 'sec-websocket-protocol': `korrindal, ${'\xe9'.repeat(64)}` },
    { origin: 'http://evil.example' },
    { origin: `http://${host}:8080` },
    { host: 'evil.example', origin: 'http://evil.example' },
  ]
  for (const headers of strangers) expect(await upgrade(port, { ...ours, ...headers })).toContain('403')
  expect((await ask(port, '/', { host: 'evil.example' })).status).toBe(302)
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
        frame.sandbox.add('allow-scripts')
        frame.srcdoc = `<script>parent.postMessage('ran', '*')</script>`
        window.addEventListener('message', () => resolve('its script ran'))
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
  writeFileSync(path, text)
  const opened = await app.page.evaluate((path) => window.workspaceApi!.openPaths(path), path)
  expect(opened.documents?.[0]?.value === text).toBe(true)
  const { id } = opened.documents![0]!

  const host = 'korrindal.localhost'
  /** Asks for the document as a page does, up to the ticket. */
  const askForTicket = async () => {
    const socket = new SocketOfNode(`ws://127.0.0.1:${port}/bridge`, ['korrindal', secret!], {
      headers: { host },
      origin: `http://${host}`,
    })
    await once(socket, 'open')
    socket.send(JSON.stringify({ id: 1, channel: 'workspace:load-document', payload: { id } }))
    let data: unknown
    do [data] = await once(socket, 'message')
    while (!String(data).includes('tickets'))
    return { socket, ticket: JSON.parse(String(data)).tickets[0] as string }
  }
  const fetchWith = (ticket: string, known: string | null) =>
    ask(port, `/text/${ticket}`, { host, authorization: `Bearer ${known}` })

  const { socket, ticket } = await askForTicket()
  expect((await fetchWith(ticket, 'x'.repeat(64))).status).toBe(403)
  for (const _ of ['broke on its way', 'arrived']) expect((await fetchWith(ticket, secret)).status).toBe(200)
  socket.send(JSON.stringify({ heard: 1 }))
  await once(socket, 'message')
  expect((await fetchWith(ticket, secret)).status).toBe(404)
  socket.close()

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
  await expect
    .poll(() => existsSync(opened) && readFileSync(opened, 'utf8').trim().split('\n').sort())
    .toEqual(['https://one.example/', 'https://three.example/', 'https://two.example/'])
  expect(app.page.url()).toMatch(/^http:\/\/korrindal\.localhost\//)
  await expect.poll(async () => (await app.browser.pages()).length).toBe(1)
  await app.quit()
})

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
    window.chatSessionsApi!.onBeforeQuit(async () => {
      if (test.refuse) throw new Error('Environment changes have not been saved.')
      await window.shellApi!.createFolder(home, 'written')
    })
  }, app.home)
  await close(app.page)

  await app.page.waitForFunction(() => (window as unknown as { asked: unknown[] }).asked.length > 0)
  const question = await app.page.evaluate(
    () => (window as unknown as { asked: { id: string; text: string; accept: string }[] }).asked[0]!,
  )
  expect(question).toMatchObject({
    text: 'Environment changes have not been saved.',
    accept: 'hostQuestions.quit.accept',
  })
  await app.page.evaluate(async (id) => {
    Object.assign(window, { refuse: false })
    await window.shellApi!.answer(id, null)
  }, question.id)
  expect(app.process.exitCode).toBe(null)

  expect(await app.quit()).toBe(0)
  expect(existsSync(join(app.home, 'written'))).toBe(true)
})

test('what is pending arrives when the system closes the window', async () => {
  const app = await openApp()
  await app.page.evaluate((home) => {
    window.chatSessionsApi!.onBeforeQuit(() => window.shellApi!.createFolder(home, 'written'))
  }, app.home)
  const exited = new Promise((done) => app.process.once('exit', done))
  await app.page.close({ runBeforeUnload: true })
  expect(await exited).toBe(0)
  expect(existsSync(join(app.home, 'written'))).toBe(true)
})

test('a reload ends the requests of the old page', async () => {
  const app = await openApp()
  let isOpen: boolean | undefined
  const server = createServer((request) => {
    isOpen = true
    request.socket.once('close', () => (isOpen = false))
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  await app.page.evaluate(
    (port) => {
      const get = { responses: { 200: { description: 'Never comes' } } }
      void window.protocolApi!.send({
        spec: { openapi: '3.2.0', info: { title: 'Slow', version: '1' }, paths: { '/': { get } } },
        target: { path: '/', method: 'get' },
        serverUrl: `http://127.0.0.1:${port}`,
        sessionId: 'slow',
      })
    },
    (server.address() as AddressInfo).port,
  )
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
  const register = `import { register } from 'node:module'; register(${JSON.stringify(asModule(hook))})`
  const app = await openApp({ home, env: { NODE_OPTIONS: `--import=${asModule(register)}` } })
  for (let times = 0; times < 2; times++) await app.page.reload()
  writeFileSync(ready, '')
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
  await expect.poll(width).toBe(Math.round(first / 1.1))
  await app.page.evaluate(() => {
    location.hash = '/quality'
    // Only the page that comes after the crash is without it.
    document.documentElement.dataset.doomed = ''
  })
  const crash = await app.page.createCDPSession()
  crash.send('Page.crash').catch(() => {})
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
  await session.send('Network.setCacheDisabled', { cacheDisabled: true })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*/assets/index-*.js' }] })
  let losses = 1
  session.on('Fetch.requestPaused', ({ requestId }) => {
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
  const exited = new Promise((done) => app.process.once('exit', done))
  await app.page.evaluate(
    () =>
      void setTimeout(() => {
        for (;;);
      }, 50),
  )
  await new Promise((done) => setTimeout(done, 200))
  app.process.kill('SIGTERM')
  expect(await exited).toBe(0)
})

test('neither process outlives the other', async () => {
  const first = await openApp()
  const { pid } = await processOf(first.home)
  const exited = new Promise((done) => first.process.once('exit', done))
  kill(pid!)
  expect(await exited).toBe(1)
  expect(first.output()).toContain('Your work is kept')

  const second = await openApp()
  const browser = (await processOf(second.home)).pid!
  kill(second.process.pid!)
  await expect.poll(() => isAlive(browser)).toBe(false)
})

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
  const second = await openApp({ home }).catch((error: Error) => error.message)
  expect(second).toContain('already running')
  await app.kill()
  const third = await openApp({ home })
  expect(await third.quit()).toBe(0)
})

/** Starts the program as on a machine without a display. Answers its first link, or its last words. */
async function startWithoutDisplay(home: string, env: Record<string, string> = {}) {
  const { DISPLAY: _, WAYLAND_DISPLAY: __, KORRINDAL_HEADLESS: ___, ...inherited } = process.env
  const child = spawn(
    process.execPath,
    ['-e', `import('./build/host/main.js').then(({ start }) => start())`],
    { env: { ...inherited, KORRINDAL_HOME: home, ...env } },
  )
  onTestFinished(() => void child.kill('SIGKILL'))
  let output = ''
  const link = await new Promise<string | undefined>((done) => {
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (data) => {
        output += data
        const found = /http:\S+/.exec(output)
        if (found) done(found[0])
      })
    }
    child.once('exit', () => done(undefined))
  })
  return {
    link: link ?? '',
    output: () => output,
    async quit() {
      const exited = new Promise((done) => child.once('exit', done))
      child.kill('SIGTERM')
      return exited
    },
  }
}

/** A tab of the user's own browser. */
async function newPage(place: Browser | BrowserContext): Promise<Page> {
  const page = await place.newPage()
  page.setDefaultTimeout(patienceMs)
  return page
}

test('without a display a link opens the application once, and a look at it does not use it up', async () => {
  const program = await startWithoutDisplay(temporaryHome(), { KORRINDAL_PORT: '0' })
  const { host, port, pathname } = new URL(program.link)
  await ask(Number(port), pathname, { host })

  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const visit = async (address: string, context: BrowserContext) => {
    const page = await newPage(context)
    await page.goto(address)
    await page.waitForFunction(() => document.querySelector('#root > *') || location.pathname === '/enter')
    return page
  }
  const isIn = (page: Page) =>
    page.evaluate(async () => (await window.workspaceApi?.listDocuments())?.success ?? false)

  const page = await visit(program.link, browser.defaultBrowserContext())
  expect(await isIn(page)).toBe(true)
  expect(page.url()).not.toContain('enter')
  // Any program at another port of this name can leave what looks like a window's key.
  const { hostname: domain } = new URL(program.link)
  await browser.setCookie({ name: 'korrindal-enter', value: 'x', domain: `.${domain}` })
  await page.reload()
  expect(await isIn(page)).toBe(true)
  // The same browser may follow its link again, another one may not.
  await page.goto('about:blank')
  await page.goto(program.link)
  await expect.poll(() => isIn(page).catch(() => false)).toBe(true)
  const stranger = await visit(program.link, await browser.createBrowserContext())
  await expect.poll(() => stranger.url()).toContain('/enter')
  expect(await program.quit()).toBe(0)
})

test('a line that breaks comes back, and a browser that was let in stays in when the program starts anew', async () => {
  const [home, port] = [temporaryHome(), await freePort()]
  const start = () => startWithoutDisplay(home, { KORRINDAL_PORT: String(port) })
  const program = await start()
  // The tunnel begins at another port than the program has.
  const sockets = new Set<Socket>()
  let isCut = false
  const tunnel = createTunnel((near) => {
    const far = connect(port, '127.0.0.1')
    for (const socket of [near, far]) sockets.add(socket.on('error', () => {}))
    near.pipe(far).pipe(near)
    if (isCut) near.resetAndDestroy()
  })
  await new Promise<void>((done) => void tunnel.listen(0, '127.0.0.1', done))
  onTestFinished(() => void tunnel.close())
  const address = new URL(program.link)
  address.port = String((tunnel.address() as AddressInfo).port)

  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const page = await newPage(browser)
  await page.goto(address.href)
  await page.waitForSelector('button')
  isCut = true
  for (const socket of sockets) socket.destroy()
  await page.waitForSelector('::-p-text(The connection to Korrindal is interrupted)')
  const asked = page.evaluate(async () => (await window.workspaceApi?.listDocuments())?.success)
  isCut = false
  expect(await asked).toBe(true)
  await page.waitForFunction(() => !document.body.textContent?.includes('is interrupted'))

  await program.quit()
  await page.waitForFunction(() => window.lineApi?.isDown())
  await start()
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
  await first.type('.kr-file-chooser-footer input', path)
  await first.keyboard.press('Enter')
  const store = await documentStoreOf(first)
  await expect.poll(async () => (await store.state()).documents).toMatchObject([{ path }])
  const { id } = (await store.state()).documents[0]!

  const second = await newPage(browser)
  await second.goto(new URL('/', program.link).href)
  const button = await second.waitForSelector('::-p-aria([name="Continue here"])')
  await store.type(id, '# typed in the first tab')
  await button!.click()
  await first.bringToFront()
  await first.waitForSelector('::-p-aria([name="Continue here"])')
  const { documents } = await (await documentStoreOf(second)).state()
  expect(documents).toMatchObject([
    { id, path, value: expect.stringMatching(/typed in the first tab.*ours/), dirty: true },
  ])
  await program.quit()
})

test('two data folders share a port and a browser, and each finds its unsaved work again', async () => {
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const page = await newPage(browser)
  const homes = [temporaryHome(), temporaryHome()]
  let port = '0'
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
    expect(documents.map(({ value }) => value)).toEqual([`of home ${visit % 2}`])
    await store.rest()
    await program.quit()
  }
})

test('a data folder keeps its port, under which a browser keeps unsaved work', async () => {
  const home = temporaryHome()
  const first = await startWithoutDisplay(home)
  const { port } = new URL(first.link)
  const other = await startWithoutDisplay(temporaryHome())
  expect(new URL(other.link).port).not.toBe(port)
  await Promise.all([first.quit(), other.quit()])

  for (const address of ['127.0.0.1', '::1']) {
    const stranger = createServer()
    await new Promise<void>((done) => stranger.listen(Number(port), address, done))
    const refused = await startWithoutDisplay(home)
    expect(refused.output()).toContain(`Another program uses port ${port}`)
    await new Promise((done) => stranger.close(done))
  }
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
  await page.evaluate(() => localStorage.setItem('note', 'hunter2'))
  expect(await page.evaluate(() => localStorage.getItem('note'))).toBe('hunter2')
  await store.rest()
  await program.quit()

  const stranger = createServer(({ url }, response) => {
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
  expect(late).toEqual(['refused', 'refused'])
  await page.goto(origin)
  const found = await page.evaluate(async () => {
    const texts = Object.values<string>(localStorage)
    const answer = (request: IDBRequest) =>
      new Promise((done) => (request.onsuccess = () => done(request.result)))
    for (const { name } of await indexedDB.databases()) {
      const database = (await answer(indexedDB.open(name!))) as IDBDatabase
      for (const table of database.objectStoreNames) {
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
  expect(found.length).toBeGreaterThan(3)
  expect(found.join('\n')).not.toMatch(/hunter2|openapi/)
  stranger.closeAllConnections()
  await new Promise((done) => stranger.close(done))

  const again = await startWithoutDisplay(home)
  await page.goto('about:blank')
  await page.goto(again.link)
  await page.waitForFunction(() => document.querySelector('#root > *'))
  await page.evaluate(() => location.assign('#/workspace'))
  const { documents } = await (await documentStoreOf(page)).state()
  expect(documents).toMatchObject([{ id, value: expect.stringContaining('hunter2') }])
  await again.quit()
})
