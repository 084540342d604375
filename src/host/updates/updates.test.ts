/*
 * Runs the updater against a local HTTP server and a program folder inside a temporary home, so
 * feeds, packages and installed versions are real files that a test can alter. The home also
 * serves as the updater's data folder, which is why a second `startUpdater` in the same test acts
 * as a restart: it reads the choices that the first one left. `publish` fills the feed, and
 * `installed` shows which version would run next. A download goes on after its call has returned,
 * so tests wait for its end through the announced `states`. A few tests call `addVersion` and
 * `isNewer` directly.
 */
import { spawnSync } from 'node:child_process'
import { generateKeyPairSync, randomBytes } from 'node:crypto'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { release } from '../../../scripts/release.mjs'
import { tar } from '../../../scripts/tar.mjs'
import type { UpdateState } from '../../bridge/services/auto-update'
import { isNewer } from './feed'
import { addVersion } from './package'
import { Updater } from './updater'

const keys = generateKeyPairSync('ed25519')
/**
 * No updater here gets the public half of this pair, so what it signs must be refused as
 * `not_genuine`.
 */
const strangers = generateKeyPairSync('ed25519')
const publicKey = keys.publicKey.export({ type: 'spki', format: 'pem' }) as string

let home: string
let feed: string
let program: string
let server: Server
/**
 * Shared by the updaters that one test starts, so after a restart the last entry may come from
 * either of them.
 */
let states: UpdateState[]
/** Holds back the end of a package until it is called. */
let slow: ((response: ServerResponse, content: Buffer) => void) | undefined

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'updates-'))
  feed = join(home, 'feed')
  program = join(home, 'program')
  states = []
  slow = undefined
  // `installed` returns this `old` for as long as no update has been put in place.
  install(program, '1.9.0', 'old')
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  server = createServer((request, response) => {
    try {
      // Read anew for each request, so a package or feed that a test changes is served changed at
      // once.
      const content = readFileSync(join(home, request.url!))
      if (slow && request.url!.endsWith('.tgz')) slow(response, content)
      else response.end(content)
    } catch {
      // Until a test publishes something there is no feed file, and the updater meets this 404.
      response.writeHead(404).end()
    }
  })
  // Port 0 lets the system pick a free one; `startUpdater` can read its number only once the
  // server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
})

afterEach(() => {
  // A response that `slow` never ends would otherwise keep its connection, and with it the server,
  // open.
  server.closeAllConnections()
  server.close()
  rmSync(home, { recursive: true })
  vi.restoreAllMocks()
})

/** What a release puts into a folder. */
function install(folder: string, version: string, content: string) {
  mkdirSync(join(folder, 'versions', version), { recursive: true })
  writeFileSync(join(folder, 'versions', version, 'main.js'), content)
  writeFileSync(join(folder, 'versions/current'), version)
}

/** What the next start runs. */
const installed = () => {
  // `current` holds the bare name of a version folder: `1.9.0` leads to `versions/1.9.0/main.js`.
  const versions = join(program, 'versions')
  return readFileSync(join(versions, readFileSync(join(versions, 'current'), 'utf8'), 'main.js'), 'utf8')
}

/**
 * Emptied first, so that `next` holds this one version. Tests that forge a feed build on the
 * returned record, whose `file` names the package in the feed folder.
 */
function publish(version: string, key = keys.privateKey, channel = 'stable') {
  const next = join(home, 'next')
  rmSync(next, { recursive: true, force: true })
  install(next, version, `version ${version}`)
  return release({ program: next, feed, version, key, channel, notes: `What is new in ${version}` })
}

async function startUpdater() {
  const updater = new Updater({
    currentVersion: '1.9.0',
    folder: home,
    source: {
      feed: `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed`,
      publicKey,
      folder: program,
      running: '1.9.0',
    },
    // The updater builds a new object for each announcement, so earlier entries keep what they
    // said.
    announce: (state) => states.push(state),
  })
  await updater.start()
  return updater
}
const reached = (status: UpdateState['status']) => expect.poll(() => states.at(-1)?.status).toBe(status)

test('a newer version is found, downloaded with growing progress, and installed', async () => {
  // Compared as text, 1.10.0 would come before 1.9.0; it is on offer only because the parts count
  // as numbers.
  publish('1.10.0')
  const updater = await startUpdater()
  expect(await updater.check()).toMatchObject({
    status: 'available',
    version: '1.10.0',
    releaseNotes: 'What is new in 1.10.0',
  })
  expect(updater.download().status).toBe('downloading')
  await reached('ready')
  // A change of channel drops an offered release, but not one that is `ready`.
  expect((await updater.choose({ channel: 'beta' })).status, 'what is there stays').toBe('ready')
  await updater.install()
  expect(installed()).toBe('version 1.10.0')
  // The one that ran stays until nobody uses it.
  expect(readdirSync(join(program, 'versions')).sort()).toEqual(['1.10.0', '1.9.0', 'current'])
})

