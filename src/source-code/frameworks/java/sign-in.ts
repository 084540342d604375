import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { signInBy, signInWithCookie, signInWithHeader, strongest } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { credentialsIn, sourceWithNames } from './credentials'
import { guardSources } from './filters'
import { goTogether, onceAround } from './modules'
import { filtersNamed } from './named-filters'
import { settingNamed, settingsBelow } from './settings'

// How people show who they are to a program in Java. Its controllers only say that they have to.

/** One file has all of these words. */
const bySettings: [RegExp[], SignIn][] = [
  [[/\bmicronaut\b/, /^[ \t]*authentication:\s*cookie\b/m], signInWithCookie('JWT')],
  [[/\bmicronaut\b/, /^[ \t]*authentication:\s*session\b/m], signInWithCookie('SESSION')],
  [[/\bmicronaut\b/, /\bsecurity\b/, /\bjwt\b/], signInBy('bearerAuth')],
  [[/\bresourceserver\b|\bmp\.jwt\.verify\b/], signInBy('bearerAuth')],
  [[/\bquarkus\.http\.auth\.basic\s*=\s*true\b|<auth-method>\s*BASIC/], signInBy('basicAuth')],
  [[/\bquarkus-(?:elytron-security-oauth2|smallrye-jwt)\b/], signInBy('bearerAuth')],
  [[/\bquarkus-(?:security-jpa|elytron-security-(?:jdbc|ldap|properties))/], signInBy('basicAuth')],
  [[/<auth-method>\s*FORM/], signInWithCookie('JSESSIONID')],
]
const isSettings = /\.properties$|\.ya?ml$|(?:^|\/)(?:(?:web|pom)\.xml|build\.gradle(?:\.kts)?)$/

const isBuild = /(?:pom\.xml|\.gradle(?:\.kts)?)$/

/** Servers keep a session by this cookie, unless settings or Spring Session call it otherwise. */
export const sessionCookie = onceAround(({ program }, file): string => {
  const named = settingNamed(program, 'server.servlet.session.cookie.name', file)
  if (named && !named.includes('$')) return named
  const isOfSpring = [...program.settings].some(
    ([path, text]) => isBuild.test(path) && goTogether(program, path, file) && /\bspring-session-/.test(text),
  )
  return isOfSpring ? 'SESSION' : 'JSESSIONID'
})

interface Way {
  /** The file that says it. */
  file: string
  signIn: SignIn
}
const heard = once((): Way[] => [])

/** `http.httpBasic()`, as far as it was followed. */
export const noteWay = (tracer: Tracing, file: string, signIn: SignIn): void =>
  void heard(tracer).push({ file, signIn })

/** `sa-token: { token-name: shop-token }`: this one has a name of its own for it. */
function tokenNamed(settings: readonly string[]): SignIn | undefined {
  const own = settings.filter((text) => /^[ \t]*sa-token[.:]/m.test(text)).join('\n')
  if (!own) return undefined
  const [, name = 'satoken'] = /^[\w. -]*token-name\s*[:=]\s*['"]?([\w-]+)/m.exec(own) ?? []
  const isBearer =
    /^authori[sz]ation$/i.test(name) && /^[\w. -]*token-prefix\s*[:=]\s*['"]?Bearer\b/im.test(own)
  return isBearer ? signInBy('bearerAuth') : signInWithHeader(name)
}

/**
 * How a file's program lets people show who they are: what the code says that it calls, then its settings, then what
 * looks at requests in its own way.
 */
export const signInOf = onceAround((tracer, file): SignIn | undefined => {
  const { program } = tracer
  const isNear = (path: string) => goTogether(program, path, file)
  const known = heard(tracer).flatMap((way) => (isNear(way.file) ? [way.signIn] : []))
  if (known.length > 0) return strongest(known)
  const settings = [...program.settings].flatMap(([path, text]) =>
    isSettings.test(path) && !/(?:^|\/)test\//.test(path) && isNear(path) ? [text] : [],
  )
  const [, said] =
    bySettings.find(([words]) => settings.some((text) => words.every((word) => word.test(text)))) ?? []
  const isOpenId = settingsBelow(program, 'quarkus.oidc.').size > 0
  const set = said ?? (isOpenId ? signInBy('bearerAuth') : tokenNamed(settings))
  const read = set
    ? [set]
    : [...guardSources(tracer, file)].flatMap((source) => credentialsIn(tracer, file, source) ?? [])
  return strongest(read.length > 0 ? read : (userNoted(tracer, file) ?? sessionOf(tracer, file)))
})

/** What the first filter of a `web.xml` reads that notes who sends a request, and leaves it to handlers to refuse it. */
function userNoted(tracer: Tracing, file: string): SignIn[] | undefined {
  for (const { type } of filtersNamed(tracer)) {
    const way = goTogether(tracer.program, type.module.path, file)
      ? credentialsIn(tracer, file, sourceWithNames(tracer, type.module))
      : undefined
    if (way) return [way]
  }
  return undefined
}

/** A session is mostly found by the server's cookie, or by a library that reads a header. */
function sessionOf(tracer: Tracing, file: string): SignIn[] {
  if ([...guardSources(tracer, file)].some((source) => /\bgetSession\(/.test(source)))
    return [signInWithCookie(sessionCookie(tracer, file))]
  const { program } = tracer
  const sources = program.paths.flatMap((path) =>
    path.endsWith('.java') && !isTestFile(path) && goTogether(program, path, file)
      ? [program.excerpt(path, 1, Number.POSITIVE_INFINITY)]
      : [],
  )
  for (const source of sources) {
    const [, own, constant] = documentsKey.exec(source) ?? []
    if (own ?? constant) return [signInWithHeader(own ?? 'Authorization')]
  }
  for (const source of sources) {
    const [, name] = readsToken.exec(source) ?? []
    if (name) return [/^authori[sz]ation$/i.test(name) ? signInBy('bearerAuth') : signInWithHeader(name)]
  }
  // Shiro keeps a session, unless a filter of the program does it otherwise.
  const isOfShiro = [...program.settings].some(
    ([path, text]) => isBuild.test(path) && goTogether(program, path, file) && /\bshiro-spring/.test(text),
  )
  return isOfShiro ? [signInWithCookie(sessionCookie(tracer, file))] : []
}
/** `@ApiKeyAuthDefinition(name = HttpHeaders.AUTHORIZATION, in = ApiKeyLocation.HEADER, …)` */
const documentsKey =
  /@ApiKeyAuthDefinition\(\s*name\s*=\s*(?:"([\w-]+)"|[\w.]*\b(AUTHORIZATION))\s*,\s*in\s*=\s*[\w.]*\bHEADER\b/
const readsToken =
  /\b(?:c|ctx|req(?:uest)?|\w*context)\.getHeader(?:String)?\(\s*(?:\w+\.)*"?(authori[sz]ation|(?:[\w-]*[-_])?token)"?\s*\)/i
