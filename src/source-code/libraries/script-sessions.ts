import type { Contract, SignIn } from '../program/contract'
import type { Knowledge, Native, Tracing } from '../program/natives'
import { Noted, once } from '../program/once'
import {
  Input,
  isFalse,
  isTrue,
  type Located,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { personAsked } from '../sign-in/anonymous-requests'
import { signInBy, signInWithCookie, signInWithHeader } from '../sign-in/sign-ins'
import { isTestFile } from '../test-files'
import { each } from '../types/basics'
import { tokenPlaces, tokenWays } from './token-places'

// Who has signed in is known by a cookie, whose name packages have a word for unless the program says another.

const cookies: Record<string, [usual: string, setting?: string]> = {
  'express-session': ['connect.sid', 'name'],
  'cookie-session': ['session', 'name'],
  'client-sessions': ['session_state', 'cookieName'],
  ...each('@fastify/session fastify-session', ['sessionId', 'cookieName'] as [string, string]),
  ...each('@fastify/secure-session @fastify/secure-session.fastifySecureSession', [
    'session',
    'cookieName',
  ] as [string, string]),
  'koa-session': ['koa.sess', 'key'],
  'koa-generic-session': ['koa.sid', 'key'],
  'iron-session.getIronSession': ['session', 'cookieName'],
  'better-auth.betterAuth': ['better-auth.session_token'],
  'lucia.Lucia': ['auth_session'],
  ...each('next-auth next-auth.NextAuth', ['next-auth.session-token'] as [string]),
}

const cookieNamed = new Noted<string>()
export const sessionCookie = (tracer: Pick<Tracing, 'found'>): string | undefined => cookieNamed.in(tracer)

export function noteSessionCookie(tracer: Pick<Tracing, 'found'>, usual: string, said?: string): void {
  cookieNamed.set(tracer, said ?? cookieNamed.in(tracer) ?? usual)
}

const noted =
  (path: string, [usual, setting = '']: [string, string?]): Native =>
  ({ tracer, args }) => {
    const said = args.map((one) => textOf(membersOf(one).get(setting))).find(Boolean)
    noteSessionCookie(tracer, usual, said)
    return outside(`${path}()`, { args })
  }

/** `class Sessions { handle = session({ name: 'sid' }) }`: a service may begin them as it is made. */
export function startSessions(tracer: Tracing, service: Located<'type'>): void {
  const { module } = service
  if (module.code.imports.some(({ from }) => from in cookies)) tracer.call(service, [], module)
}

/** These give the signed-in user, if there is one. */
const asked =
  'next-auth.getServerSession next-auth/next.getServerSession next-auth/jwt.getToken next-auth().auth next-auth.NextAuth().auth better-auth.betterAuth().api.getSession'.split(
    ' ',
  )
export const findsPerson: ReadonlySet<string> = new Set(asked)

const passports = ['passport', '@fastify/passport', 'koa-passport']
  .flatMap((name) => ['', '.default', '.Authenticator()'].map((made) => `${name}${made}.authenticate`))
  .join(' ')

/** The session of an anonymous request is empty. */
export function sessionAsked({ contract }: Tracing, other?: Value): Value | undefined {
  contract.asksSession = true
  const session = new Input()
  session.lacks = /^/
  return contract.isAnonymous ? { is: 'input', input: session } : other
}

/** Strategies for the login itself: with a password, or at another provider. */
const comesFirst =
  /local|log_?in|sign|password|ldap|google|github|gitlab|facebook|twitter|apple|azure|microsoft|saml|oidc|oauth|openid|magic/i

/** People sign in there, with a password or at another provider. */
export const providerSignIn = 'passport.signIn'
const byPassword = /local|log_?in|password|ldap/i

interface Strategy {
  path: string
  /** Where it looks, as the program says. */
  ways: readonly SignIn[]
  /** The fields of a body that `passport-local` takes a name and a password from. */
  fields: readonly string[]
}

/** `passport.use('staff', new JwtStrategy(…))` */
const strategies = once((): Map<string, Strategy> => new Map<string, Strategy>())

/** Whether `req.user` may have come with a token, and not with a session. */
export const knowsTokens = (tracer: Pick<Tracing, 'found'>): boolean =>
  [...strategies(tracer).values()].some(({ path }) => /^passport-(?:jwt|http)/.test(path))

const strategyCalled = (tracer: Tracing, name: string): Strategy | undefined => {
  const all = strategies(tracer)
  // One that has no other name is called like its package: `localapikey`.
  return all.get(name) ?? [...all.values()].find(({ path }) => path.split(/[-.]/)[1] === name)
}

/** Where the program itself says that the strategy of this name looks. */
export const strategySaid = (tracer: Tracing, name: string): readonly SignIn[] =>
  strategyCalled(tracer, name)?.ways ?? []

/** People send their name and their password there. */
export function takePassword(contract: Contract, fields: readonly string[]): void {
  if (contract.method !== 'POST') return
  for (const name of fields) {
    const input = contract.bodyAs('application/json').get(name)
    input.becomes({ type: 'string' })
    input.required = true
  }
}

const takePasswords: Native = ({ tracer, data }) => {
  for (const name of data as (string | undefined)[])
    if (name) takePassword(tracer.contract, strategyCalled(tracer, name)?.fields ?? [])
  return unknown
}

/** What a strategy asks for; `password` where people come to sign in, with that or from elsewhere. */
export function strategyNamed(tracer: Tracing, name: string): readonly SignIn[] | 'password' {
  const own = strategyCalled(tracer, name)
  const path = own?.path ?? ''
  if (own && own.ways.length > 0) return own.ways
  if (/jwt|bearer/i.test(name) || /^passport-(?:jwt|http-bearer)\b/.test(path)) {
    const cookie = tokenCookie(tracer)
    return [cookie ? signInWithCookie(cookie) : signInBy('bearerAuth')]
  }
  if (name === 'basic' || /^passport-http\b/.test(path)) return [signInBy('basicAuth')]
  return /key/i.test(name) || !comesFirst.test(`${name} ${path}`) ? [] : 'password'
}

/** `jwtFromRequest: (request) => request.cookies.token`, where no strategy looks at a header */
const tokenCookie = once(({ program }: Tracing): string | undefined => {
  const strategies = program.paths
    .filter((path) => /\.[cm]?[jt]s$/.test(path) && !isTestFile(path))
    .map((path) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    .filter((source) => source.includes('jwtFromRequest'))
  const cookies = strategies.map(
    (source) =>
      !/fromAuthHeader|fromHeader|fromUrlQuery|authorization|bearer/i.test(source) &&
      /\bcookies\??\.(\w+)|\bcookies(?:\?\.)?\[['"]([\w-]+)/.exec(source),
  )
  const [first] = cookies
  return first && cookies.every(Boolean) ? (first[1] ?? first[2]) : undefined
})

/** A token that the program's strategies read from a cookie is no bearer's. */
export function noteTokenCookie({ tracer, contract }: { tracer: Tracing; contract: Contract }): void {
  const cookie = contract.security.has('bearerAuth') ? tokenCookie(tracer) : undefined
  if (!cookie) return
  contract.security.delete('bearerAuth')
  contract.signedInWith('cookie', cookie)
}

/** `passport.authenticate('jwt')`: which strategy that is may be said later. */
export const namedStrategies = 'passport.authenticate.named'

/** `jwt({ secret, passthrough: true })` only reads a token, and lets requests without one pass. */
const readsTokens =
  (path: string): Native =>
  ({ tracer, args }) => {
    const said = membersOf(args[0])
    const isLenient =
      isTrue(said.get('passthrough')) ||
      ['credentialsRequired', 'authRequired'].some((name) => isFalse(said.get(name)))
    const ways = tokenWays(tracer, args[0], path === 'koa-jwt')
    return outside(isLenient ? lenientToken : 'sign-in', { data: ways })
  }
/** Middleware that reads a token if there is one. */
export const lenientToken = 'optional.bearer'

/** `{ failureRedirect: '/login' }` */
const redirecting = 'redirects'

export const sessionLibrary: Knowledge = {
  calls: {
    ...Object.fromEntries(
      ['koa-jwt', 'express-jwt', 'express-jwt.expressjwt', 'express-oauth2-jwt-bearer.auth'].map((path) => [
        path,
        readsTokens(path),
      ]),
    ),
    [lenientToken]: ({ tracer, args, module }) => {
      tracer.contract.lookedAt += 'Bearer\n'
      return tracer.call(args.at(-1) ?? unknown, [], module)
    },
    ...each('passport.use passport.default.use', (({ tracer, self, args }) => {
      const strategy = oneOf(args.at(-1))
      if (strategy.is !== 'outside') return self
      // Each has a name of its own, unless the program says another.
      const name = args.length > 1 ? textOf(args[0]!) : strategy.path
      const options = membersOf(strategy.args?.[0])
      const header = plainTextOf([...options].find(([option]) => /header(?:name)?$/i.test(option))?.[1])
      const ways = header ? [signInWithHeader(header)] : tokenPlaces(tracer, options.get('jwtFromRequest'))
      const fields = /^passport-local\b/.test(strategy.path)
        ? ['username', 'password'].map((one) => plainTextOf(options.get(`${one}Field`)) ?? one)
        : []
      if (name) strategies(tracer).set(name, { path: strategy.path, ways, fields })
      return self
    }) as Native),
    // It only reads a session.
    ...each('passport.session passport.default.session koa-passport.session', (({ args }) =>
      outside('passport.session', { data: args })) as Native),
    'passport.decided': takePasswords,
    [providerSignIn]: (call) => {
      const { tracer, data } = call
      // `passport.authenticate('github')` sends people there.
      const ways = data as string[]
      const isLeading = ways.includes(redirecting) || !ways.some((one) => byPassword.test(one))
      tracer.contract.reply({ status: isLeading ? '302' : '401' })
      return takePasswords(call)
    },
    [namedStrategies]: ({ tracer, data }) => {
      for (const name of data as (string | undefined)[]) {
        const ways = strategyNamed(tracer, name ?? '')
        if (ways !== 'password') for (const one of ways) tracer.contract.signedInBy(one)
      }
      // `passport.authenticate(['jwt', 'anonymous'])` refuses nobody.
      if (!(data as (string | undefined)[]).some((name) => /anonym/i.test(name ?? '')))
        tracer.contract.reply({ status: '401' })
      return unknown
    },
    ...each(passports, (({ tracer, args, module }) => {
      const strategies = args[0]?.is === 'list' ? args[0].items.map(plainTextOf) : [plainTextOf(args[0])]
      // That strategy lets all requests pass.
      if (strategies.includes('session')) return outside('passport.session', { data: args })
      if (strategies.some((one) => /session/i.test(one ?? '')))
        return outside('passport.authenticate()', { args })
      const isToken = strategies.some((one) => /jwt|bearer/i.test(one ?? ''))
      const isKnown = isToken || strategies.includes('basic')
      // `passport.authenticate('jwt', (error, user) => …)`: the function decides which requests pass.
      const decides = args
        .slice(1)
        .map(oneOf)
        .find(({ is }) => is === 'function')
      if (decides) {
        if (isKnown) tracer.contract.lookedAt += isToken ? 'Bearer\n' : 'Basic\n'
        const none: Value = { is: 'constant', value: null, isSure: true }
        // It may have found nobody.
        for (const user of [none, personAsked(tracer) ?? unknown])
          tracer.call(decides, [none, user, unknown], module)
        return outside('passport.decided', { data: strategies })
      }
      // Which it is may be said later.
      if (isKnown || !strategies.every((one) => one && comesFirst.test(one)))
        return outside(namedStrategies, { data: strategies })
      const isLeading = [...membersOf(oneOf(args[1])).keys()].some((one) => /redirect/i.test(one))
      return outside(providerSignIn, { data: isLeading ? [...strategies, redirecting] : strategies })
    }) as Native),
    ...Object.fromEntries(Object.entries(cookies).map(([path, cookie]) => [path, noted(path, cookie)])),
    ...Object.fromEntries(
      asked.map((path): [string, Native] => [
        path,
        ({ tracer, args }) => {
          if (path.startsWith('next-auth')) noteSessionCookie(tracer, 'next-auth.session-token')
          // `export const POST = auth(async (request) => …)`: that one looks at `request.auth`.
          const handler = oneOf(args[0])
          if (handler.is === 'function') return handler
          const session = sessionAsked(tracer, outside(`${path}()`, { args }))
          if (session?.is === 'input') session.input.isAbsent = true
          return session
        },
      ]),
    ),
  },
}
