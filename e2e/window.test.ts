import { spawn } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, request } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type App, isAlive, kill, openApp, processOf, temporaryHome } from './app'

/** The port behind the window's constant address, as its command line tells it. */
const portOf = async ({ home }: App) => {
  const { pid } = await processOf(home)
  return Number(/127\.0\.0\.1:(\d+)/.exec(readFileSync(`/proc/${pid}/cmdline`, 'utf8'))?.[1])
}

const ask = (port: number, path: string, headers: Record<string, string>) =>
  new Promise<{ status: number; body: string; cookie?: string }>((resolve, reject) => {
    request({ port, path, headers, host: '127.0.0.1' }, (response) => {
      let body = ''
      response.on('data', (data) => (body += data))
      response.on('end', () =>
        resolve({ status: response.statusCode!, body, cookie: response.headers['set-cookie']?.[0] }),
      )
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
    'mockApi terminalApi confeditApi desktopApi workspaceApi protocolApi a2aApi sessionApi mcpSessionApi ' +
      'stdioPolicyApi cloudHostingApi appSettingsApi environmentStorageApi chatSessionsApi scenarioApi devmcpApi ' +
      'databaseApi accountApi qualityApi runnerApi aiToolApi aiChatApi importApi codeScanApi autoUpdateApi ' +
      'shellApi oauth2Api',
  )
  expect(frozen).toBe(true)
  expect(state).toEqual({ maximized: false, fullscreen: false })
  expect(flags).toEqual([false, 'function'])

  // Else the browser would close the window.
  const keyIsFree = await app.page.evaluate(() =>
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'w', ctrlKey: true, cancelable: true })),
  )
  expect(keyIsFree).toBe(false)
  expect(await app.quit()).toBe(0)
})

test('only our own page with its session gets the bridge', async () => {
  const app = await openApp()
  const port = await portOf(app)
  const [cookie] = await app.browser.cookies()
  const session = `${cookie!.name}=${cookie!.value}`
  const host = 'korrindal.localhost'

  expect((await ask(port, '/bridge.js', { host, cookie: session })).status).toBe(200)
  expect(await upgrade(port, { host, origin: `http://${host}`, cookie: session })).toContain('101')
  const strangers: Record<string, string>[] = [
    { host, origin: `http://${host}` },
    { host, origin: `http://${host}`, cookie: `${cookie!.name}=wrong` },
    { host, origin: 'http://evil.example', cookie: session },
    { host: 'evil.example', origin: 'http://evil.example', cookie: session },
  ]
  for (const headers of strangers) expect(await upgrade(port, headers)).toContain('403')
  expect((await ask(port, '/bridge.js', { host })).status).toBe(403)
  expect((await ask(port, '/', { host })).body).not.toContain('bridge.js')
  expect((await ask(port, '/..%2f..%2fpackage.json', { host, cookie: session })).status).toBe(404)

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

test('closing asks the page to write first; a refusal keeps the window', async () => {
  const app = await openApp()
  await app.page.evaluate((home) => {
    Object.assign(window, { refuse: true, asked: [] })
    const test = window as unknown as { refuse: boolean; asked: unknown[] }
    window.shellApi!.onAsk((question) => test.asked.push(question))
    window.chatSessionsApi!.onBeforeQuit(async () => {
      if (test.refuse) throw new Error('Environment changes have not been saved.')
      await window.shellApi!.createFolder(home, 'written')
    })
    void window.desktopApi!.close()
  }, app.home)

  await app.page.waitForFunction(() => (window as unknown as { asked: unknown[] }).asked.length > 0)
  const question = await app.page.evaluate(
    () => (window as unknown as { asked: { id: string; text: string; accept: string }[] }).asked[0]!,
  )
  expect(question).toMatchObject({ text: 'Environment changes have not been saved.', accept: 'Quit anyway' })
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

test('a page that crashes starts again where it was', async () => {
  const app = await openApp()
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
  expect(await app.page.evaluate(() => window.desktopApi!.getWindowState())).toMatchObject({
    maximized: false,
  })
  expect(await app.quit()).toBe(0)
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

test('a second start wakes the first; after a crash a new one takes over', async () => {
  const home = temporaryHome()
  const app = await openApp({ home })
  const second = await openApp({ home }).catch((error: Error) => error.message)
  expect(second).toContain('already running')
  await app.kill()
  const third = await openApp({ home })
  expect(await third.quit()).toBe(0)
})

test('without a display a link opens the application once', async () => {
  const home = temporaryHome()
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = process.env
  const child = spawn(
    process.execPath,
    ['-e', `import('./build/host/main.js').then(({ start }) => start())`],
    {
      env: { ...env, KORRINDAL_HOME: home, KORRINDAL_PORT: '0' },
    },
  )
  const link = await new Promise<string>((done) => {
    let output = ''
    child.stdout.on('data', (data) => {
      output += data
      const found = /http:\S+/.exec(output)
      if (found) done(found[0])
    })
  })
  const { host, port, pathname, search } = new URL(link)
  const entered = await ask(Number(port), pathname + search, { host })
  expect(entered.cookie).toMatch(/HttpOnly; SameSite=Strict/)
  expect((await ask(Number(port), '/', { host, cookie: entered.cookie!.split(';')[0]! })).body).toContain(
    'bridge.js',
  )
  expect((await ask(Number(port), pathname + search, { host })).status).toBe(403)
  const exited = new Promise((done) => child.once('exit', done))
  child.kill('SIGTERM')
  expect(await exited).toBe(0)
})
