/*
 * Starts the page server on a free port of this machine and talks to it over real HTTP and
 * WebSocket lines, to pin down who gets in and what survives a failure. `open` gives a test its
 * own host, session, folder and server, with `ask`, `headersOf` and `join` as ways in. Access runs
 * in one order: a key from the session lets a secret in once, and from then on the secret alone
 * opens the seal key, the bridge and long texts. Some tests call `session.letsIn` themselves to
 * skip that first step. `newPair` and `signed` play a browser that comes back with its own key.
 */
import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { type IncomingMessage, request } from 'node:http'
import { basename, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { sealWith } from '../bridge/page-seal'
import { hostForTests } from '../host/test/host-for-tests'
import { KnownBrowsers } from './known-browsers'
import { servePage } from './page-server'
import { Session } from './session'

// One test sets the clock months ahead; without this the tests after it would run at that date.
afterEach(() => void vi.useRealTimers())

const sealKey = Buffer.alloc(32, 7)
/**
 * Pads a readable name to 64 characters, because the session turns away a secret that is too easy,
 * as the bare `easy` below shows.
 */
const secretOf = (name: string) => name.padEnd(64, 'x')

/** The page as browsers of the user's own find it, and a way to ask as any program of the machine can. */
async function open(services = async () => {}) {
  const { host, folder } = hostForTests()
  // The server puts its script right after `<head>`, so the page needs this tag for the bridge to
  // appear in it.
  writeFileSync(join(folder, 'index.html'), '<head></head>')
  const session = new Session()
  // A mock, so that a test can let the key store fail once or for good while the server runs on.
  const giveKey = vi.fn(async () => sealKey)
  const { port, close } = await servePage({
    host,
    session,
    services,
    browsers: new KnownBrowsers(folder),
    pageFolder: folder,
    bridgeFolder: folder,
    flags: [],
    sealKey: giveKey,
    ports: [0, 0, 0],
  })
  onTestFinished(close)
  const name = `korrindal.localhost:${port}`
  const headersOf = async (path: string, as?: string) => {
    const headers = { host: name, ...(as && { authorization: `Bearer ${as}` }) }
    const [answer] = await once(request({ port, path, headers }).end(), 'response')
    // Only the headers matter here; `resume` drains the body, which would otherwise keep the
    // connection busy.
    return (answer as IncomingMessage).resume().headers
  }
  const ask = async (path: string, body?: string, as?: string, more: object = {}) => {
    // `more` is spread last, so that a test can replace even the `host` header and call the server
    // by another name.
    const headers = { host: name, ...(as && { authorization: `Bearer ${as}` }), ...more }
    // Any body makes it a POST, which is what `/known-browser` goes by: a GET there is given a
    // question, a POST leaves a key or an answer.
    const asked = request({ port, path, headers, method: body === undefined ? 'GET' : 'POST' }).end(body)
    const [answer] = await once(asked, 'response')
    return { status: answer.statusCode as number, said: await text(answer) }
  }
  return {
    name,
    host,
    folder,
    session,
    ask,
    headersOf,
    giveKey,
    /** A page's socket, what has come over it, and how it ended. */
    join(place: string, secret: string, origin = `http://${name}`) {
      // The secret travels as a second subprotocol, since the WebSocket of a browser can't set an
      // authorization header.
      const socket = new WebSocket(`ws://127.0.0.1:${port}/bridge?${place}`, ['korrindal', secret], {
        headers: { host: name },
        origin,
      })
      onTestFinished(() => socket.terminate())
      // The listeners below go on changing this one object, so tests poll its fields instead of
      // waiting for single events.
      const line = { socket, heard: [] as Record<string, unknown>[], ended: undefined as number | undefined }
      socket.on('message', (data) => line.heard.push(JSON.parse(String(data))))
      socket.on('close', (code) => {
        line.ended = code
      })
      return line
    },
  }
}

const newPair = () => {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  return { privateKey, key: publicKey.export({ type: 'spki', format: 'der' }).toString('base64') }
}
/**
 * Builds the body that the server splits at its spaces: question, public key, signature. The
 * signature is in the raw form that a browser's Web Crypto makes, not the DER form that Node makes
 * by default.
 */
const signed = (question: string, key: string, privateKey: KeyObject) =>
  [
    question,
    key,
    sign('sha256', Buffer.from(question), { key: privateKey, dsaEncoding: 'ieee-p1363' }).toString('base64'),
  ].join(' ')

test('a browser that was let in comes back with its key, once for each question; nobody else gets in', async () => {
  // Only `Date` is faked. Timers have to stay real, or requests and polling could hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { folder, session, ask } = await open()
  const [mine, other, stranger] = [newPair(), newPair(), newPair()]
  const question = async () => (await ask('/known-browser')).said
  const come = async ({ key, privateKey }: typeof mine, asked?: string) =>
    ask('/known-browser', signed(asked ?? (await question()), key, privateKey))

  const link = session.newKey()
  expect((await ask('/seal', undefined, secretOf('mine'))).status, 'without a link').toBe(403)
  // This refusal must not use up the link: the next request gets in with the same one.
  expect((await ask('/seal', undefined, `easy ${link}`)).status, 'a secret that can be guessed').toBe(403)
  expect(await ask('/seal', undefined, `${secretOf('mine')} ${link}`)).toEqual({
    status: 200,
    said: sealKey.toString('base64'),
  })
  expect((await ask('/seal', undefined, `${secretOf('theirs')} ${link}`)).status, 'a used link').toBe(403)
  expect((await ask('/seal', undefined, secretOf('mine'))).status, 'the page that was let in').toBe(200)

  expect((await come(mine)).status, 'a browser that has left no key').toBe(403)
  // His secret was never let in, so the server reads the body as an answer, finds neither key nor
  // signature in it, and keeps nothing.
  await ask('/known-browser', stranger.key, secretOf('theirs'))
  expect((await come(stranger)).status, 'a stranger who leaves a key').toBe(403)
  // Both keys are written to one list at the same time. If one write overtook the other, `other`
  // would be missing when it comes back below.
  await Promise.all([mine, other].map(({ key }) => ask('/known-browser', key, secretOf('mine'))))

  expect((await come(stranger)).status, 'a key pair of his own').toBe(403)
  const asMine = { key: mine.key, privateKey: stranger.privateKey }
  expect((await come(asMine)).status, 'a known key, signed with another').toBe(403)
  expect((await ask('/known-browser', `${await question()} ${mine.key}`)).status, 'no signature').toBe(403)
  expect((await come(mine, 'a question of his own')).status, 'a question that nobody asked').toBe(403)

  // Kept in a variable so that the very same body can be sent twice: a question is spent with its
  // first good answer.
  const answer = signed(await question(), mine.key, mine.privateKey)
  const { status, said } = await ask('/known-browser', answer)
  expect([status, said], 'a known browser gets the key of a link').toEqual([
    200,
    expect.stringMatching(/^.{43}$/),
  ])
  // What a known browser gets works like the key of a link, here for a secret that is new to the
  // session.
  expect((await ask('/seal', undefined, `${secretOf('again')} ${said}`)).status).toBe(200)
  expect((await ask('/known-browser', answer)).status, 'the same signature again').toBe(403)
  expect((await come(other)).status, 'another that was let in at the same time').toBe(200)

  // Who comes now and then stays known, anybody else for three months.
  vi.setSystemTime(Date.now() + 60 * 24 * 3600_000)
  // Each successful visit keeps the key anew. On day 120 `mine` was last seen 60 days ago and
  // stays, while `other` was last seen 120 days ago and is forgotten.
  expect((await come(mine)).status).toBe(200)
  vi.setSystemTime(Date.now() + 60 * 24 * 3600_000)
  expect([(await come(mine)).status, (await come(other)).status], 'after months').toEqual([200, 403])
  expect(JSON.parse(readFileSync(join(folder, 'browsers.json'), 'utf8')), 'each is known once').toHaveLength(
    1,
  )
})

test('a page that comes again while its old socket still seems open goes on hearing its host', async () => {
  const { name, host, session, join } = await open()
  session.letsIn(secretOf('mine'), session.newKey())
  const say = (word: string) => host.broadcast('said' as never, word as never)
  const word = (said: string) => ({ event: 'said', payload: said })
  // The message that opens each line, and the one that carries the proof. Its `heard` stays 0 here
  // even when the page itself comes back with `heard=1`.
  const first = expect.objectContaining({ heard: 0 })

  const old = join('page=one', secretOf('mine'))
  await expect.poll(() => old.heard).toEqual([first])
  // The host seals the name that the page gave in its address, so unsealing with the same key has
  // to return `one`.
  const proof = Buffer.from(String(old.heard[0]!.proof), 'base64')
  expect(sealWith(sealKey).unseal(proof), 'the host proves who it is').toBe('one')
  say('lost on its way')

  // With `heard=0` the page says that no broadcast has reached it, so the host sends the first one
  // again, whatever it has already written to the old socket.
  const next = join('page=one&heard=0', secretOf('mine'))
  await expect.poll(() => old.ended, { message: 'the old socket ends' }).toBeDefined()
  say('new')
  await expect.poll(() => next.heard).toEqual([first, word('lost on its way'), word('new')])
  expect(host.windows, 'there is one page, and it is here').toMatchObject([{ isAway: false }])

  // Ends the line without a closing handshake, as a lost network does. The host keeps the window
  // as away and stores what is said meanwhile. Of the three broadcasts, `heard=1` then skips the
  // first and brings the other two.
  next.socket.terminate()
  await expect.poll(() => host.windows, { message: 'its line broke' }).toMatchObject([{ isAway: true }])
  say('meanwhile')
  const last = join('page=one&heard=1', secretOf('mine'))
  await expect
    .poll(() => last.heard, { message: 'only what it has not heard' })
    .toEqual([first, word('new'), word('meanwhile')])
  expect(host.windows, 'it is back').toMatchObject([{ isAway: false }])
  // A proper close with 1001, which browsers send when a page goes away, removes the window at
  // once. Coming back after that ends with 4404.
  last.socket.close(1001)
  await expect.poll(() => host.windows, { message: 'it was closed' }).toEqual([])
  const forgotten = join('page=one&heard=2', secretOf('mine'))
  await expect.poll(() => forgotten.ended, { message: 'the host has forgotten it' }).toBe(4404)

  // No page has the second: what runs beside the browser may know the secret, but sends none.
  for (const origin of ['http://evil.test', '', `extension://${name}`, `http://${name}.evil.test`]) {
    const foreign = join('page=two', secretOf('mine'), origin)
    // `error` has to stand first: `once` for `open` rejects on an error as well, and the race
    // takes whichever settles first.
    const outcome = await Promise.race(['error', 'open'].map((event) => once(foreign.socket, event)))
    expect(String(outcome), `a page of ${origin || 'nobody'}`).toContain('403')
  }
})

test('what fails once works the next time: a page without the key store, a browser on a full disk', async () => {
  const { name, folder, session, ask, join: joinAs, giveKey } = await open()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const link = session.newKey()
  expect((await ask('/seal', undefined, `${secretOf('mine')} ${link}`)).status).toBe(200)
  const said = async (query: string) => (await ask(`/enter?${query}`)).said
  expect(await said(link), 'a used link is not called an old one').not.toBe(await said('of-last-week'))

  // Fails for the next call alone. The server then destroys the socket, which the page sees as a
  // close, and the following join finds the store working again.
  giveKey.mockRejectedValueOnce(new Error('The key store is locked.'))
  const early = joinAs('page=one', secretOf('mine'))
  // Without a listener the socket's error would be thrown and end the test.
  early.socket.on('error', () => {})
  await expect.poll(() => early.ended, { message: 'it is not left waiting' }).toBeDefined()
  const encrypted = joinAs('page=one', secretOf('mine'), `https://${name}`)
  await expect.poll(() => encrypted.heard, { message: 'behind an encrypted line' }).toHaveLength(1)

  const { key, privateKey } = newPair()
  // One character more than the server reads. It stops there, before it looks at the secret, so
  // the connection may break before an answer arrives; that counts as refused too.
  const endless = ask('/known-browser', 'x'.repeat(10_001), secretOf('mine'))
  await expect(
    endless.then(
      ({ status }) => status,
      () => 500,
    ),
    'nobody fills our memory',
  ).resolves.toBe(500)
  const browsers = join(folder, 'browsers.json')
  // Broken JSON and a link that leads to itself can both not be read. If that counted as an empty
  // list, keeping a key would overwrite the others.
  for (const spoil of [() => writeFileSync(browsers, '[{'), () => symlinkSync(browsers, browsers)]) {
    spoil()
    const { status } = await ask('/known-browser', key, secretOf('mine'))
    expect(status, 'a list that can not be read is no empty one').toBe(500)
    rmSync(browsers)
  }
  expect((await ask('/known-browser', key, secretOf('mine'))).status).toBe(200)
  const question = (await ask('/known-browser')).said
  await ask('/known-browser') // Another browser comes at the same time.
  expect((await ask('/known-browser', signed(question, key, privateKey))).status).toBe(200)
})

test('no browser keeps what opens the door, and the page loads nothing from elsewhere', async () => {
  const { session, headersOf } = await open()
  session.letsIn(secretOf('mine'), session.newKey())
  for (const path of ['/', '/seal', '/known-browser', '/enter?a', '/text/none', '/missing-while-updating.js'])
    expect((await headersOf(path, secretOf('mine')))['cache-control'], path).toBe('no-store')
  const page = await headersOf('/')
  expect(page).toMatchObject({ 'x-content-type-options': 'nosniff', 'referrer-policy': 'no-referrer' })
  const policy = new Map(
    page['content-security-policy']!.toString()
      .split('; ')
      .map((rule) => rule.split(/ (.*)/) as [string, string]),
  )
  expect(Object.fromEntries(policy)).toMatchObject({
    'default-src': "'self'",
    'script-src': "'self' 'unsafe-eval'",
    'connect-src': "'self' data: blob:",
    'frame-ancestors': "'none'",
    'base-uri': "'none'",
    'form-action': "'none'",
  })
})

test('a page that is early waits for the services of its host', async () => {
  let start = () => {}
  const { session, join } = await open(() => new Promise((done) => (start = done)))
  session.letsIn(secretOf('mine'), session.newKey())
  const line = join('page=one', secretOf('mine'))
  // `start` is replaced only when the server asks for its services, so the join needs time to get
  // that far. The same wait would show a message that came too early.
  await new Promise((done) => setTimeout(done, 50))
  expect(line.heard).toEqual([])
  start()
  await expect.poll(() => line.heard).toHaveLength(1)
})

test('however many ask for a question, the latest can be answered, and the oldest is forgotten', async () => {
  const { folder } = await open()
  const browsers = new KnownBrowsers(folder)
  const { key, privateKey } = newPair()
  // The key has to be known first, so that a refusal below can only come from the question.
  await browsers.keep(key)
  // One more than are remembered: the first is pushed out, while the second and the last still
  // count.
  const questions = Array.from({ length: 101 }, () => browsers.question())
  const isKnown = (question: string) => {
    const [, , signature] = signed(question, key, privateKey).split(' ')
    return browsers.knows(question, key, signature!)
  }
  expect([
    await isKnown(questions[0]!),
    await isKnown(questions[1]!),
    await isKnown(questions[100]!),
  ]).toEqual([false, true, true])
})

test('our own window, which may ask before it has its key, is turned away only once that is there', async () => {
  const { session, ask } = await open()
  let arrive = () => {}
  session.keyOnItsWay = new Promise((done) => {
    arrive = done
  })
  const answered = vi.fn()
  const refused = ask('/seal', undefined, secretOf('early')).then(answered)
  // A whole round trip after the refusal was asked for; an answer that didn't wait for the key
  // would normally be here by then.
  await ask('/bridge.js')
  expect(answered).not.toHaveBeenCalled()
  arrive()
  await refused
  expect(answered).toHaveBeenCalledWith({ status: 403, said: '' })
})

test('a long text is fetched beside its message, by a page that was let in, until that has it', async () => {
  const { host, session, ask, join } = await open()
  session.letsIn(secretOf('mine'), session.newKey())
  const line = join('page=one', secretOf('mine'))
  await expect.poll(() => line.heard.length).toBe(1)
  // 1.2 million characters, too long to go in the message itself, which names a ticket instead.
  const text = 'a long text '.repeat(100_000)
  host.broadcast('said' as never, { text } as never)
  await expect.poll(() => line.heard[1]?.tickets).toHaveLength(1)
  const [ticket] = line.heard[1]!.tickets as string[]
  expect((await ask(`/text/${ticket}`)).status, 'a stranger').toBe(403)
  expect((await ask(`/text/${ticket}`, undefined, secretOf('mine'))).said === text, 'all of it').toBe(true)
  host.broadcast('said' as never, { text } as never)
  await expect.poll(() => line.heard[2]?.tickets).toHaveLength(1)
  const [next] = line.heard[2]!.tickets as string[]
  // The page confirms the first broadcast only. Its ticket is then gone, while that of the second
  // still works. The test waits for one more message from the host before it tries them.
  line.socket.send(JSON.stringify({ heard: 1 }))
  await expect.poll(() => line.heard.length).toBe(4)
  expect((await ask(`/text/${ticket}`, undefined, secretOf('mine'))).status, 'it has arrived').toBe(404)
  expect((await ask(`/text/${next}`, undefined, secretOf('mine'))).status, 'this one has not').toBe(200)
})

test('whoever calls us by our name gets the page with its bridge; anybody else reads where it is', async () => {
  const { folder, ask, giveKey } = await open()
  writeFileSync(join(folder, 'bridge.js'), 'the bridge')
  writeFileSync(join(folder, 'page.js'), 'its code')
  expect((await ask('/')).said).toContain('<script src="/bridge.js"')
  expect(await ask('/bridge.js')).toEqual({ status: 200, said: 'the bridge' })
  expect(await ask('/page.js')).toEqual({ status: 200, said: 'its code' })
  expect((await ask('/other.js')).status).toBe(404)
  // Its path begins with the whole path of our folder, so comparing the beginnings alone would let
  // it through.
  const neighbour = `${folder}-of-others`
  mkdirSync(neighbour)
  onTestFinished(() => rmSync(neighbour, { recursive: true }))
  writeFileSync(join(neighbour, 'page.js'), 'their code')
  // With `%2f` the whole path is one segment to the URL parser, which therefore doesn't resolve
  // the dots; the server's own check has to stop it.
  for (const up of ['..', '%2e%2e'])
    expect((await ask(`/${up}%2f${basename(neighbour)}%2fpage.js`)).status, 'a folder beside ours').toBe(404)
  giveKey.mockRejectedValue(new Error('The key store is locked.'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect((await ask('/locked')).status).toBe(503)

  const as = (host: string, agent = '') => ask('/', undefined, undefined, { host, 'user-agent': agent })
  // Each has a part that looks like an accepted name, so the match has to cover the whole header.
  for (const name of ['evil.test', 'korrindal.localhost.evil.test', 'localhost.evil.test', 'my-localhost'])
    expect((await as(name)).status, `a foreign name: ${name}`).toBe(421)
  expect((await as('localhost:1')).status, 'a name of this machine').toBe(302)
  expect((await as('localhost:1', 'Version/17.0 Safari/605')).status, 'which Safari has to use').toBe(200)
})