test('a download can be stopped and started again', async () => {
  publish('1.10.0')
  const updater = await startUpdater()
  await updater.check()
  // Sends 100 bytes and never ends the response, so the download hangs at a known point.
  slow = (response, content) => response.write(content.subarray(0, 100))
  updater.download()
  await expect.poll(() => updater.state.progress?.transferred).toBe(100)
  // `cancel` waits until the job has removed its partial file. The release stays on offer, so the
  // next `download` needs no new check.
  expect((await updater.cancel()).status).toBe('available')
  expect(readdirSync(join(home, 'updates'))).toEqual([])

  slow = undefined
  updater.download()
  await reached('ready')
})

test.each([
  ['signed by a stranger', 'not_genuine', () => publish('1.10.0', strangers.privateKey)],
  [
    'changed after it was signed',
    'damaged',
    () => {
      const { file } = publish('1.10.0')
      const content = readFileSync(join(feed, file))
      // Flipping one bit keeps the length, so the size still fits and only the content gives the
      // change away.
      content[content.length - 1]! ^= 1
      writeFileSync(join(feed, file), content)
    },
  ],
  [
    'an old one under a new name',
    'not_genuine',
    () => {
      // The package itself is intact and signed with the right key; only the version that the feed
      // claims for it is false.
      const old = publish('1.8.0')
      writeFileSync(join(feed, 'stable.json'), JSON.stringify({ ...old, version: '1.10.0' }))
    },
  ],
])('a package %s is refused and removed', async (_, code, forge) => {
  forge()
  const updater = await startUpdater()
  await updater.check()
  updater.download()
  await reached('error')
  // A damaged package may arrive whole the next time; one that is not genuine is not worth another
  // try.
  expect(updater.state.error).toEqual({ code, retryable: code === 'damaged' })
  expect(readdirSync(join(home, 'updates'))).toEqual([])
  await updater.install()
  expect(installed()).toBe('old')
})

test('a package that is larger than announced fills no disk', async () => {
  const release = publish('1.10.0')
  // The code `download_failed` shows that the transfer itself gave up, before `faultOf` was asked
  // about a finished file.
  writeFileSync(join(feed, 'stable.json'), JSON.stringify({ ...release, size: 10 }))
  const updater = await startUpdater()
  await updater.check()
  updater.download()
  await reached('error')
  expect(updater.state.error?.code).toBe('download_failed')
})

test('two runs of the program may install the same version', async () => {
  const { file } = publish('1.10.0')
  // The second round finds the version's folder already there and must neither fail nor spoil it.
  for (const _ of [1, 2]) await addVersion(program, '1.10.0', join(feed, file))
  expect(installed()).toBe('version 1.10.0')

  // What breaks off halfway leaves them as they are.
  install(join(home, 'next'), '1.11.0', randomBytes(100_000).toString('base64'))
  const broken = join(home, 'broken.tgz')
  const pack = (...parts: string[]) =>
    spawnSync(tar, ['-czf', broken, '-C', home, ...parts.map((part) => `next/versions/${part}`)])
  for (const spoil of [
    () => pack('current'),
    () => {
      // `current` is packed first, so it can be unpacked before the cut is reached and must still
      // not take effect. The random content hardly shrinks below 100,000 bytes, so cutting at
      // 50,000 hits the middle of `main.js`.
      pack('current', '1.11.0')
      truncateSync(broken, 50_000)
    },
  ]) {
    spoil()
    await expect(addVersion(program, '1.11.0', broken)).rejects.toThrow()
    expect(installed()).toBe('version 1.10.0')
  }
})

test('a package that was exchanged on the disk is not installed', async () => {
  publish('1.10.0')
  const updater = await startUpdater()
  await updater.check()
  updater.download()
  await reached('ready')
  const [file] = readdirSync(join(home, 'updates'))
  // The status is `ready` by now, so only the second look in `install` can notice this.
  writeFileSync(join(home, 'updates', file!), 'something else')
  expect((await updater.install()).error?.code).toBe('damaged')
  expect(installed()).toBe('old')
})

