import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import puppeteer, { type Browser, type CDPSession, type Page, type Protocol } from 'puppeteer-core'
import type { EditingKey, WindowState, ZoomStep } from '../bridge/services/desktop'
import type { SignInPage } from '../host/shell'
import type { BrowserProcess } from './browser-process'
import { chooseFiles, type WantedFiles } from './choose-files'
import { hostname } from './page-server'
import { signIn } from './sign-in'
import { placeAfter, type WindowPlace } from './window-place'
import { zoomAfter, zoomTo } from './window-zoom'

export interface AppWindowOptions {
  place: WindowPlace | undefined
  /** For what the page offers for download. */
  folder: string
  openExternal(url: string): unknown
  /** A file that the page offers for download, with the name it proposes. */
  onDownload(path: string, name: string): unknown
  /** Takes the place of the system's dialog for files. */
  onChooseFiles?(wanted: WantedFiles): Promise<string[] | null>
  /** Resolves once the last words of a page that was closed have arrived. */
  hearOut(): Promise<void>
  /** The user wants to close the window. */
  onCloseAsked(): unknown
  /** The window is gone, by the user's hand or because its browser died. */
  onGone(crashed: boolean): unknown
}

const origin = `http://${hostname}`

/** The window of a browser that has just been started. */
export class AppWindow {
  #closing = false
  #place: WindowPlace | undefined
  #zoom: number
  /** The browser itself draws what was zoomed when it started. */
  readonly #zoomAtStart: number

  private constructor(
    private readonly process: BrowserProcess,
    private readonly browser: Browser,
    private readonly page: Page,
    private readonly protocol: CDPSession,
    place: WindowPlace | undefined,
  ) {
    this.#place = place
    this.#zoom = place?.zoom ?? 1
    this.#zoomAtStart = this.#zoom
  }

  /** Where it is, or was before it closed. */
  get place(): WindowPlace | undefined {
    return this.#place && { ...this.#place, zoom: this.#zoom }
  }

  static async open(process: BrowserProcess, options: AppWindowOptions): Promise<AppWindow> {
    const connected = puppeteer.connect({
      transport: process.transport,
      defaultViewport: null,
      // Else every message of the bridge travels over the pipe once more: megabytes with a large document.
      networkEnabled: false,
    })
    const ended = process.ended.then((reason) => {
      throw new Error(
        `${process.path} did not start (${reason}). Start it by itself to see why, or name another browser in KORRINDAL_BROWSER.`,
      )
    })
    // A lost connection says less than the end that it announces.
    const browser = await Promise.race([connected.catch(() => ended), ended])
    const target = await browser.waitForTarget((candidate) => candidate.type() === 'page')
    const page = (await target.page())!
    const window = new AppWindow(process, browser, page, await page.createCDPSession(), options.place)
    window.#watch(options)
    await window.#keepForeignPagesOut(options.openExternal)
    // Else it asks whether our page may see what "Paste" in a menu is to paste.
    await window.protocol.send('Browser.setPermission', {
      permission: { name: 'clipboard-read' },
      setting: 'granted',
      origin,
    })
    // On its command line the browser takes either a size or this.
    if (options.place?.isMaximized) await window.#setState('maximized')
    if (options.onChooseFiles) await chooseFiles(window.protocol, options.onChooseFiles)
    await window.#catchDownloads(options.folder, options.onDownload)
    return window
  }

  #watch({ hearOut, onCloseAsked, onGone }: AppWindowOptions) {
    let closedByHand = false
    this.page.once('close', async () => {
      closedByHand = true
      // The browser passes on what the page has sent, and may outlive its last window.
      await hearOut()
      await this.browser.close().catch(() => {})
    })
    // The window's X: it stays until everything is written, or the user wants to lose it.
    this.page.on('dialog', async (dialog) => {
      await dialog.dismiss()
      if (dialog.type() === 'beforeunload') onCloseAsked()
    })
    this.browser.once('disconnected', async () => {
      if (this.#closing) return
      await hearOut()
      onGone(!closedByHand)
    })
    // Work is kept, so a page that crashed just starts again. One that can't gets the browser's own sign of trouble.
    let lastCrash = Number.NEGATIVE_INFINITY
    this.page.on('error', () => {
      const startsAgain = performance.now() - lastCrash > 10_000
      lastCrash = performance.now()
      if (startsAgain) void this.protocol.send('Page.reload').catch(() => {})
    })
  }

