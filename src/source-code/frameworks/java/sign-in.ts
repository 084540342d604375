import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { signInBy, signInWithCookie, signInWithHeader, strongest } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { credentialsIn, sourceWithNames } from './credentials'
import { guardSources } from './filters'
import { goTogether, holdsFor, onceAround } from './modules'
import { filtersNamed } from './named-filters'
import { isBuiltWith, saidInCode } from './packages'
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
  [[/\bmicronaut-security\b/], signInBy('basicAuth')],
  [[/\bkeycloak-spring-boot/], signInBy('bearerAuth')],
]
const isSettings = /\.properties$|\.ya?ml$|(?:^|\/)(?:(?:web|pom)\.xml|build\.gradle(?:\.kts)?)$/

const hasSpringSession = isBuiltWith(/\bspring-session-/)
/** `serializer.setCookieName("SHOP")`, `new SimpleCookie("SHOP")`; Shiro has another one for those whom it remembers. */
const cookieSaid = saidInCode(
  /\bDefaultCookieSerializer\b[\s\S]*?\.setCookieName\(\s*"([\w-]+)"|\bnew\s+SimpleCookie\(\s*"(?!remember)([\w-]+)"/i,
)

/** `sessions.setSessionCookie(SHOP_COOKIE)` of Jetty */
const cookieOfJetty = saidInCode(/\.setSessionCookie\(\s*(?:"([\w-]+)"|([A-Z][A-Z\d_]+))\s*\)/)
function namedForJetty(tracer: Tracing, file: string): string | undefined {
  const said = cookieOfJetty(tracer, file)
  if (!said?.[2]) return said?.[1]
  return new RegExp(`\\b${said[2]}\\s*=\\s*"([\\w-]+)"`).exec(said.input)?.[1]
}

/** Servers keep a session by this cookie, unless settings or Spring Session call it otherwise. */
export const sessionCookie = onceAround((tracer, file): string => {
  const named = settingNamed(tracer.program, 'server.servlet.session.cookie.name', file)
  if (named && !named.includes('$')) return named
  const [, ofSpring, ofShiro] = cookieSaid(tracer, file) ?? []
  const own = ofSpring ?? ofShiro ?? namedForJetty(tracer, file)
  return own ?? (hasSpringSession(tracer, file) ? 'SESSION' : 'JSESSIONID')
})

/** `HeaderHttpSessionIdResolver.xAuthToken()`, `new HeaderHttpSessionIdResolver("X-Shop")` */
const sessionHeader = saidInCode(
  /\bHeaderHttpSession(?:IdResolver|Strategy)(?:\.(?:(xAuthToken)|(authenticationInfo))\(|\(\s*(?:"([\w-]+)")?)/,
)

/** What a class of the program looks for that takes the place of a package's. */
function readByOwn(tracer: Tracing, file: string, base: string): SignIn | undefined {
  const [own] = tracer.program
    .building('java', base)
    .filter(({ path }) => !isTestFile(path) && goTogether(tracer.program, path, file))
  return own && credentialsIn(tracer, own.path, sourceWithNames(tracer, own))
}

/** One of both kinds may be asked, too. */
const hasCookieToo = saidInCode(/\bnew\s+CookieHttpSessionIdResolver\b/)

/** How a session is found. */
export const signInBySession = onceAround((tracer, file): SignIn => {
  // `class ShopSessions extends DefaultWebSessionManager` of Shiro may look for it elsewhere.
  const found = readByOwn(tracer, file, 'DefaultWebSessionManager')
  if (found) return found
  const [said, , info, own] = sessionHeader(tracer, file) ?? []
  if (!said || hasCookieToo(tracer, file)) return signInWithCookie(sessionCookie(tracer, file))
  return signInWithHeader(own ?? (info ? 'Authentication-Info' : 'X-Auth-Token'))
})

const tokenHeader = saidInCode(/\.setBearerTokenHeaderName\(\s*"([\w-]+)"/)

/** A server of resources finds tokens as the standard says it, unless the program has a resolver of its own. */
export const signInByToken = onceAround((tracer, file): SignIn => {
  const [, name] = tokenHeader(tracer, file) ?? []
  if (name && !/^authori[sz]ation$/i.test(name)) return signInWithHeader(name)
  return readByOwn(tracer, file, 'BearerTokenResolver') ?? signInBy('bearerAuth')
})

/** `@BasicAuthenticationMechanismDefinition(…)`, `@LoginConfig(authMethod = "MP-JWT")` */
const mechanism = saidInCode(
  /@(Basic|Form|CustomForm|OpenId)AuthenticationMechanismDefinition\b|@LoginConfig\([^)]*"MP-JWT"/,
)

/** What a server of Jakarta or Quarkus is told, beside what its packages say. */
function ofServer(tracer: Tracing, file: string): SignIn | undefined {
  const said = (name: string) => settingNamed(tracer.program, `quarkus.${name}`, file)
  if (said('http.auth.form.enabled') === 'true')
    return signInWithCookie(said('http.auth.form.cookie-name') ?? 'quarkus-credential')
  if (said('oidc.application-type') === 'web-app') return signInWithCookie('q_session')
  const [found, name] = mechanism(tracer, file) ?? []
  if (!found) return undefined
  return name === 'Basic'
    ? signInBy('basicAuth')
    : name
      ? signInBySession(tracer, file)
      : signInBy('bearerAuth')
}

interface Way {
  /** The file that says it. */
  file: string
  signIn: SignIn
}
const heard = once((): Way[] => [])

/** `http.httpBasic()`, as far as it was followed. */
export const noteWay = (tracer: Tracing, file: string, signIn: SignIn): void =>
  void heard(tracer).push({ file, signIn })

const hasSaToken = isBuiltWith(/\bsa-token\b/)

/** `sa-token: { token-name: shop-token }`: this one has a name of its own for it. */
function tokenNamed(settings: readonly string[], isBuiltWithIt: boolean): SignIn | undefined {
  const own = settings.filter((text) => /^[ \t]*sa-token[.:]/m.test(text)).join('\n')
  if (!own && !isBuiltWithIt) return undefined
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
  const known = heard(tracer).flatMap((way) => (holdsFor(program, way.file, file) ? [way.signIn] : []))
  if (known.length > 0) return strongest(known)
  const told = ofServer(tracer, file)
  if (told) return told
  const settings = [...program.settings].flatMap(([path, text]) =>
    isSettings.test(path) && !/(?:^|\/)test\//.test(path) && isNear(path) ? [text] : [],
  )
  const [, said] =
    bySettings.find(([words]) => settings.some((text) => words.every((word) => word.test(text)))) ?? []
  const isOpenId = settingsBelow(program, 'quarkus.oidc.').size > 0
  const set = said ?? (isOpenId ? signInBy('bearerAuth') : tokenNamed(settings, hasSaToken(tracer, file)))
  const read = set
    ? [set]
    : [...guardSources(tracer, file)].flatMap((source) => credentialsIn(tracer, file, source) ?? [])
  // Filters that look for several keys don't say which of them people have.
  if (new Set(read.map(({ scheme }) => JSON.stringify(scheme))).size > 1) return undefined
  const found = strongest(read.length > 0 ? read : (userNoted(tracer, file) ?? sessionOf(tracer, file)))
  return found ?? (hasTokensChecked(tracer, file) ? signInBy('bearerAuth') : undefined)
})

/** `@EnableJwtTokenValidation` of a package */
const hasTokensChecked = saidInCode(/@Enable\w*Jwt/)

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
    return [signInBySession(tracer, file)]
  const { program } = tracer
  const paths = program.paths.filter(
    (path) => path.endsWith('.java') && !isTestFile(path) && goTogether(program, path, file),
  )
  const sources = paths.map((path) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
  for (const source of sources) {
    const [, own, constant] = documentsKey.exec(source) ?? []
    if (own ?? constant) return [signInWithHeader(own ?? 'Authorization')]
  }
  for (const [at, written] of sources.entries()) {
    // `request.getHeader(Names.TOKEN_HEADER)`
    const module = readsConstant.test(written) ? program.module(paths[at]!) : undefined
    const source = module ? sourceWithNames(tracer, module) : written
    const [, name] = readsToken.exec(source) ?? []
    if (name) return [credentialsIn(tracer, file, source) ?? signInWithHeader(name)]
  }
  return hasShiro(tracer, file) ? [signInBySession(tracer, file)] : []
}
const hasShiro = isBuiltWith(/\bshiro-spring/)
/** `@ApiKeyAuthDefinition(name = HttpHeaders.AUTHORIZATION, in = ApiKeyLocation.HEADER, …)` */
const documentsKey =
  /@ApiKeyAuthDefinition\(\s*name\s*=\s*(?:"([\w-]+)"|[\w.]*\b(AUTHORIZATION))\s*,\s*in\s*=\s*[\w.]*\bHEADER\b/
const readsConstant = /\.getHeader(?:String)?\(\s*(?:\w+\.)*[A-Z\d_]*(?:TOKEN|AUTH)[A-Z\d_]*\s*\)/
const readsToken =
  /\b(?:c|ctx|req(?:uest)?|\w*context)\.getHeader(?:String)?\(\s*(?:\w+\.)*"?(authori[sz]ation|(?:[\w-]*[-_])?token)"?\s*\)/i
