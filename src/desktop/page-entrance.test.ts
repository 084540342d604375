/*
 * Runs the page's side of the entrance against a real `Session` and `KnownBrowsers`, with the
 * browser around it faked through globals. `startHost` answers what a page asks; `startBrowser`
 * gives an `open` that loads `page-session` anew for each load and follows reloads until the page
 * has its socket or goes to another address. localStorage and IndexedDB last as long as the
 * browser, sessionStorage as long as one `open`, the module as long as one load. The last two
 * tests import the module again after an `open`, and so get the instance and the globals it left
 * behind.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { entranceCookie } from '../bridge/entrance'
import { KnownBrowsers } from './known-browsers'
import { Session } from './session'

/** What the worker that fetches texts says to its page. */
const fetcher = vi.hoisted(() => ({ says: [] as (string | boolean)[], terminate: vi.fn() }))
// Vitest moves this mock above the imports, so `fetcher` has to come from `vi.hoisted` to exist by
// then. The replies are given inside `postMessage` itself, so `onmessage` has to be set before
// anything is asked.
vi.mock('../bridge/fetch-text.worker?worker&inline', () => ({
  default: class {
    onmessage = (_: object) => {}
    terminate = fetcher.terminate
    postMessage = () => {
      for (const data of fetcher.says) this.onmessage({ data })
    }
  },
}))
// Waits for the end of the test, because a page goes on using its globals after `open` has
// returned.
afterEach(() => void vi.unstubAllGlobals())

const sealKey = Buffer.alloc(32, 7).toString('base64')

interface Asked {
  method?: string
  body?: string
  headers?: { authorization: string }
}

/** What the pages of a host ask it, until it starts anew. */
function startHost() {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-entrance-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const host = { session: new Session(), browsers: new KnownBrowsers(folder) }
  // `Bearer a b` becomes `['a', 'b']`. Without a header it is `['']`, so there is a first part in
  // any case, which `meet` relies on.
  const partsOf = (authorization = '') => authorization.replace('Bearer ', '').split(' ')
  return {
    link: () => `#enter=${host.session.newKey()}`,
    // Swaps the session within the shared object, so the functions here see the new one at once.
    // `browsers` stays, and with it the browsers that were let in before.
    startAnew: () => Object.assign(host, { session: new Session() }),
    admits: (protocols: string[]) =>
      host.session.admits({
        headers: { 'sec-websocket-protocol': protocols.join(', ') },
      } as unknown as IncomingMessage),
    seal: (authorization: string) => host.session.letsIn(...partsOf(authorization)),
    // Anything but a POST gets a question to sign. A POST with a key that the session knows leaves
    // its body to be kept; any other has to bring question, key and signature, separated by
    // spaces, and gets a new session key or a 403.
    async meet({ method, body = '', headers }: Asked) {
      const { session, browsers } = host
      if (method !== 'POST') return new Response(browsers.question())
      if (session.knows(partsOf(headers?.authorization)[0]!)) {
        await browsers.keep(body)
        return new Response('')
      }
      const [question = '', key = '', signature = ''] = body.split(' ')
      const isKnown = await browsers.knows(question, key, signature)
      return new Response(isKnown ? session.newKey() : '', { status: isKnown ? 200 : 403 })
    },
  }
}
type Host = ReturnType<typeof startHost>

const storage = (kept = new Map<string, string>()) => ({
  getItem: (key: string) => kept.get(key) ?? null,
  setItem: (key: string, value: string) => void kept.set(key, value),
  removeItem: (key: string) => void kept.delete(key),
})

