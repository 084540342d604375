import { literalPattern } from '../../base/literal-pattern'

/** A server as its user knows it. */
export interface NamedServer {
  name: string
  url: string
}

/** What people call a server, whatever name it has been given; in lower case. */
const kinds = {
  production: 'production|prod|live|produktion|produktiv|producción|prd|生产|正式|线上|生產|本番|운영|прод',
  staging: 'staging|stage|stg|pre-?prod|pre-?production|预发布?|预生产',
  test: 'testing|test|qa|uat|测试|測試',
  development: 'development|dev|entwicklung|desarrollo|développement|开发|開發',
  local: 'localhost|local|lokal|127\\.0\\.0\\.1|本地',
  mock: 'mock|模拟',
}

const plain = (text: string): string => text.normalize('NFKC').toLowerCase()

/** Chinese and Japanese put no blanks between words. */
const isCalled = (text: string, words: string): boolean =>
  new RegExp(`(?<![\\p{Alphabetic}\\d-]|non-)(?:${words})(?![a-z\\d])|\\p{sc=Han}(?:${words})`, 'u').test(
    plain(text),
  )

/** The address says what it is only in its host: "/live" may be anything. */
const host = (url: string): string => (URL.canParse(url) ? new URL(url).hostname : url)

const isOfKind = ({ name, url }: NamedServer, words: string): boolean =>
  isCalled(name, words) || (!isKnownKind(name) && isCalled(host(url), words))

const isKnownKind = (name: string): boolean => Object.values(kinds).some((words) => isCalled(name, words))

/** Whether others work with what a request changes there. */
export const isProduction = (server: NamedServer): boolean =>
  isOfKind(server, kinds.production) && !isOfKind(server, kinds.staging)

/**
 * All words that name a server, as pieces of regular expressions, with the addresses that they mean: none where somebody
 * speaks of a server that isn't there.
 */
export function serverWords(servers: readonly NamedServer[]): Map<string, string[]> {
  const meant = new Map<string, string[]>()
  for (const words of Object.values(kinds)) {
    const urls = servers.filter((server) => isOfKind(server, words)).map(({ url }) => url)
    meant.set(words, [...new Set(urls)])
  }
  const named = new Map<string, string[]>()
  for (const { name, url } of servers) {
    for (const word of [name, host(url), url.replace(/\/+$/, '')]) {
      const key = plain(word).trim()
      named.set(key, [...new Set([...(named.get(key) ?? []), url])])
    }
  }
  for (const [word, urls] of named) {
    if (word.length > 1) meant.set(literalPattern(word), urls)
  }
  return meant
}
