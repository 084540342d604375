import { sessionCookie } from '../../libraries/script-sessions'
import type { SignIn } from '../../program/contract'
import type { Knowledge, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  constant,
  decided,
  itemsOf,
  type Located,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { personAsked } from '../../sign-in/anonymous-requests'
import { signInBy, signInWithCookie, signInWithHeader, signInWithQuery } from '../../sign-in/sign-ins'

// `AuthGuard('jwt')` leaves it to a strategy of Passport to find out who sends a request.

export const passportGuard = 'nest.PassportGuard'
const strategy = 'nest.PassportStrategy'

interface Strategy {
  /** `passport-jwt.Strategy` */
  of: string
  name: string
  /** The program's own class, if it builds on no package's. */
  own?: Located<'type'>
}

/** The classes that build on a strategy, by its name. */
const strategies = once((): Map<string, { of: string; source: string; module: Module }> => new Map())

/** `class TokenStrategy extends PassportStrategy(Strategy, 'token')`, among the providers of a module */
export function noteStrategy(tracer: Tracing, type: Located<'type'>): void {
  for (const base of type.code.bases) {
    const one = base.is === 'of-value' ? oneOf(tracer.evaluate(base.value, type.module.scope)) : unknown
    if (one.is !== 'outside' || one.path !== strategy) continue
    const { of, name, own } = one.data as Strategy
    const sources = [type, ...(own ? [own] : [])].map(({ module, code }) =>
      tracer.program.excerpt(module.path, code.line, code.lastLine),
    )
    strategies(tracer).set(name, { of, source: sources.join('\n'), module: type.module })
  }
}

/** Strategies for the login itself, which requires no earlier sign-in. */
const comesFirst =
  /local|password|ldap|google|github|gitlab|facebook|twitter|apple|azure|microsoft|saml|oidc|oauth|openid|magic|discord|linkedin/i

const takesPassword = (tracer: Tracing, name = ''): boolean =>
  /local|password|ldap/i.test(strategies(tracer).get(name)?.of || name)

/** `AuthGuard(['jwt', 'guest'])`: one that asks for no credentials may find a guest. */
export const findsGuests = (tracer: Tracing, name = ''): boolean =>
  /guest|anonym|visitor|public/i.test(name) && waysOf(tracer, name).length === 0

/** How a request shows who sends it, if it has to. */
export function waysOf(tracer: Tracing, name: string): SignIn[] | 'signs in here' {
  const { of = '', source = '', module } = strategies(tracer).get(name) ?? {}
  if (comesFirst.test(of || name)) return 'signs in here'
  const found: SignIn[] = []
  for (const [, header] of source.matchAll(/(?:fromHeader\(|\bheader:)\s*['"]([\w-]+)/g))
    if (header) found.push(signInWithHeader(header))
  const [, direct, quoted, constantly = ''] =
    /\bcookies\??\.(?!\w*\()(\w+)|\bcookies(?:\?\.)?\[(?:['"]([\w-]+)|(\w+)\])/.exec(source) ?? []
  // `cookies[TOKEN_COOKIE]`
  const said = module && constantly ? plainTextOf(tracer.names.find(module, constantly, 'value')) : undefined
  const cookie = direct ?? quoted ?? said
  if (cookie) found.push(signInWithCookie(cookie))
  for (const [, parameter] of source.matchAll(/fromUrlQueryParameter\(\s*['"]([\w-]+)/g))
    if (parameter) found.push(signInWithQuery(parameter))
  const isBearer =
    /fromAuthHeader|authorization|bearer/i.test(source) ||
    (found.length === 0 && /jwt|bearer/i.test(of + name))
  if (isBearer) found.push(signInBy('bearerAuth'))
  if (/basic/i.test(name) || of === 'passport-http.BasicStrategy') found.push(signInBy('basicAuth'))
  const session = /session/i.test(name) ? sessionCookie(tracer) : undefined
  if (session) found.push(signInWithCookie(session))
  return found
}

/** What `passport-local` takes from a body: `super({ usernameField: 'email' })`. */
export function fieldsOfPassword(tracer: Tracing): string[] | undefined {
  const local = [...strategies(tracer).values()].find(({ of = '' }) => /\bpassport-local\b/.test(of))
  return (
    local &&
    ['username', 'password'].map(
      (name) => new RegExp(`\\b${name}Field:\\s*['"](\\w+)['"]`).exec(local.source ?? '')?.[1] ?? name,
    )
  )
}

function refused({ thrown, contract, isCertain }: Tracing): Value {
  thrown.push(outside('@nestjs/common.UnauthorizedException()'))
  contract.isThrown ||= contract.isAnonymous && isCertain
  return unknown
}

export const passportCalls: Knowledge['calls'] = {
  '@nestjs/passport.AuthGuard': ({ args: [names] }) =>
    outside(passportGuard, { data: (names?.is === 'list' ? itemsOf(names) : [names]).map(plainTextOf) }),
  '@nestjs/passport.PassportStrategy': ({ tracer, args: [of, name], module }) => {
    const one = oneOf(of)
    const path = one.is === 'outside' ? one.path : ''
    const usual = path.replace(/^@?[^-]*passport-|\..*$/g, '')
    const own = one.is === 'type' ? one : undefined
    const said =
      plainTextOf(name) ?? (own && plainTextOf(tracer.member(tracer.call(own, [], module), 'name', module)))
    return outside(strategy, {
      data: { of: path, name: said ?? usual, ...(own && { own }) } satisfies Strategy,
    })
  },
  [`${passportGuard}.canActivate`]: ({ tracer, self, data, args, module }) => {
    const { contract } = tracer
    const own = oneOf(self)
    const names = data ?? (own.is === 'outside' && own.data)
    const all = names as (string | undefined)[]
    const ways = all.map((name) => waysOf(tracer, name ?? 'jwt'))
    if (ways.includes('signs in here')) {
      // A wrong password is refused.
      if (all.some((name) => takesPassword(tracer, name))) refused(tracer)
      return decided(true)
    }
    if (all.some((name) => findsGuests(tracer, name))) return constant(true)
    for (const one of ways.flat() as SignIn[]) contract.signedInBy(one)
    if (ways.flat().length === 0) contract.gaps.add('auth-unknown')
    // `handleRequest(error, user) { return user }` lets all pass; without it, a request that has no user is refused.
    const handles = self ? tracer.member(self, 'handleRequest', module) : unknown
    if (handles.is === 'function') {
      const errors = tracer.thrown.length
      tracer.call(handles, [unset, personAsked(tracer) ?? unknown, unset, args[0] ?? unknown], module)
      return tracer.thrown.length > errors ? unknown : constant(true)
    }
    refused(tracer)
    return constant(true)
  },
  // `return super.handleRequest(error, user, info)` refuses a request without a user.
  [`${passportGuard}.handleRequest`]: ({ tracer, args: [, user = unknown] }) =>
    tracer.contract.isAnonymous ? refused(tracer) : user,
}
