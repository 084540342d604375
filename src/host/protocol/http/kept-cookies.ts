import type { CookieJar } from 'tough-cookie'
import type { HttpRequest } from './request'

/** The request's headers with what its server has asked to get back. Cookies of the request's own win. */
export async function withKeptCookies(jar: CookieJar, { url, headers }: HttpRequest) {
  const kept = await jar.getCookies(url.href)
  const own = headers.filter(([name]) => /^cookie$/i.test(name)).flatMap(([, value]) => value.split(/;\s*/))
  const ownNames = new Set(own.map((pair) => pair.split('=')[0]))
  const all = [...own, ...kept.filter(({ key }) => !ownNames.has(key)).map((cookie) => cookie.cookieString())]
  if (all.length === own.length) return headers
  const others = headers.filter(([name]) => !/^cookie$/i.test(name))
  return [...others, ['Cookie', all.join('; ')]] satisfies HttpRequest['headers']
}

export async function keepCookies(jar: CookieJar, url: URL, given: string | string[] = []): Promise<void> {
  // A cookie that is not this server's to set is dropped, as in a browser.
  for (const cookie of [given].flat()) await jar.setCookie(cookie, url.href, { ignoreError: true })
}
