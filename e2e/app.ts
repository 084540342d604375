import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { needBrowser } from '../scripts/browser.mjs'
import { patienceMs } from './patience'

const root = resolve(import.meta.dirname, '..')

export interface App {
  /** The application's page, in a real window without a screen. */
  page: Page
  browser: Browser
  /** The host's process. */
  process: ChildProcess
  home: string
  /** What the program has printed so far. */
  output(): string
  /** The exit code, once the program has ended. It fails for one that hangs. */
  ended(): Promise<number | null>
  /** Quits as a user would: the page writes first what is pending. Answers the exit code. */
  quit(): Promise<number | null>
  /** Kills host and window at once, as a power cut would. */
  kill(): Promise<void>
}

/** Pages may write for a quarter of a minute, and whatever hangs then is ended after half a one. */
const endsWithinMs = 60_000
/** What has hung once does so in each test: nobody waits so long again. */
let hasHung = false

const homes: string[] = []
process.once('exit', () => {
  for (const home of homes) rmSync(home, { recursive: true, force: true, maxRetries: 3 })
})

/** A data folder that goes when the tests end. */
export function temporaryHome(): string {
  const home = mkdtempSync(join(tmpdir(), 'korrindal-'))
  homes.push(home)
  return home
}

/** Starts the built application (`npm run build`) on its own data folder. */
export async function openApp({
  home = temporaryHome(),
  /** The folder of an installed program; else the built one starts. */
  program = undefined as string | undefined,
  env = {} as Record<string, string>,
} = {}): Promise<App> {
  const portFile = join(home, 'window', 'DevToolsActivePort')
  rmSync(portFile, { force: true })

  // A test that fails, or is ended itself, closes this input; without it the window would stay for ever.
  const endWithTest = `process.stdin.once('end', () => process.kill(process.pid, 'SIGTERM')).resume().unref()`
  const start = program
    ? `import('${pathToFileURL(join(program, 'start.mjs'))}')`
    : `import('${pathToFileURL(join(root, 'build/host/main.js'))}').then(({ start }) => start())`
  const child = spawn(process.execPath, ['-e', `${endWithTest}; ${start}`], {
    env: {
      ...process.env,
      KORRINDAL_HOME: home,
      KORRINDAL_HEADLESS: '1',
      KORRINDAL_BROWSER: needBrowser(),
      // The program talks to its browser over a pipe that nobody else can join, so it opens a port for tests, too.
      KORRINDAL_BROWSER_FLAGS: ['--remote-debugging-port=0', process.env.KORRINDAL_BROWSER_FLAGS ?? []]
        .flat()
        .join(' '),
      SHELL: join(import.meta.dirname, 'plain-shell.sh'),
      ...env,
    },
    stdio: ['pipe', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data))
  const exited = new Promise<number | null>((done) => child.once('exit', done))
  async function ended() {
    let isHanging = false
    const patience = setTimeout(
      () => {
        isHanging = hasHung = true
        child.kill('SIGKILL')
      },
      hasHung ? 5000 : endsWithinMs,
    )
    const code = await exited
    clearTimeout(patience)
    if (isHanging) throw new Error(`The application was to end, and went on:\n${output}`)
    return code
  }

  const browser = await connect(portFile, () => child.exitCode !== null && output)
  const page = await Promise.race([
    applicationPage(browser),
    exited.then(() => Promise.reject(new Error(`The application ended:\n${output}`))),
  ])
  return {
    page,
    browser,
    process: child,
    home,
    output: () => output,
    ended,
    async quit() {
      const { pid } = await processOf(home)
      // A page that a failed test has left elsewhere can't ask for it.
      const isAsked = await page.evaluate(() => window.desktopApi?.close() !== undefined).catch(() => true)
      if (!isAsked) child.kill()
      const code = await ended()
      // The browser still tidies its profile.
      if (pid) await endOf(pid)
      return code
    },
    async kill() {
      const { pid } = await processOf(home)
      child.kill('SIGKILL')
      if (pid) kill(pid)
      await exited
      if (pid) await endOf(pid)
      await browser.disconnect()
    },
  }
}

async function connect(portFile: string, failed: () => string | false): Promise<Browser> {
  for (let attempt = 0; attempt < patienceMs / 50; attempt++) {
    const problem = failed()
    if (problem !== false) throw new Error(`The application did not start:\n${problem}`)
    if (existsSync(portFile)) {
      const [port, path] = readFileSync(portFile, 'utf8').split('\n')
      if (port && path) {
        const browserWSEndpoint = `ws://127.0.0.1:${port}${path}`
        return puppeteer.connect({ browserWSEndpoint, defaultViewport: null, networkEnabled: false })
      }
    }
    await new Promise((done) => setTimeout(done, 50))
  }
  throw new Error("The application's window did not open.")
}

async function applicationPage(browser: Browser): Promise<Page> {
  const target = await browser.waitForTarget(
    (candidate) => candidate.url().startsWith('http://korrindal.localhost'),
    { timeout: patienceMs },
  )
  const page = await target.page()
  if (!page) throw new Error('The window shows no page.')
  page.setDefaultTimeout(patienceMs)
  await page.waitForFunction(() => document.readyState === 'complete' && document.querySelector('#root > *'))
  // As the page does it. What a browser's driver loads anew looks to the window like one that is closed.
  page.reload = async () => {
    await leave(page, () => location.reload())
    return null
  }
  return page
}

/** Waits for another document: the page may still go from one of its own places to the next. */
export async function leave(page: Page, go: () => void): Promise<void> {
  await Promise.all([new Promise((loaded) => page.once('load', loaded)), page.evaluate(go)])
}

/** The browser's own process: the profile's lock names it. */
export async function processOf(home: string): Promise<{ pid?: number }> {
  const { readlink } = await import('node:fs/promises')
  const lock = await readlink(join(home, 'window', 'SingletonLock')).catch(() => '')
  return { pid: Number(lock.split('-').at(-1)) || undefined }
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ')
  } catch {
    return false
  }
}

async function endOf(pid: number): Promise<void> {
  for (let attempt = 0; isAlive(pid) && attempt < 100; attempt++) {
    await new Promise((done) => setTimeout(done, 50))
  }
}

export function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It had ended already.
  }
}