/** A browser of the user's own. `open` follows an address in a new tab to where that ends. */
function startBrowser(host: Host) {
  const [localStorage, indexedDB] = [storage(), new IDBFactory()]
  return Object.assign(open, { indexedDB })
  async function open(hash = '', { port = '4321', cookie = '' } = {}) {
    const sessionStorage = storage()
    // Five loads at most, so a page that keeps reloading fails with the error below and not with a
    // timeout.
    for (let loads = 1; loads < 6; loads++) {
      let left: string | undefined
      const location = {
        hash,
        port,
        pathname: '/',
        origin: 'http://korrindal.localhost:4321',
        reload: () => (left = 'loaded again'),
        replace: (address: string) => (left = address),
      }
      const history = {
        // An address without a hash empties it: `/` gives an empty one, `/#a` gives `#a`. This is
        // how a test sees that the key is out of sight.
        replaceState: (_: unknown, __: string, address: string) => {
          location.hash = /#.*/.exec(address)?.[0] ?? ''
        },
      }
      // Answers within `send`, as a synchronous request does, since `fetchSeal` gives its result
      // without a promise. The text is there even with a 403, so the status has to decide.
      class XMLHttpRequest {
        #authorization = ''
        status = 0
        responseText = sealKey
        open() {}
        setRequestHeader(_: string, value: string) {
          this.#authorization = value
        }
        send() {
          this.status = host.seal(this.#authorization) ? 200 : 403
        }
      }
      class WebSocket extends EventTarget {
        constructor(_: string, protocols: string[]) {
          super()
          // The host is asked when the timer fires, after the page has had time to add its
          // listeners.
          setTimeout(() => this.dispatchEvent(new Event(host.admits(protocols) ? 'open' : 'close')))
        }
      }
      const document = { cookie }
      const window = { addEventListener() {} }
      const fetch = vi.fn(async (path: string, options: Asked = {}) =>
        path === '/seal'
          ? new Response('', { status: host.seal(options.headers!.authorization) ? 200 : 403 })
          : host.meet(options),
      )
      const globals = { location, history, document, window, fetch, indexedDB, localStorage, sessionStorage }
      for (const [name, value] of Object.entries({ ...globals, XMLHttpRequest, WebSocket }))
        vi.stubGlobal(name, value)
      // Without this the import would give the module of the load before, with its state. The
      // globals are stubbed first, so that code which runs during the import finds them.
      vi.resetModules()
      const { fetchSeal, openSocket } = await import('../bridge/page-session')
      if (fetchSeal()) {
        const socket = openSocket(undefined, () => {})
        await new Promise((done) => socket.addEventListener('open', done))
        // It leaves its key.
        if (hash) await vi.waitFor(() => expect(fetch).toHaveBeenCalled())
        // The host must have kept the key before the next `open`, which may depend on it.
        await Promise.all(fetch.mock.results.map(({ value }) => value))
        return { loads, hash: location.hash }
      }
      // A page that isn't let in has to ask the host first, so where it goes is known only later.
      await vi.waitFor(() => expect(left).toBeDefined())
      if (left !== 'loaded again') return left
      // The next load begins with what the page has left in its address, so a key that was taken
      // out doesn't come back.
      hash = location.hash
    }
    throw new Error('It is loaded for ever.')
  }
}

test('a browser comes in with a link, and later without one; a stranger reads why he stays out', async () => {
  const host = startHost()
  const open = startBrowser(host)
  expect(await open(), 'nobody has let it in').toBe('/enter?')
  const link = host.link()
  expect(await open(link), 'the key of the link is out of sight').toEqual({ loads: 1, hash: '' })
  expect(await open(), 'another tab').toEqual({ loads: 1, hash: '' })
  expect(await open(link), 'a used link, in the browser that has used it').toEqual({ loads: 2, hash: '' })

  const stranger = startBrowser(host)
  expect(await stranger(link), 'the same link elsewhere').toBe(link.replace('#enter=', '/enter?'))

  // The session's keys are gone, but the browser is still known. The first load is refused, the
  // page signs and reloads, and the second gets in: two loads.
  host.startAnew()
  expect(await open(), 'after a restart it signs, and gets a new key').toEqual({ loads: 2, hash: '' })
  expect(await open()).toEqual({ loads: 1, hash: '' })
  expect(await stranger()).toBe('/enter?')
})

test('no page can read the key of its browser: another program may serve the next one', async () => {
  const host = startHost()
  const open = startBrowser(host)
  await open(host.link())
  const opening = open.indexedDB.open('korrindal.entrance')
  await new Promise((done) => opening.addEventListener('success', done))
  const asked = opening.result.transaction('keys').objectStore('keys').get('entrance')
  await new Promise((done) => asked.addEventListener('success', done))
  // Web Crypto signs with such a key but refuses to hand it out. The message is compared, because
  // an export can be rejected for other reasons too.
  await expect(crypto.subtle.exportKey('pkcs8', asked.result.privateKey)).rejects.toThrow('not extractable')
})

test('our own window brings its key in a cookie, which at any other port could be from anybody', async () => {
  const host = startHost()
  // Another cookie stands first, so the right one has to be found by its name. Both tabs bring the
  // same key: the second gets in at its first load, so the first hasn't used it up.
  const cookie = `seen=1; ${entranceCookie}=${host.link().replace('#enter=', '')}`
  expect(await startBrowser(host)('', { cookie }), 'a tab with a port').toBe('/enter?')
  expect(await startBrowser(host)('', { cookie, port: '' })).toEqual({ loads: 1, hash: '' })
})

test('long texts come in pieces, each to whom it belongs, and one that is missing is told', async () => {
  const host = startHost()
  await startBrowser(host)(host.link())
  const { fetchTexts } = await import('../bridge/page-session')
  // `true` ends a text and `false` says that one is missing: 'on', 'e', `true` make 'one', which
  // belongs to the first ticket.
  fetcher.says = ['on', 'e', true, 'two', true]
  expect(await fetchTexts(['1', '2'])).toEqual(['one', 'two'])
  fetcher.says = ['one', true, false]
  await expect(fetchTexts(['1', '2'])).rejects.toThrow('has not arrived. Try again.')
  // Once for each call, the failed one included.
  expect(fetcher.terminate).toHaveBeenCalledTimes(2)
})

test('a page that is still open when its host has started anew learns that it is a stranger there', async () => {
  const host = startHost()
  await startBrowser(host)(host.link())
  const { openSocket } = await import('../bridge/page-session')
  const onStranger = vi.fn()
  openSocket(3, onStranger)
  await new Promise((done) => setTimeout(done, 20))
  expect(onStranger).not.toHaveBeenCalled()
  host.startAnew()
  // One prepared answer for each of the next two tries: a broken connection, then a 502. Neither
  // says that the key is unknown. The third try finds none left and reaches the host, whose new
  // session refuses the old key.
  vi.mocked(fetch)
    .mockRejectedValueOnce(new TypeError('The line broke.'))
    .mockResolvedValueOnce(new Response('', { status: 502 }))
  for (const answer of ['nobody answers', 'only the tunnel answers']) {
    openSocket(3, onStranger)
    await new Promise((done) => setTimeout(done, 20))
    expect(onStranger, answer).not.toHaveBeenCalled()
  }
  openSocket(3, onStranger)
  await vi.waitFor(() => expect(onStranger).toHaveBeenCalledOnce())
})
