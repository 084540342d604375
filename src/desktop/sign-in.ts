import type { Browser, Protocol } from 'puppeteer-core'
import { onAbort } from '../host/abort-signals'
import { credentialsOf } from '../host/network/choose-proxy'
import type { SignInPage } from '../host/shell'

/**
 * Shows a page of the web in a window of its own, apart from the application's data, until it is sent on to the
 * callback address. Nobody has to listen there: the window ends before it asks. Null when the user closes it.
 */
export async function signIn(
  browser: Browser,
  { url, callback, proxy, over }: SignInPage & { over: Protocol.Browser.Bounds },
  stopped: AbortSignal,
): Promise<string | null> {
  // The application's own pages reach nobody.
  const context = await browser.createBrowserContext({
    proxyServer: proxy ? `${proxy.protocol}//${proxy.host}` : 'direct://',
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
    let isKnown = false
    protocol.on('Fetch.authRequired', async ({ requestId, authChallenge }) => {
      const [username, password] = (proxy && credentialsOf(proxy)?.split(/:(.*)/s)) ?? []
      // Asked twice, it has refused them.
      const answers = authChallenge.source === 'Proxy' && username && !isKnown
      isKnown ||= Boolean(answers)
      const authChallengeResponse = answers
        ? ({ response: 'ProvideCredentials', username, password } as const)
        : ({ response: 'Default' } as const)
      await protocol.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {})
    })
    await protocol.send('Fetch.enable', {
      patterns: [{ resourceType: 'Document' }],
      handleAuthRequests: Boolean(proxy),
    })
    // Not awaited before the arrival: a server that knows the user may answer with nothing but the callback.
    const failed = protocol.send('Page.navigate', { url }).then(({ errorText }) => {
      if (errorText) throw new Error(`The authorization page could not be opened: ${errorText}`)
      return arrived
    })
    return await Promise.race([arrived, failed])
  } finally {
    await context.close().catch(() => {})
  }
}

/** In the middle of another window. */
function centered({ left = 0, top = 0, width = 0, height = 0 }: Protocol.Browser.Bounds) {
  const own = { width: 560, height: 760 }
  const middle = (start: number, length: number, ownLength: number) =>
    Math.max(start, Math.round(start + (length - ownLength) / 2))
  return { ...own, left: middle(left, width, own.width), top: middle(top, height, own.height) }
}
