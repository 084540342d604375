import { bytesOf } from '../base/base64'
import { joinText } from '../base/joined-text'
import { inSteps } from '../base/steps'
import { entranceCookie } from './entrance'
import type { TextRequest } from './fetch-text.worker'
import TextFetcher from './fetch-text.worker?worker&inline'
import { keepEntrance, keyForKnownBrowser } from './known-browser'

export const storageKey = 'korrindal.session'
/** The link with which this tab came, until it is let in: whoever turns it away says why. */
const linkKey = 'korrindal.link'

/** The key of a link stands behind the "#", so that whoever only looks at it does not use it up. */
const keyInAddress = () => /^#enter=([\w-]+)$/.exec(location.hash)?.[1]
const keyOfLink = keyInAddress()
// Followed in a tab that shows this page already, a link loads nothing by itself.
window.addEventListener('popstate', () => keyInAddress() && location.reload())
if (keyOfLink) {
  history.replaceState(null, '', location.pathname)
  sessionStorage.setItem(linkKey, keyOfLink)
}
/** Only our window calls the host without a port. In other browsers any port of the name may have left such a cookie. */
const keyOfWindow = () =>
  location.port ? undefined : new RegExp(`\\b${entranceCookie}=([\\w-]+)`).exec(document.cookie)?.[1]
const entranceKey = keyOfLink ?? keyOfWindow()
// Else a key that is refused would be tried for ever.
// biome-ignore lint/suspicious/noDocumentCookie: the other way to a cookie takes its time
if (entranceKey) document.cookie = `${entranceCookie}=; max-age=0`
const known = () => localStorage.getItem(storageKey) ?? 'none'
const secret = entranceKey ? newSecret() : (sessionStorage.getItem(storageKey) ?? known())
// Until the host answers: a page that is loaded anew meanwhile has no key any more.
sessionStorage.setItem(storageKey, secret)
const authorization = `Bearer ${[secret, entranceKey].filter(Boolean).join(' ')}`

let isRefused = false
async function refused(): Promise<void> {
  if (isRefused) return
  isRefused = true
  sessionStorage.removeItem(storageKey)
  // A link that was used may have been used by this browser, and a window may only now have got its key.
  if (secret !== known() || keyOfWindow()) return location.reload()
  const key = await keyForKnownBrowser()
  if (key) {
    history.replaceState(null, '', `/#enter=${key}`)
    location.reload()
  } else location.replace(`/enter?${sessionStorage.getItem(linkKey) ?? ''}`)
}

/**
 * The key of what the page keeps. Asked for at once, as the page's code reads its storage when it is loaded. Undefined
 * for a page that is not let in, and soon replaced.
 */
export function fetchSeal(): Uint8Array | undefined {
  const request = new XMLHttpRequest()
  request.open('GET', '/seal', false)
  request.setRequestHeader('authorization', authorization)
  try {
    request.send()
  } catch (error) {
    // The line broke: the page that is loaded next needs the link once more.
    if (keyOfLink) history.replaceState(null, '', `#enter=${keyOfLink}`)
    throw error
  }
  if (request.status === 200) {
    return bytesOf(request.responseText)
  }
  if (request.status === 403) void refused()
  else location.replace('/locked')
  return undefined
}

/** This page's own, so that the host knows it again after its line broke. */
export const pageName = newSecret()

/**
 * Opens a socket to the host, which lets in who has a secret that it knows or comes with the key of a link. The secret
 * lies in the storage of this very port, where a cookie would reach every port of the name.
 *
 * @param heard how many messages of the host have come over earlier sockets of this page
 * @param onStranger told when the host no longer knows this page
 */
export function openSocket(heard: number | undefined, onStranger: () => void): WebSocket {
  const protocols = ['korrindal', secret, ...(entranceKey ? [entranceKey] : [])]
  const place = new URLSearchParams({ page: pageName, ...(heard !== undefined && { heard: String(heard) }) })
  const socket = new WebSocket(`${location.origin.replace('http', 'ws')}/bridge?${place}`, protocols)
  const failed = async () => {
    // The browser does not say whether nobody is there, or somebody who refuses.
    const answer = await fetch('/seal', { headers: { authorization } }).catch(() => undefined)
    if (answer?.status !== 403) return
    if (heard === undefined) await refused()
    else onStranger()
  }
  socket.addEventListener('close', failed)
  socket.addEventListener('open', () => {
    socket.removeEventListener('close', failed)
    if (heard !== undefined) return
    for (const key of [storageKey, linkKey]) sessionStorage.removeItem(key)
    localStorage.setItem(storageKey, secret)
    if (entranceKey && location.port) void keepEntrance(authorization)
  })
  return socket
}

/** Once the host has ended, another program may answer at its port. What a page loads late would be that one's code. */
export function takeNoMoreCode(): void {
  const policy = document.createElement('meta')
  policy.httpEquiv = 'content-security-policy'
  policy.content = "script-src 'unsafe-eval'; worker-src blob:"
  document.head.append(policy)
}

/** Texts that the host keeps ready for this page. Taken in and decoded beside it, which then copies them in pieces. */
export async function fetchTexts(tickets: readonly string[]): Promise<string[]> {
  // One for all: to start another takes longer than most texts.
  const worker = new TextFetcher()
  const texts: Promise<string>[] = []
  let pieces: string[] = []
  try {
    const haveArrived = await new Promise<boolean>((done) => {
      worker.onmessage = ({ data }: MessageEvent<string | boolean>) => {
        if (typeof data === 'string') return pieces.push(data)
        if (!data) return done(false)
        texts.push(inSteps(joinText(pieces)))
        pieces = []
        if (texts.length === tickets.length) done(true)
      }
      worker.onerror = () => done(false)
      worker.postMessage({
        urls: tickets.map((ticket) => `${location.origin}/text/${ticket}`),
        secret,
      } satisfies TextRequest)
    })
    if (!haveArrived) throw new Error('A long text has not arrived. Try again.')
    return await Promise.all(texts)
  } finally {
    worker.terminate()
  }
}

function newSecret(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(32))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
