import { Cookie, CookieJar, MemoryCookieStore } from 'tough-cookie'
import { errorText } from '../../../base/error-text'
import { type Field, headerOf } from './draft'

const store = new MemoryCookieStore()
/** What servers have asked to get back, for as long as the program runs. */
const jar = new CookieJar(store)

const cookiesFor = (url: string): Promise<Cookie[]> => jar.getCookies(url)

/** The headers with the cookies kept for the URL. The request's own win. */
export async function withKeptCookies(url: string, header: readonly Field[]): Promise<Field[]> {
  const own = headerOf(header, 'cookie')?.value.split(/;\s*/) ?? []
  const ownNames = new Set(own.map((pair) => pair.split('=')[0]))
  const kept = (await cookiesFor(url)).filter(({ key }) => !ownNames.has(key))
  if (kept.length === 0) return [...header]
  const value = [...own, ...kept.map((cookie) => cookie.cookieString())].join('; ')
  return [...header.filter(({ key }) => !/^cookie$/i.test(key)), { key: 'Cookie', value }]
}

const cookiesSetBy = (header: readonly Field[]): string[] =>
  header.filter(({ key }) => /^set-cookie$/i.test(key)).map(({ value }) => value)

export async function keepCookies(url: string, header: readonly Field[]): Promise<void> {
  // A cookie that is not this server's to set is dropped, as in a browser.
  for (const cookie of cookiesSetBy(header)) await jar.setCookie(cookie, url, { ignoreError: true })
}

/** What a script finds after an answer: all that the server would get back, or what the answer alone has set. */
export async function cookiesAfter(
  url: string,
  header: readonly Field[],
  areKept: boolean,
): Promise<object[]> {
  const found = areKept
    ? await cookiesFor(url)
    : cookiesSetBy(header).flatMap((text) => Cookie.parse(text, { loose: true }) ?? [])
  return found.map(({ key, value, domain, path, secure, httpOnly }) => ({
    name: key,
    value,
    domain,
    path,
    secure,
    httpOnly,
  }))
}

const scriptMethods = [
  'findCookie',
  'findCookies',
  'putCookie',
  'updateCookie',
  'removeCookie',
  'removeCookies',
] as const

/** Lets a script into the cookies of its request's server, and of nobody else. */
export async function serveCookies(
  server: string,
  method: string,
  args: unknown[],
  done: (error: string | null, found?: unknown) => void,
): Promise<void> {
  try {
    const known = scriptMethods.find((name) => name === method)
    const cookies = args.map((arg) => (typeof arg === 'object' && arg ? Cookie.fromJSON(arg) : arg))
    const domain = cookies[0] instanceof Cookie ? cookies[0].domain : cookies[0]
    if (!known || !isWithin(new URL(server).hostname, String(domain))) {
      throw new Error('A script reaches only the cookies of the server that its request goes to.')
    }
    done(null, await (store[known] as (...args: unknown[]) => Promise<unknown>)(...cookies))
  } catch (error) {
    done(errorText(error))
  }
}

const isWithin = (hostname: string, domain: string): boolean =>
  hostname === domain || hostname.endsWith(`.${domain}`)
