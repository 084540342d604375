const name = 'korrindal.page'
const gaveWayKey = 'korrindal.gave-way'
/** A page that is reloaded may find its own lock for a moment. */
const patienceMs = 500

/**
 * True for the one page that may work with what this browser keeps: two would write over each other's drafts. When
 * another page asks, it writes what is pending and gives way.
 */
export function isOnlyPage(flush: () => Promise<unknown>): Promise<boolean> {
  const { locks } = navigator
  if (!locks) return Promise.resolve(true)
  const gaveWay = sessionStorage.getItem(gaveWayKey) !== null
  sessionStorage.removeItem(gaveWayKey)
  if (gaveWay) return Promise.resolve(false)

  return new Promise((resolve) => {
    const hold = () => {
      resolve(true)
      new BroadcastChannel(name).onmessage = async () => {
        // What can't be written stays here.
        await flush()
        sessionStorage.setItem(gaveWayKey, '')
        location.reload()
      }
      return new Promise<void>(() => {})
    }
    locks.request(name, { signal: AbortSignal.timeout(patienceMs) }, hold).catch(() => resolve(false))
  })
}

/** Continues here as soon as the other page has given way, or was closed. */
export async function becomeOnlyPage(): Promise<void> {
  new BroadcastChannel(name).postMessage('')
  await navigator.locks.request(name, () => {})
  location.reload()
}
