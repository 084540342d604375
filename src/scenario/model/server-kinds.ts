import { literalPattern } from '../../base/literal-pattern'

/** A server as its user knows it. */
export interface NamedServer {
  name: string
  url: string
}

/** What people call a server, whatever name it has been given; in lower case. */
const kinds = {
  production:
    'production|prod|live|produktions?|produktiv|producción|produzione|produção|produksi|prd|生产|正式|线上|生產|本番|운영|прод',
  staging: 'staging|stage|stg|pre-?prod|pre-?production|预发布?|预生产',
  test: 'testing|test|qa|uat|测试|測試',
  development: 'development|dev|entwicklung|desarrollo|développement|开发|開發',
  local: 'localhost|local|lokal|127\\.0\\.0\\.1|本地',
  mock: 'mock|模拟',
}

type Kind = keyof typeof kinds

const plain = (text: string): string => text.normalize('NFKC').toLowerCase()

/** "api-prod2" and "Produktionsserver" say it, "non-prod" does not. Chinese and Japanese put no blanks between words. */
const called = Object.fromEntries(
  Object.entries(kinds).map(([kind, words]) => [
    kind,
    new RegExp(
      `(?<![\\p{Alphabetic}\\d]|(?:non|pre)-)(?:${words})(?:server|system|umgebung)?(?![a-z])|\\p{sc=Han}(?:${words})`,
      'u',
    ),
  ]),
) as Record<Kind, RegExp>

const isCalled = (text: string, kind: Kind): boolean => called[kind].test(plain(text))

const host = (url: string): string => (URL.canParse(url) ? new URL(url).hostname : url)

/** What of an address says what it is: its host, and the stage of a gateway. "/live" may be anything. */
const place = (url: string): string =>
  host(url) + (/\/(?:prod|production|staging|dev)(?=\/|$)/i.exec(url)?.[0] ?? '')

const isOfKind = ({ name, url }: NamedServer, kind: Kind): boolean =>
  isCalled(name, kind) || (!isKnownKind(name) && isCalled(place(url), kind))

const isKnownKind = (name: string): boolean => Object.values(called).some((words) => words.test(plain(name)))

/** Whether others work with what a request changes there. */
export const isProduction = (server: NamedServer): boolean =>
  isOfKind(server, 'production') && !isOfKind(server, 'staging')

/** Who writes an address means that one, known or not. */
const addresses = /https?:\/\/[^\s,;!?，。]*[^\s,;!?，。./)]|[\w.-]+:\d{2,5}(?!\d)|\bport \d+/g

/**
 * The words of a message that may name a server, as pieces of regular expressions, with the addresses that they mean: none
 * where somebody speaks of a server that isn't there.
 */
export function serverWords(message: string, servers: readonly NamedServer[]): Map<string, string[]> {
  const text = plain(message)
  const meant = new Map<string, string[]>()
  for (const kind of Object.keys(kinds) as Kind[]) {
    if (!new RegExp(kinds[kind], 'u').test(text)) continue
    const urls = servers.filter((server) => isOfKind(server, kind)).map(({ url }) => url)
    meant.set(kinds[kind], [...new Set(urls)])
  }
  for (const [address] of text.matchAll(addresses)) meant.set(literalPattern(address), [])
  for (const { name, url } of servers) {
    for (const word of [name, host(url), url.replace(/\/+$/, '')].map((each) => plain(each).trim())) {
      if (word.length < 2 || !text.includes(word)) continue
      const pattern = literalPattern(word)
      meant.set(pattern, [...new Set([...(meant.get(pattern) ?? []), url])])
    }
  }
  return meant
}
