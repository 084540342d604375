import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Duplex } from 'node:stream'
import type { ConnectionTransport } from 'puppeteer-core'
import { entranceCookie } from '../bridge/entrance'
import { newIdentity } from './own-identity'
import { isClaimed, profileFolders } from './profile-folder'
import { writePreferences } from './profile-preferences'
import { inUtf8 } from './utf8-locale'
import { placing, type WindowPlace } from './window-place'

interface BrowserOptions {
  path: string
  /** The folder of its profile: local storage is user data. */
  profile: string
  /** Where the page lies, and the port that serves it. */
  address: string
  port: number
  /** Lets the window in. On the command line other users of the machine would see it. */
  key: string
  headless: boolean
  /** Where the window was the last time. */
  place?: WindowPlace
  /** Whoever works on the page needs the browser's tools. */
  develop: boolean
}

const unwantedFeatures = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  // The browser would compile our page's code anew at each start.
  'BackgroundResourceFetch',
  // A preview needs no process of its own.
  'IsolateSandboxedIframes',
]

/** No address in the corner over a link, no list of tasks, no search and no tools of a browser's. */
const asApplication = ['--force-app-mode', '--app-id=']

const flags = [
  // Without it a bar across the window warns of the rule that leads our name to our port.
  '--test-type',
  '--class=korrindal',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  // Local storage then reaches the disk within a second.
  '--enable-aggressive-domstorage-flushing',
  `--disable-features=${unwantedFeatures}`,
  '--allow-pre-commit-input',
  '--disable-ipc-flooding-protection',
  '--force-color-profile=srgb',
  // Work goes on while the window is hidden.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-hang-monitor',
  // In an administrator's terminal on Windows it would start itself anew, and our pipe would lead nowhere.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // What only a browser needs.
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-extensions-with-background-pages',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-popup-blocking',
  '--disable-prompt-on-repost',
  '--disable-quic',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--metrics-recording-only',
  // No question about the system's key store: there are no passwords to keep.
  '--password-store=basic',
  '--use-mock-keychain',
  // The shared memory of many containers is too small.
  '--disable-dev-shm-usage',
]

/**
 * Nothing leaves by itself: a browser asks its maker's servers for updates, variations and the time, with what it knows of
 * the machine. What is wanted of the network the host asks for; only this machine is reached past a proxy.
 */
const nowhere = 'nowhere.invalid'

/** After that a browser obeys nobody: a company can forbid it to. */
const longestSilenceMs = 30_000

/** An installed Chromium-family browser in app mode, which obeys whoever holds its pipe: nobody but us. */
export class BrowserProcess {
  readonly transport: ConnectionTransport
  /** Resolves once the page finds its key. */
  readonly hasKey: Promise<void>
  /** Resolves with the reason. */
  readonly ended: Promise<string>
  readonly path: string
  /** Of servers of ours that this browser is led to. */
  readonly identity = newIdentity()
  readonly #child: ChildProcess

  constructor({ path, profile, address, port, key, headless, place, develop }: BrowserOptions) {
    this.path = path
    writePreferences(profile, place?.zoom)
    const args = [
      ...flags,
      `--app=${address}`,
      `--host-resolver-rules=MAP *.localhost 127.0.0.1:${port}, MAP ${nowhere} ~NOTFOUND`,
      `--proxy-server=http://${nowhere}`,
      `--ignore-certificate-errors-spki-list=${this.identity.fingerprint}`,
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      ...(headless ? ['--headless=new', '--hide-scrollbars', '--mute-audio', '--window-size=1280,800'] : []),
      ...(headless ? [] : placing(place)),
      ...(develop ? [] : asApplication),
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...(process.env.KORRINDAL_BROWSER_FLAGS?.split(' ') ?? []),
    ]
    const child = spawn(path, args, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: inUtf8(process.env),
      // Ctrl+C in a terminal is for us: the page still has to write.
      detached: process.platform !== 'win32',
    })
    this.#child = child
    let found = () => {}
    this.hasKey = new Promise((resolve) => {
      found = resolve
    })
    this.transport = overPipe(child.stdio[3] as Duplex, child.stdio[4] as Duplex, found)
    const cookies = [{ name: entranceCookie, value: key, url: address, sameSite: 'Strict' }]
    this.transport.send(JSON.stringify({ id: ownId, method: 'Storage.setCookies', params: { cookies } }))
    const kill = () => this.kill()
    let isMute = false
    const impatient = setTimeout(() => {
      isMute = true
      kill()
    }, longestSilenceMs)
    void this.hasKey.then(() => clearTimeout(impatient))
    this.ended = once(child, 'exit').then(
      ([code, signal]) => (isMute ? 'it does not answer' : `it ended with ${signal ?? `code ${code}`}`),
      (error: Error) => error.message,
    )
    process.once('exit', kill)
    void this.ended.then(() => process.off('exit', kill))
  }

  /**
   * Opens an address in the user's own windows of this browser. A Mac hands links of other programs to any instance that
   * runs, and so to ours.
   */
  openWithoutProfile(url: string): void {
    spawn(this.path, [url], { detached: true, stdio: 'ignore' })
      .on('error', () => {})
      .unref()
  }

  kill(): void {
    this.#child.kill('SIGKILL')
  }
}

/** Starts the browser where it can keep its profile. */
export async function startBrowser({
  folder,
  ...options
}: Omit<BrowserOptions, 'profile'> & { folder: string }): Promise<BrowserProcess> {
  const profiles = profileFolders(folder)
  while (true) {
    const profile = profiles.shift()!
    const since = Date.now()
    const browser = new BrowserProcess({ ...options, profile })
    await Promise.race([browser.hasKey, browser.ended])
    // The last one says by itself why it does not start.
    if (isClaimed(profile, since) || profiles.length === 0) return browser
    browser.kill()
    await browser.ended
  }
}

/** Of our own first message. Who drives the browser later counts up from one. */
const ownId = -1

/** Each message ends with a zero byte. */
function overPipe(to: Duplex, from: Duplex, onOwnAnswer: () => void): ConnectionTransport {
  const transport: ConnectionTransport = {
    send: (message) => void to.write(`${message}\0`),
    close: () => to.destroy(),
  }
  let begun = ''
  from.setEncoding('utf8').on('data', (text: string) => {
    const messages = text.split('\0')
    messages[0] = begun + messages[0]
    begun = messages.pop()!
    for (const message of messages) {
      if (message.startsWith(`{"id":${ownId},`)) onOwnAnswer()
      else transport.onmessage?.(message)
    }
  })
  from.on('close', () => transport.onclose?.())
  // The end is told by the process.
  for (const end of [to, from]) end.on('error', () => {})
  return transport
}
