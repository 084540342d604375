import { type JsonObject, recordOf } from '../../../base/record'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located } from '../../program/values'
import { signInBy, signInIn, signInWithCookie, signInWithQuery } from '../../sign-in/sign-ins'
import { settingsIn } from './symfony-parameters'
import { type Place, placeOf } from './symfony-places'

// A firewall stands before a part of the addresses and says how people sign in there.

export interface Firewall {
  isAt: Place
  /** It is switched off there, whatever the rules say. */
  isOff: boolean
  /** None where that can't be told. */
  signIns: readonly SignIn[]
  /** The classes of the program that read credentials there. */
  authenticators: readonly string[]
  /** All that the settings say of it. */
  said: JsonObject
}

const session = once(({ program }: Tracing): SignIn => {
  const names = [...program.settings].flatMap(([path, text]) => {
    if (!/(?:^|\/)config\/(?:packages\/)?(?:framework|config)\.ya?ml$/.test(path)) return []
    const { name } = recordOf(recordOf(settingsIn(text).framework).session)
    return typeof name === 'string' && /^\w+$/.test(name) ? name : []
  })
  return signInWithCookie(names[0] ?? 'PHPSESSID')
})

/** What each of its settings lets in; others don't concern that. */
const kinds: readonly [RegExp, (tracing: Tracing, said: unknown) => readonly (SignIn | undefined)[]][] = [
  [/^(?:form_login|json_login|login_link|remember_me|saml|oauth$)/, (tracing) => [session(tracing)]],
  [/^(?:x509|remote_user)$/, () => [undefined]],
  [/^http_basic/, () => [signInBy('basicAuth')]],
  [
    /^access_token$/,
    (tracing, said) =>
      [recordOf(said).token_extractors ?? 'header'].flat().flatMap((one) => {
        const name = String(one).replace(/^security\.access_token_extractor\./, '')
        if (name === 'header') return signInBy('bearerAuth')
        if (name === 'query_string') return signInWithQuery('access_token')
        // `App\\KeyExtractor` reads a header of its own.
        return typeNamed(tracing, name) ? byClass(tracing, name) : undefined
      }),
  ],
  [
    /^(?:custom_authenticators?|guard|simple_preauth)$/,
    (tracing, said) => {
      return classesIn(said).flatMap((one) => byClass(tracing, one))
    },
  ],
  [/jwt|token|bearer|oauth/i, () => [signInBy('bearerAuth')]],
]

/** `custom_authenticators: [App\\KeyAuthenticator]`, `guard: { authenticators: [App\\KeyAuthenticator] }` */
function classesIn(said: unknown): string[] {
  const { authenticators, authenticator = authenticators, ...others } = recordOf(said)
  const isListed = Array.isArray(said) || typeof said === 'string'
  return [isListed ? said : (authenticator ?? Object.values(others))].flat().map(String)
}

export function typeNamed({ program }: Tracing, said: string): Located<'type'> | undefined {
  const name = said.slice(said.lastIndexOf('\\') + 1)
  return program.defining('php', name)[0]?.types.get(name)
}

/** How a class finds out who sends a request, with its constants filled in, and without what it does then. */
export function askingCode({ program }: Tracing, { code, module }: Located<'type'>): string {
  const source = program.excerpt(module.path, code.line, code.lastLine)
  const after = code.methods.find(({ name }) => name === 'onAuthenticationSuccess')
  const asking = after ? source.replace(program.excerpt(module.path, after.line, after.lastLine), '') : source
  return asking.replace(/\b(?:self|static)::([A-Z]\w*)/g, (whole, name: string) => {
    const value = code.fields.find((one) => one.fixed && one.name === name)?.value
    return value?.is === 'text' ? `'${value.value}'` : whole
  })
}

const isLogin = /Login|OAuth|Social/

/** A form brings a password once, and the session that it begins is looked at from then on. */
const usesSession = /->getSession\(\)|->isMethod\(\s*(?:['"]|Request::METHOD_)POST/

/** What a class of the program's own reads: `$request->headers->get('X-Token')`. */
function byClass(tracing: Tracing, said: string): (SignIn | undefined)[] {
  const type = typeNamed(tracing, said)
  // `CliLoginTokenAuthenticator` of a package begins a session, too.
  if (!type && isLogin.test(said)) return [session(tracing)]
  if (!type) return [/jwt|token|bearer/i.test(said) ? signInBy('bearerAuth') : undefined]
  const source = askingCode(tracing, type)
  const buildsOnLogin = type.code.bases.some((one) => one.is === 'named' && isLogin.test(one.name))
  if (buildsOnLogin || usesSession.test(source)) return [session(tracing)]
  const [, parameter] = /->query->(?:get|has)\(\s*['"](\w+)['"]/.exec(source) ?? []
  const found = signInIn(source)
  return found ? [found] : parameter ? [signInWithQuery(parameter)] : [undefined]
}

export function firewallOf(tracing: Tracing, entry: unknown): Firewall[] {
  const said = recordOf(entry)
  const { pattern, security, request_matcher: matcher, stateless, ...rest } = said
  const isOff = security === false
  // That it holds for some alone may be said elsewhere.
  if (isOff && (pattern === undefined || Object.keys(rest).length > 0)) return []
  const found = Object.entries(rest).flatMap(([name, one]) =>
    one === false ? [] : (kinds.find(([named]) => named.test(name))?.[1](tracing, one) ?? []),
  )
  const kept = session(tracing)
  const ways = stateless === true ? found.filter((one) => one !== kept) : found.length > 0 ? found : [kept]
  const place = pattern ?? (matcher === undefined ? undefined : placeIn(tracing, String(matcher)))
  return [
    {
      isAt: placeOf(tracing, place),
      isOff,
      signIns: [...new Set(ways.flatMap((one) => one ?? []))],
      authenticators: ['custom_authenticators', 'custom_authenticator', 'guard'].flatMap((name) =>
        rest[name] ? classesIn(rest[name]) : [],
      ),
      said,
    },
  ]
}

/** The address that a class of the program's own looks for: `str_starts_with($request->getPathInfo(), '/api/')`. */
function placeIn(tracing: Tracing, matcher: string): string {
  const type = typeNamed(tracing, matcher)
  const source = type ? tracing.program.excerpt(type.module.path, type.code.line, type.code.lastLine) : ''
  return `^${/['"](\/[\w/-]+)['"]/.exec(source)?.[1] ?? '/'}`
}
