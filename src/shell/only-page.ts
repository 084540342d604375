const name = 'korrindal.page'
/** What this tab was before it was loaded again: "here" for the one that works, "elsewhere" once it gave way. */
const placeKey = 'korrindal.place'
/** The page that is gone may hold its place a little longer, on a busy machine for seconds. */
const ownPlaceMs = 15_000
const foreignPlaceMs = 500
/** Time for another page to write what is pending. One that hangs never gives way. */
const givesWayMs = 20_000

/**
 * True for the one page that may work with what the user has made: two would write over each other. When another page
 * asks, it writes what is pending and gives way.
 */
export async function isOnlyPage(flush: () => Promise<unknown>): Promise<boolean> {
  const place = sessionStorage.getItem(placeKey)
  sessionStorage.removeItem(placeKey)
  if (place === 'elsewhere') return false
  const patienceMs = place === 'here' ? ownPlaceMs : foreignPlaceMs
  const giveWay = async () => {
    // What can't be written stays here.
    await flush()
    sessionStorage.setItem(placeKey, 'elsewhere')
    location.reload()
  }
  // The host knows the pages of all browsers, a browser without a host those that share its storage.
  const host = globalThis.window?.recordsApi
  host?.onGiveWay(giveWay)
  const isGranted = host ? await host.workHere(patienceMs) : await isOnlyPageOfBrowser(patienceMs, giveWay)
  if (isGranted) sessionStorage.setItem(placeKey, 'here')
  return isGranted
}

function isOnlyPageOfBrowser(patienceMs: number, giveWay: () => void): Promise<boolean> {
  const { locks } = navigator
  if (!locks) return Promise.resolve(true)
  return new Promise((resolve) => {
    const hold = () => {
      resolve(true)
      new BroadcastChannel(name).onmessage = giveWay
      return new Promise<void>(() => {})
    }
    const waiting = new AbortController()
    // A browser that refuses the lock for another reason keeps nothing that two pages could write over.
    locks.request(name, { signal: waiting.signal }, hold).catch(() => resolve(!waiting.signal.aborted))
    // One that is still starting may take longer, though nobody else is there.
    const lookAround = async () => {
      const { held = [] } = await locks.query()
      if (held.some((lock) => lock.name === name)) waiting.abort()
    }
    setTimeout(lookAround, patienceMs)
  })
}

/** Continues here as soon as the other page has given way, or was closed; or without its word when it hangs. */
export async function becomeOnlyPage(): Promise<void> {
  if (window.recordsApi) await window.recordsApi.takeOver()
  else {
    const { locks } = navigator
    new BroadcastChannel(name).postMessage('')
    await locks
      .request(name, { signal: AbortSignal.timeout(givesWayMs) }, () => {})
      .catch(() => locks.request(name, { steal: true }, () => {}))
  }
  sessionStorage.setItem(placeKey, 'here')
  location.reload()
}
