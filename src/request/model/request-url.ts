import { fillBraces, findBraces, hasBraces, namesInBraces, type ValueFor } from '../../base/names-in-braces'
import type { Protocol } from '../../openapi/operation-protocol'
import { withoutSecrets } from '../../openapi/secrets/without-secrets'
import { splitUrl } from '../../openapi/server-url'

/**
 * The text with the base in place of {{baseUrl}}; undefined when it has none. "{{baseUrl}}pets" was typed for a base that
 * ends with a slash.
 */
const withBase = (text: string, base: string): string | undefined =>
  namesInBraces(text).includes('baseUrl')
    ? fillBraces(text.replace(/(?<=\{\{\s*baseUrl\s*\}\})(?=\w)/g, '/'), (name) =>
        name === 'baseUrl' ? base : undefined,
      )
    : undefined

const absoluteUrl = /^\s*(?:https?|wss?):\/\//i
/** This machine, or a host with its port, as one types it in a hurry. */
const bareHost = /^(?:localhost|[\w.-]+:\d+)(?=[:/?#]|$)/i
/** "api.example.com/v1". Without a slash behind it, "pets.json" may as well be a path. */
const publicHost = /^(?:[a-z\d-]+\.)+[a-z]{2,}(?=\/)/i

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
  const filled = withBase(target, start)
  if (filled !== undefined) return filled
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
  const isRelative = !url.trim() || url.startsWith('/') || withBase(url, '') !== undefined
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

/** The URL of a request whose operation has got another path. One that leads elsewhere is the user's own. */
export function withMovedPath(url: string, from: string, to: string): string {
  const [, path = '', rest = ''] = /^([^?#]*)(.*)$/s.exec(url)!
  return path.endsWith(from) ? path.slice(0, -from.length) + to + rest : url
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

/** With a scheme where somebody has left it out in a hurry: "localhost:3000" speaks HTTP, and the world HTTPS. */
export function withScheme(url: string, protocol: Protocol): string {
  const isPublic = publicHost.test(url)
  if (protocol === 'grpc' || !(isPublic || bareHost.test(url))) return url
  return `${protocol === 'websocket' ? 'ws' : 'http'}${isPublic ? 's' : ''}://${url}`
}

/**
 * Whether the text begins with a variable that stands for a whole server. One that nobody has defined yet is taken for
 * one: "{{api-url}}/pets" is what other clients write.
 */
function beginsWithServer(text: string, valueFor: ValueFor): boolean {
  const [first] = findBraces(text)
  if (first?.from !== 0 || first.name === 'baseUrl') return false
  const value = valueFor(first.name)
  if (value === undefined || hasBraces(value)) return true
  const filled = value + text.slice(first.to)
  return isAbsoluteUrl(filled) || bareHost.test(filled) || publicHost.test(filled)
}

/** The absolute URL of what was typed into the request bar; one that begins with a variable stays as typed. */
export function resolveRequestUrl(
  text: string | undefined,
  base: string | undefined,
  protocol: Protocol,
  valueFor: ValueFor = () => undefined,
): string {
  const typed = text ?? ''
  const complete = withScheme(typed.trim(), protocol)
  if (complete !== typed.trim()) return complete
  if (!base) return typed
  if (isAbsoluteUrl(typed) || beginsWithServer(typed.trim(), valueFor)) return typed.trim()
  // An address, not a URL.
  if (protocol === 'grpc') return typed
  const target = typed.trimStart()
  const isRooted = target.startsWith('/') || withBase(target, '') !== undefined
  const url = joinBaseUrl(isRooted ? target : `/${target}`, base)
  return protocol === 'websocket' ? wsFromHttp(url) : url
}
