import { joinText } from '../base/joined-text'
import { inSteps } from '../base/steps'
import type { TextRequest } from './fetch-text.worker'
import TextFetcher from './fetch-text.worker?worker&inline'

const storageKey = 'korrindal.session'

/**
 * Opens the socket to the host, which lets in who has a secret that it knows or comes with the key of a link. The
 * secret lies in the storage of this very port, where a cookie would reach every port of the name; and the key stands
 * behind the "#", so that whoever only looks at the link does not use it up.
 */
export function openSocket(): WebSocket {
  const key = /^#enter=([\w-]+)$/.exec(location.hash)?.[1]
  if (key) history.replaceState(null, '', location.pathname)
  const known = () => localStorage.getItem(storageKey) ?? 'none'
  const secret = key ? newSecret() : (sessionStorage.getItem(storageKey) ?? known())
  // Until the host answers: a page that is loaded anew meanwhile has no key any more.
  sessionStorage.setItem(storageKey, secret)
  const protocols = ['korrindal', secret, ...(key ? [key] : [])]
  const socket = new WebSocket(`${location.origin.replace('http', 'ws')}/bridge`, protocols)
  const refused = () => {
    sessionStorage.removeItem(storageKey)
    // A link that was used may have been used by this browser.
    if (secret !== known()) location.reload()
    else location.replace('/enter')
  }
  socket.addEventListener('close', refused)
  socket.addEventListener('open', () => {
    socket.removeEventListener('close', refused)
    sessionStorage.removeItem(storageKey)
    localStorage.setItem(storageKey, secret)
  })
  return socket
}

/** A text that the host keeps ready for this page. Taken in and decoded beside it, which then copies it in pieces. */
export async function fetchText(ticket: string): Promise<string> {
  const worker = new TextFetcher()
  const pieces: string[] = []
  try {
    const hasArrived = await new Promise<boolean>((done) => {
      worker.onmessage = ({ data }: MessageEvent<string | boolean>) => {
        if (typeof data === 'string') pieces.push(data)
        else done(data)
      }
      worker.onerror = () => done(false)
      worker.postMessage({
        url: `${location.origin}/text/${ticket}`,
        secret: localStorage.getItem(storageKey),
      } satisfies TextRequest)
    })
    if (!hasArrived) throw new Error('A long text has not arrived. Try again.')
    return await inSteps(joinText(pieces))
  } finally {
    worker.terminate()
  }
}

const newSecret = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(32)), (byte) => byte.toString(16).padStart(2, '0')).join(
    '',
  )
