import type { Protocol } from '../../openapi/operation-protocol'
import { withoutSecrets } from '../../openapi/secrets/without-secrets'
import { splitUrl } from '../../openapi/server-url'

const baseReference = '{{baseUrl}}'
const absoluteUrl = /^\s*(?:https?|wss?):\/\//i
/** This machine, or a host with its port, as one types it in a hurry. */
const bareHost = /^(?:localhost|[\w.-]+:\d+)(?=[:/?#]|$)/i

const withoutTrailingSlash = (text: string): string => text.replace(/\/$/, '')
const httpFromWs = (url: string): string => url.replace(/^ws/i, 'http')
const wsFromHttp = (url: string): string => url.replace(/^http/i, 'ws')

/** What `path` holds below `base`; undefined when it lies elsewhere. */
function pathBelow(path: string, base: string): string | undefined {
  if (path === base) return '/'
  return path.startsWith(`${base}/`) ? path.slice(base.length) : undefined
}

function validBase(base: string): string {
  const text = base.trim()
  const { protocol, username, password } = new URL(text)
  const isHttp = protocol === 'http:' || protocol === 'https:'
  // The parser leaves out an empty query or fragment.
  if (!isHttp || username || password || /[?#]/.test(text)) {
    throw new Error('Enter an HTTP or HTTPS base URL without credentials, query, or fragment.')
  }
  return withoutTrailingSlash(text)
}

/**
 * The absolute URL of `target` on `base`: a path, a text with {{baseUrl}}, or the URL of a request that moves here from
 * `previousBase`. Fails for a base that can't carry requests.
 */
export function joinBaseUrl(target: string, base: string, previousBase?: string): string {
  const start = validBase(base)
  if (target.includes(baseReference)) return target.replaceAll(baseReference, () => start)
  if (target.startsWith('/')) return start + target
  const parts = URL.canParse(target) ? splitUrl(target) : undefined
  if (!parts || (previousBase && !URL.canParse(previousBase))) return `${start}/`
  const left = previousBase && splitUrl(previousBase)
  const leftPath =
    left && new URL(previousBase).origin === new URL(target).origin && withoutTrailingSlash(left.path)
  return start + ((leftPath && pathBelow(parts.path, leftPath)) || parts.path) + parts.suffix
}

/**
 * A base URL as people and programs type it, with its scheme: "localhost:3000" speaks HTTP. Nothing for a text that names
 * no server; fails for one that can't carry requests, lest they go elsewhere.
 */
export function typedBaseUrl(text: string): string | undefined {
  const typed = text.trim()
  if (!typed) return undefined
  // A path alone has no server in it.
  const [, scheme = 'http', rest] = /^(?:([a-z][a-z\d+.-]*):(?!\d)\/*|\/\/)?(.*)$/is.exec(typed)!
  const url = `${scheme}://${rest!.startsWith('/') ? '' : rest}`
  if (!isValidBaseUrl(url))
    throw new Error(`"${withoutSecrets(typed)}" is no base URL. Write one such as "http://localhost:8080".`)
  return validBase(url)
}

/** Whether a base URL may be kept as typed: none at all counts too. */
export function isValidBaseUrl(text: string): boolean {
  if (!text.trim()) return true
  try {
    validBase(text)
    return true
  } catch {
    return false
  }
}

/** Whether the URL names its server itself. */
export const isAbsoluteUrl = (url: string): boolean => absoluteUrl.test(url)

/** The request's URL on another server. One that starts with a variable of the user's own is not ours to move. */
export function rebaseRequestUrl(
  protocol: Protocol,
  url: string,
  newBase: string,
  previousBase = '',
): string {
  const isRelative = !url.trim() || url.startsWith('/') || url.includes(baseReference)
  if (!isRelative && !(URL.canParse(url) && splitUrl(url))) return url
  const isWebSocket = protocol === 'websocket'
  const left = httpFromWs(previousBase.trim())
  const moved = joinBaseUrl(
    isWebSocket ? httpFromWs(url) : url,
    httpFromWs(newBase.trim()),
    // A server's URL may be relative.
    URL.canParse(left) ? left : undefined,
  )
  return isWebSocket ? wsFromHttp(moved) : moved
}

/** The URL as seen from the base, or unchanged when it lies elsewhere. */
export function relativeRequestPath(url: string, base?: string): string {
  if (!base || !URL.canParse(url)) return url
  const baseUrl = /^ws/i.test(url) ? wsFromHttp(base.trim()) : base.trim()
  const from = splitUrl(baseUrl)
  const parts = splitUrl(url)
  if (!from || !parts || !URL.canParse(baseUrl)) return url
  if (new URL(baseUrl).origin !== new URL(url).origin) return url
  const path = pathBelow(parts.path, withoutTrailingSlash(from.path))
  return path === undefined ? url : path + parts.suffix
}

/** The absolute URL of what was typed into the request bar. */
export function resolveRequestUrl(
  text: string | undefined,
  base: string | undefined,
  protocol: Protocol,
): string {
  const typed = text ?? ''
  if (protocol !== 'grpc' && bareHost.test(typed.trim())) {
    return `${protocol === 'websocket' ? 'ws' : 'http'}://${typed.trim()}`
  }
  if (!base) return typed
  if (isAbsoluteUrl(typed)) return typed.trim()
  // An address, not a URL.
  if (protocol === 'grpc') return typed
  const target = typed.trimStart()
  const isRooted = target.startsWith('/') || target.includes(baseReference)
  const url = joinBaseUrl(isRooted ? target : `/${target}`, base)
  return protocol === 'websocket' ? wsFromHttp(url) : url
}
