import { hostname as machineName } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findBrowser, hasDisplay as findDisplay } from '../../scripts/browser.mjs'
import { claimFolder } from '../../scripts/one-owner.mjs'
import { errorText } from '../base/error-text'
import { dataFolder } from '../host/data-folder'
import { Host } from '../host/host'
import { keepSecretsOutOfLog } from '../host/open-log'
import { openExternal, openWithSystem, revealInFileManager } from '../host/system'
import { systemLanguage } from '../host/system-language'
import { thisUser } from '../host/this-user'
import type { AppWindow, AppWindowOptions } from './app-window'
import { startBrowser } from './browser-process'
import { hasDialogForFiles } from './choose-files'
import { KnownBrowsers } from './known-browsers'
import { keepPort, portsOf } from './loopback-port'
import { hostname, type PageServer, type PageServerOptions, servePage } from './page-server'
import { createQuit } from './quit'
import { saveDownload } from './save-download'
import { Session } from './session'
import { writeTaskbarEntry } from './taskbar-entry'
import { keepPlace, readPlace } from './window-place'

/** More than the pages, the window's browser and the services take in turn. */
const longestEndMs = 30_000

const built = join(dirname(fileURLToPath(import.meta.url)), '..')

/** Starts the host and shows its window; without a display it prints a link instead. */
export async function start({ develop }: Pick<PageServerOptions, 'develop'> = {}): Promise<void> {
  keepSecretsOutOfLog()
  const folder = dataFolder()
  const headless = process.env.KORRINDAL_HEADLESS === '1'
  const hasDisplay = findDisplay()
  const language = systemLanguage()
  const session = new Session()
  let server: PageServer | undefined
  let window: Promise<AppWindow> | undefined

  const invitation = () => `Open Korrindal in a browser on this machine (the link works once):
  http://${hostname}:${server?.port}/#enter=${session.newKey()}
Where Safari does not find that name, write localhost in its place.

From another machine, run this there first. The same link then works in its browser, and nobody else can use it:
  ssh -L ${server?.port}:127.0.0.1:${server?.port} ${thisUser()?.username ?? 'you'}@${machineName()}`

  // Settings, documents and drafts have one owner, so a second start only wakes the first.
  const instance = await claimFolder(folder, async () => {
    if (!hasDisplay) return invitation()
    // Not awaited: who starts second takes over when the answer takes long.
    void window?.then((opened) => opened.focus())
    return 'Korrindal is already running; its window is in front now.'
  }).catch((error: unknown) => {
    console.error(`Korrindal keeps your work in ${folder} and can't write there: ${errorText(error)}`)
    process.exit(1)
  })
  if (!instance.first) {
    console.log(instance.said)
    return
  }

  /** Without a display the user's browser is on another machine, and where there is one it may not open. */
  const openInBrowser = async (url: string) => {
    if (hasDisplay && (await openExternal(url))) return true
    host.broadcast('shell:show-address', { url })
    return host.windows.length > 0
  }
  const host: Host = new Host(folder, {
    openExternal: openInBrowser,
    openPath: openWithSystem,
    revealPath: revealInFileManager,
    windowState: async () => (await (await window)?.state()) ?? { maximized: false, fullscreen: false },
    minimize: async () => (await window)?.minimize(),
    toggleMaximize: async () => (await window)?.toggleMaximize(),
    toggleFullscreen: async () => (await window)?.toggleFullscreen(),
    zoom: async (step) => (await window)?.zoom(step),
    press: async (key) => (await window)?.press(key),
    close: () => quit(),
    async signIn(page, stopped) {
      if (!window) throw new Error('There is no window to sign in with. Authorize in the system browser.')
      return (await window).signIn(page, stopped)
    },
    filePaths: async (ticket, count) =>
      (await (await window)?.filePaths(ticket, count)) ?? Array(count).fill(''),
  })

  let serving: Promise<void> | undefined
  /** Their code loads while the browser starts. */
  const services = () => (serving ??= import('../host/services').then(({ serveAll }) => serveAll(host)))

  let ending: Promise<void> | undefined
  const end = (code = 0) => {
    // Whatever hangs, a program without a window must not hold the folder against the next one.
    if (!ending) setTimeout(() => process.exit(code), longestEndMs).unref()
    ending ??= (async () => {
      // What the pages have asked for must be done first.
      await host.settle()
      const shown = await window?.catch(() => undefined)
      await shown?.close()
      if (shown?.place) await keepPlace(folder, shown.place)
      await host.shutdown()
      await server?.close()
      instance.release()
    })().finally(() => process.exit(code))
    return ending
  }
  const quit = createQuit(host, end)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.on(signal, () => void quit({ insists: true }))

  // One failed task, of whatever service, must not end the work of all others.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, (error: unknown) => console.error('[host] something went wrong unexpectedly:', error))
  }

  try {
    const place = await readPlace(folder)
    server = await servePage({
      host,
      services,
      session,
      browsers: hasDisplay ? undefined : new KnownBrowsers(folder),
      sealKey: async () => (await (await import('../host/vault')).openVault(folder)).keyFor('page'),
      pageFolder: join(built, 'page'),
      bridgeFolder: join(built, 'window'),
      // Lets the page store conversations one by one and register what to write before the program ends.
      flags: [
        '--korrindal-chat-storage-v2',
        ...(hasDisplay ? ['--korrindal-own-window'] : []),
        ...(develop ? ['--korrindal-develop'] : []),
        ...(hasDisplay && language ? [`--korrindal-language=${language}`] : []),
        ...(hasDisplay && place?.zoom ? [`--korrindal-zoom=${place.zoom}`] : []),
      ],
      // Any port does for the window, but it has to be free on both loopback addresses.
      ports: hasDisplay ? [0, 0, 0] : await portsOf(folder),
      develop,
    })
    if (!hasDisplay) {
      await services()
      await keepPort(folder, server.port)
      console.log(`There is no display here. ${invitation()}`)
      console.log('Press Ctrl+C to stop Korrindal; start it a second time for another link.')
      return
    }
    const browserPath = findBrowser()
    if (!browserPath)
      throw new Error(
        'There is no Chromium, Chrome, Edge or Brave on this machine. Install one, or name yours in KORRINDAL_BROWSER.',
      )
    const browser = startBrowser({
      path: browserPath,
      folder,
      address: `http://${hostname}/`,
      port: server.port,
      key: session.newKey(),
      headless,
      place,
      develop: develop !== undefined,
    })
    session.keyOnItsWay = browser.then(({ hasKey }) => hasKey)
    const options: AppWindowOptions = {
      place,
      folder: join(folder, 'downloads'),
      openExternal: openInBrowser,
      onDownload: (path, name) => saveDownload(host, path, name),
      // Tests choose files themselves.
      onChooseFiles:
        headless || hasDialogForFiles()
          ? undefined
          : async ({ multiple, extensions }) => {
              const filters = extensions.length > 0 ? [{ name: '', extensions }] : []
              const [caller] = host.windows
              return caller
                ? host.ask(caller, { kind: 'open-files', title: 'fileChooser.open', filters, multiple })
                : null
            },
      hearOut: () => host.hearOut(),
      onCloseAsked: () => void quit(),
      onGone: (crashed) => {
        if (crashed)
          console.error("The window's browser has stopped. Your work is kept; start Korrindal again.")
        void end(crashed ? 1 : 0)
      },
    }
    // What drives the window is loaded while the browser starts.
    const loading = import('./app-window')
    window = browser.then(async (started) => (await loading).AppWindow.open(started, options))
    await Promise.all([window, services()])
    if (process.platform === 'linux' && !headless)
      await writeTaskbarEntry().catch((error: unknown) =>
        console.warn('[window] no icon for taskbars:', errorText(error)),
      )
  } catch (error) {
    console.error(`Korrindal could not be opened: ${errorText(error)}`)
    await end(1)
  }
}
