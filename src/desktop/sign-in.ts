import type { Browser, Protocol } from 'puppeteer-core'
import { onAbort } from '../host/abort-signals'
import { transportFrom } from '../host/network/transport'
import type { SignInPage } from '../host/shell'
import type { OwnIdentity } from './own-identity'

interface SignInWindow {
  /** The bounds of the application's own window. */
  over: Protocol.Browser.Bounds
  identity: OwnIdentity
}

/**
 * Shows a page of the web in a window of its own, apart from the application's data, until it is sent on to the
 * callback address. Nobody has to listen there: the window ends before it asks. Null when the user closes it.
 */
export async function signIn(
  browser: Browser,
  { url, callback, network, over, identity }: SignInPage & SignInWindow,
  stopped: AbortSignal,
): Promise<string | null> {
  const { openWayOut } = await import('./way-out')
  const wayOut = await openWayOut(transportFrom(network), identity)
  const context = await browser.createBrowserContext({
    proxyServer: wayOut.address,
    proxyBypassList: ['<-loopback>'],
  })
  try {
    const page = await context.newPage({ type: 'window', windowBounds: centered(over) })
    const protocol = await page.createCDPSession()
    const { origin, pathname } = new URL(callback)
    const arrived = new Promise<string | null>((resolve) => {
      onAbort(stopped, () => resolve(null))
      page.once('close', () => resolve(null))
      protocol.on('Fetch.requestPaused', async ({ requestId, request }) => {
        const asked = new URL(request.url)
        if (asked.origin === origin && asked.pathname === pathname)
          return resolve(request.url + (request.urlFragment ?? ''))
        await protocol.send('Fetch.continueRequest', { requestId }).catch(() => {})
      })
    })
    await protocol.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
    // Not awaited before the arrival: a server that knows the user may answer with nothing but the callback.
    const failed = protocol.send('Page.navigate', { url }).then(({ errorText }) => {
      if (errorText)
        throw new Error(`The authorization page could not be opened: ${wayOut.problem() || errorText}`)
      return arrived
    })
    return await Promise.race([arrived, failed])
  } finally {
    await context.close().catch(() => {})
    wayOut.close()
  }
}

/** In the middle of another window. */
function centered({ left = 0, top = 0, width = 0, height = 0 }: Protocol.Browser.Bounds) {
  const own = { width: 560, height: 760 }
  const middle = (start: number, length: number, ownLength: number) =>
    Math.max(start, Math.round(start + (length - ownLength) / 2))
  return { ...own, left: middle(left, width, own.width), top: middle(top, height, own.height) }
}