test('an update that has no room is told at once, and at the next start if nobody was there', async () => {
  publish('1.10.0')
  const updater = await startUpdater()
  await updater.check()
  updater.download()
  await reached('ready')
  // Not even root can write over a folder.
  const current = join(program, 'versions/current')
  // With a folder in place of the file, `addVersion` fails. `end` then writes the version down as
  // `notInstalled`, and the lines after it restore the program for the next start.
  rmSync(current)
  mkdirSync(current)
  await updater.end()
  rmSync(current, { recursive: true })
  writeFileSync(current, '1.9.0')

  const next = await startUpdater()
  expect(next.state.error?.code).toBe('install_failed')
  // An error does not block a new check; only `ready` or work under way does.
  expect((await next.check()).status).toBe('available')
  // The start before has cleared `notInstalled`, so the failure is told once.
  expect((await startUpdater()).state.error).toBeUndefined()
})

test('a version stays as long as it may be in use, and leads agents on afterwards', async () => {
  const versions = join(program, 'versions')
  for (const version of ['1.7.0', '1.8.0', '1.10.0'])
    mkdirSync(join(versions, version, 'host'), { recursive: true })
  const longAgo = new Date(Date.now() - 15 * 24 * 3_600_000)
  // 1.7.0 and 1.10.0 are equally old, so 1.10.0 can stay only because `current` names it. 1.8.0
  // keeps its fresh time and stays for that reason.
  for (const version of ['1.7.0', '1.10.0']) utimesSync(join(versions, version), longAgo, longAgo)
  // The line break at the end must not hide which version is meant.
  writeFileSync(join(versions, 'current'), '1.10.0\n')
  await startUpdater()
  expect(readdirSync(join(versions, '1.10.0')), 'what the next start takes').toEqual(['host'])
  expect(readdirSync(join(versions, '1.7.0'))).toEqual(['dev-mcp'])
  expect(readdirSync(join(versions, '1.8.0'))).toEqual(['host'])
  // What is left of 1.7.0 runs this file of the program folder, so a path into the removed version
  // still works.
  writeFileSync(join(program, 'agents.mjs'), 'console.log("current")')
  const { stdout } = spawnSync(process.execPath, [join(versions, '1.7.0/dev-mcp/main.js')])
  expect(String(stdout)).toBe('current\n')
})

test('a feed that cannot be reached is an error that a later check mends', async () => {
  const updater = await startUpdater()
  expect(await updater.check()).toMatchObject({
    status: 'error',
    error: { code: 'feed_unavailable', retryable: true },
  })
  // The feed answers now, but 1.9.0 is the version that runs, so nothing is offered.
  publish('1.9.0')
  expect((await updater.check()).status).toBe('idle')
})

test('choices survive: a skipped version is not offered again, the next one is', async () => {
  publish('1.10.0', keys.privateKey, 'beta')
  const updater = await startUpdater()
  expect((await updater.choose({ channel: 'beta' })).settings.channel).toBe('beta')
  expect((await updater.check()).status).toBe('available')
  await updater.choose({ channel: 'stable' })
  // The change of channel has dropped the release, so `download` finds none and returns the state
  // unchanged.
  expect(updater.download(), 'who goes back gets no beta').toMatchObject({ status: 'idle' })
  await updater.choose({ channel: 'beta' })
  await updater.check()
  expect((await updater.choose({ skipped: '1.10.0' })).status).toBe('idle')

  // Reads the channel and the skipped version from `updates.json`; without the latter 1.10.0 would
  // be on offer again.
  const restarted = await startUpdater()
  expect((await restarted.check()).status).toBe('idle')
  publish('1.10.1', keys.privateKey, 'beta')
  await restarted.choose({ autoDownloadEnabled: true })
  // With automatic downloads on, `check` starts the download itself and returns before it ends.
  await restarted.check()
  await reached('ready')
})

test('a program without a feed says that it cannot update itself', async () => {
  // Without a source `start` returns early, and the first stage, `unsupported`, stays.
  const updater = new Updater({ currentVersion: '1.9.0', folder: home, announce: () => {} })
  await updater.start()
  expect((await updater.check()).status).toBe('unsupported')
})

// Covers numeric order (beta.10 after beta.9) and a finished version ranking above its own betas.
test.each([
  ['1.10.0', '1.9.9', true],
  ['1.9.0', '1.9.0', false],
  ['1.8.9', '1.9.0', false],
  ['2.0.0-beta.2', '1.9.0', true],
  ['2.0.0-beta.10', '2.0.0-beta.9', true],
  ['2.0.0', '2.0.0-beta.9', true],
  ['2.0.0-beta.1', '2.0.0', false],
])('%s newer than %s: %s', (version, than, newer) => {
  expect(isNewer(version, than)).toBe(newer)
})