  /** Links to the web open in the system's browser; the application's page stays. */
  async #keepForeignPagesOut(openExternal: (url: string) => unknown) {
    const { protocol, browser, page } = this
    protocol.on('Page.windowOpen', ({ url }) => {
      if (!url.startsWith(origin)) openExternal(url)
    })
    browser.on('targetcreated', async (target) => {
      // Where the user signs in, other windows may open.
      const isOurs = target.browserContext() === page.browserContext()
      if (!isOurs || target.type() !== 'page' || target === page.target()) return
      const stranger = await target.page()
      // What our page opens has been handed on already.
      const url = target.opener() ? '' : target.url()
      await stranger?.close().catch(() => {})
      if (/^https?:/.test(url)) this.process.openWithoutProfile(url)
    })
    await protocol.send('Page.enable')
    const { frameTree } = await protocol.send('Page.getFrameTree')
    protocol.on('Fetch.requestPaused', async ({ requestId, request, frameId }) => {
      const leaves = frameId === frameTree.frame.id && new URL(request.url).origin !== origin
      if (leaves) {
        openExternal(request.url)
        await protocol.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {})
      } else await protocol.send('Fetch.continueRequest', { requestId }).catch(() => {})
    })
    await protocol.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
  }

  async #catchDownloads(folder: string, onDownload: (path: string, name: string) => unknown) {
    mkdirSync(folder, { recursive: true })
    const control = await this.browser.target().createCDPSession()
    const names = new Map<string, string>()
    control.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename }) =>
      names.set(guid, decodeURIComponent(new URL(url).hash.slice(1)) || suggestedFilename),
    )
    control.on('Browser.downloadProgress', ({ guid, state }) => {
      if (state === 'inProgress') return
      if (state === 'completed') onDownload(join(folder, guid), names.get(guid) ?? 'download')
      names.delete(guid)
    })
    await control.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: folder,
      eventsEnabled: true,
    })
  }

  async #bounds(): Promise<Protocol.Browser.Bounds> {
    const { bounds } = await this.protocol.send('Browser.getWindowForTarget')
    this.#place = placeAfter(this.#place, bounds)
    return bounds
  }

  async state(): Promise<WindowState> {
    const bounds = await this.#bounds()
    return { maximized: bounds.windowState === 'maximized', fullscreen: bounds.windowState === 'fullscreen' }
  }

  async #setState(windowState: Protocol.Browser.WindowState) {
    const { windowId } = await this.protocol.send('Browser.getWindowForTarget')
    await this.protocol.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  }

  minimize = () => this.#setState('minimized')

  async toggleMaximize() {
    const { maximized, fullscreen } = await this.state()
    await this.#setState(maximized || fullscreen ? 'normal' : 'maximized')
  }

  async zoom(step: ZoomStep) {
    this.#zoom = zoomAfter(this.#zoom, step)
    await zoomTo(this.protocol, this.#zoom / this.#zoomAtStart)
  }

  async toggleFullscreen() {
    const { fullscreen } = await this.state()
    if (!fullscreen) return this.#setState('fullscreen')
    await this.#setState('normal')
    if (this.#place?.isMaximized) await this.#setState('maximized')
  }

  async press(key: EditingKey) {
    const { keyboard } = this.page
    await keyboard.down('Control')
    await keyboard.press(key)
    await keyboard.up('Control')
  }

  async focus() {
    const bounds = await this.#bounds()
    if (bounds.windowState === 'minimized') await this.#setState('normal')
    await this.page.bringToFront()
  }

  async signIn(page: SignInPage, stopped: AbortSignal): Promise<string | null> {
    const { identity } = this.process
    return signIn(this.browser, { ...page, identity, over: await this.#bounds() }, stopped)
  }

  /** The real paths of files that the page keeps under a ticket. */
  async filePaths(ticket: string, count: number): Promise<string[]> {
    const paths: string[] = []
    for (let index = 0; index < count; index++) {
      const { result } = await this.protocol.send('Runtime.evaluate', {
        expression: `window.korrindalFiles.get(${JSON.stringify(ticket)})[${index}]`,
      })
      const found = result.objectId
        ? await this.protocol.send('DOM.getFileInfo', { objectId: result.objectId }).catch(() => null)
        : null
      paths.push(found?.path ?? '')
    }
    return paths
  }

  /** Ends the browser the gentle way, so that it writes its local storage. */
  async close(): Promise<void> {
    this.#closing = true
    await Promise.race([this.#bounds().catch(() => {}), pause(500)])
    // A page that hangs would keep its browser, and with it us.
    const impatient = setTimeout(() => this.process.kill(), 5000)
    await this.browser.close().catch(() => {})
    await this.process.ended
    clearTimeout(impatient)
  }
}
