import { Cookie, CookieJar, MemoryCookieStore } from 'tough-cookie'
import { errorText } from '../../../base/error-text'
import type { JsonObject } from '../../../base/record'
import { type Field, headerOf } from './draft'

/** Cookies that go back to the servers which have set them. */
export class Cookies {
  readonly #store = new MemoryCookieStore()
  readonly #jar = new CookieJar(this.#store)

  /** @param kept what `all` has given before */
  constructor(kept: readonly object[] = []) {
    for (const each of kept) {
      const cookie = Cookie.fromJSON(each)
      if (cookie) this.#store.putCookie(cookie, () => {})
    }
  }

  /** All of them, as JSON has them. */
  async all(): Promise<JsonObject[]> {
    return (await this.#jar.serialize()).cookies
  }

  for(url: string): Promise<Cookie[]> {
    return this.#jar.getCookies(url)
  }

  /** What a server gets back, by name; nothing where it has left none. */
  async keptFor(url: string): Promise<Record<string, string> | undefined> {
    const kept = await this.for(url)
    return kept.length > 0 ? Object.fromEntries(kept.map(({ key, value }) => [key, value])) : undefined
  }

  /** The headers with the cookies kept for the URL. The request's own win. */
  async addTo(url: string, header: readonly Field[]): Promise<Field[]> {
    const own = headerOf(header, 'cookie')?.value.split(/;\s*/) ?? []
    const ownNames = new Set(own.map((pair) => pair.split('=')[0]))
    const kept = (await this.for(url)).filter(({ key }) => !ownNames.has(key))
    if (kept.length === 0) return [...header]
    const value = [...own, ...kept.map((cookie) => cookie.cookieString())].join('; ')
    return [...header.filter(({ key }) => !/^cookie$/i.test(key)), { key: 'Cookie', value }]
  }

  async keep(url: string, header: readonly Field[]): Promise<void> {
    // A cookie that is not this server's to set is dropped, as in a browser.
    for (const cookie of cookiesSetBy(header)) await this.#jar.setCookie(cookie, url, { ignoreError: true })
  }

  /** Lets a script into the cookies of its request's server, and of nobody else. */
  async serve(
    server: string,
    method: string,
    args: unknown[],
    done: (error: string | null, found?: unknown) => void,
  ): Promise<void> {
    try {
      const known = scriptMethods.find((name) => name === method)
      const cookies = args.map((arg) => (typeof arg === 'object' && arg ? Cookie.fromJSON(arg) : arg))
      const { hostname } = new URL(server)
      const isOwn = (domain: unknown) => isWithin(hostname, String(domain))
      // A change names the cookie as it was and as it shall be.
      const own = cookies.filter((each, at) => at === 0 || each instanceof Cookie)
      if (!known || !own.every((each) => isOwn(each instanceof Cookie ? each.domain : each))) {
        throw new Error('A script reaches only the cookies of the server that its request goes to.')
      }
      done(null, await (this.#store[known] as (...args: unknown[]) => Promise<unknown>)(...cookies))
    } catch (error) {
      done(errorText(error))
    }
  }
}

const jars = new Map<string, Cookies>()

/**
 * What servers have asked a document's requests to bring back, for as long as the program runs. Those of another document
 * were written by somebody else, and must not be signed in by it.
 */
export function cookiesOf(documentId: string): Cookies {
  const jar = jars.get(documentId) ?? new Cookies()
  jars.set(documentId, jar)
  return jar
}

const cookiesSetBy = (header: readonly Field[]): string[] =>
  header.filter(({ key }) => /^set-cookie$/i.test(key)).map(({ value }) => value)

/** What a script finds after an answer: all that the server would get back, or what the answer alone has set. */
export async function cookiesAfter(
  url: string,
  header: readonly Field[],
  kept: Cookies | undefined,
): Promise<object[]> {
  const found = kept
    ? await kept.for(url)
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

const isWithin = (hostname: string, domain: string): boolean =>
  hostname === domain || hostname.endsWith(`.${domain}`)
