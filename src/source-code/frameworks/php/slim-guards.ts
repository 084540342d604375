/*
 * Works out who may call a Slim route by sending an anonymous request through its middleware and
 * handler. `guardOfChain` sets up the chain, `requestOf` makes the request and response that the
 * functions receive, and `languageOf` answers for globals and for functions and middleware of
 * packages. Whatever would show who is calling goes through `way.look`, so the ways that come back
 * tell what was asked for and how it ended. `judgeHandler` makes a guard of them, which
 * `withoutFilled` corrects. What `servicesOf` holds for the program has to be there before a chain
 * is followed, or the container has nothing to give.
 */
import type { Guard } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, membersOf, outside, plainTextOf, type Value } from '../../program/values'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { errorOf } from '../../sign-in/anonymous/foreign'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { endWith, responseWith, statusIn } from '../../sign-in/anonymous/responses'
import {
  native,
  type Of,
  objectOf,
  plain,
  started,
  type Thing,
  textIn,
  unknown,
} from '../../sign-in/anonymous/things'
import type { ForeignCall, Handed, Language, Way } from '../../sign-in/anonymous/way'
import { type Chain, handlers, type Outcomes, waysThrough } from '../../sign-in/anonymous/ways'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { signsInThere } from '../../sign-in/names'
import { signInWithCookie } from '../../sign-in/sign-ins'
import type { Reading } from '../routes'
import { laravelLanguage } from './anonymous'
import { listOfTexts } from './laravel-rules'

// An anonymous request as PSR-7 and PSR-15 hand it to middleware and handlers.

/** What a container makes when it is asked for, by its names. */
export const servicesOf = once((): Map<string, Value> => new Map())

/**
 * Names that tell who is asking: `X-Api-Key` does, but `csrf_token` and `user_agent` don't.
 */
const showsWho =
  /^(?!.*[cx]srf).*(?:auth|token|key|secret|signature|session|password|user(?!_?agent)|identity|account)/i
/**
 * One object for all, since `withoutFilled` finds it again by identity.
 */
const usual = signInWithCookie('PHPSESSID')

/** `$response->withStatus(401)`: what stays the same in the next response is kept. */
function responseOf(status: Thing, leads?: Thing): Of<'object'> {
  // `leads` is the place a redirect points to. `withHeader('Location', '/login')->withStatus(302)`
  // first keeps the status and sets the place, then keeps the place and sets the status.
  const response = responseWith(status, unknown, leads)
  response.reads = (name) =>
    native(([first = unknown, second]) => {
      if (name === 'withStatus') return responseOf(first, leads)
      // The status is the second argument here, as the first is the data. Without it the old one
      // stays.
      if (name === 'withJson') return responseOf(second ?? status, leads)
      if (name === 'withRedirect') return responseOf(second ?? plain(302), first)
      const isPlace = /^with(?:Added)?Header$/.test(name) && /^location$/i.test(textIn(first) ?? '')
      // Other methods give the response itself, so a chain of calls doesn't break at one that says
      // nothing about the status.
      return isPlace ? responseOf(status, second) : response
    })
  return response
}

/** Whom the request comes from: within `try`, asking for nobody fails. */
function nobody(way: Way, name: string): Thing {
  // Looked up before the throw, so the way shows that a user was asked for even if the error is
  // caught.
  const found = way.look('user', name)
  if (!way.isPrepared) return found
  way.miss()
  throw new Thrown(errorOf('unauthorized', [plain(401)]))
}

/** `class ServerRequest extends Slim\\Http\\ServerRequest { function getUser(): User { … } }` */
const ownRequest = once(({ program }: Tracing): Located<'type'> | undefined =>
  ['ServerRequest', 'Request']
    .flatMap((name) => program.defining('php', name).flatMap(({ types }) => types.get(name) ?? []))
    .find(({ code }) => code.sort === 'class' && code.bases.length > 0),
)

function requestOf(way: Way, { contract, path }: Reading, name: string | undefined): Handed {
  // `way.look` is for what shows who asks, `way.read` for the rest. On an incomplete way,
  // everything is read plainly.
  const read = (place: 'header' | 'cookie' | 'query') => (called: string) =>
    showsWho.test(called) && !way.incomplete ? way.look(place, called) : way.read(place, called)
  const sent = native(() => objectOf({}, (called) => way.read('body', called)))
  // A name that can't be read is unknown within the handler, but in middleware it counts as a look
  // without a name.
  const asked = (place: 'header' | 'cookie' | 'query') =>
    native(([called]) =>
      textIn(called) ? read(place)(textIn(called)!) : way.isLast ? unknown : way.look(place, ''),
    )
  const all = (place: 'header' | 'cookie' | 'query') => native(() => objectOf({}, read(place)))
  // Method, path and route name are known, but a function that asks for them may decide by route.
  // That is noted when the program calls the method, not while the request is built.
  const seen = (one: Thing) =>
    native(() => {
      way.seeRoute()
      return one
    })
  // Shared by all who hold this request: what middleware sets with `withAttribute('user', …)`, the
  // handler finds with `getAttribute('user')`.
  const attributes = new Map<string, Thing>()
  const route = objectOf({ getName: seen(plain(name ?? null)), '...': unknown })
  const request = objectOf(
    {
      ...Object.fromEntries(
        'getHeader getHeaderLine hasHeader'.split(' ').map((one) => [one, asked('header')]),
      ),
      ...Object.fromEntries('getQueryParam getParam'.split(' ').map((one) => [one, asked('query')])),
      getCookieParam: asked('cookie'),
      getCookieParams: all('cookie'),
      getQueryParams: all('query'),
      ...(way.incomplete && { getParsedBody: sent, getUploadedFiles: sent }),
      getMethod: seen(plain(contract.method)),
      getUri: native(() => objectOf({ getPath: seen(plain(path)), '...': unknown })),
      // A request is never changed, but nobody looks at the one before.
      withAttribute: native(([called, value = unknown]) => {
        attributes.set(textIn(called) ?? '', value)
        return request
      }),
      getAttribute: native(([called]) => {
        const said = textIn(called) ?? ''
        // `route` and `__route__` are both names for the matched route, whatever else has been set
        // under them.
        if (/route__?$|^route$/i.test(said)) return route
        // What middleware has set goes first. Only a telling name that nobody set counts as asking
        // for the user.
        return attributes.get(said) ?? (showsWho.test(said) ? way.look('user', said) : unknown)
      }),
    },
    (called) => {
      // A class of the program's own may be around it.
      if (called === 'serverRequest') return request
      if (/^with/.test(called)) return native(() => request)
      // Undefined leaves the method to the program's own request class. Without such a class,
      // `getUser` or `getIdentity` asks for somebody who isn't there.
      const isOwn = request.type !== undefined || !/^get\w*(?:User|Identity|Account)$/.test(called)
      return isOwn ? undefined : native(() => nobody(way, called))
    },
  )
  // Set after the object is made, which is early enough: the function above looks at `type` only
  // when it is called.
  const type = ownRequest(way.tracer)
  if (type) request.type = type
  return {
    request,
    // A handler gets request, response and route arguments, the last of them unknown. Middleware
    // with up to two parameters gets an object whose `handle` goes on to the next function.
    args({ code: { parameters } }, next) {
      const response = responseOf(plain(200))
      if (way.isLast) return [request, response, unknown]
      // Version 3 handed over the response, too.
      return parameters.length > 2 ? [request, response, next] : [request, objectOf({ handle: next })]
    },
    answer(given) {
      // A 302 from middleware that asked who is there counts as refused with 401. The same
      // redirect from the handler is an ordinary answer.
      const status = given.is === 'object' ? statusIn(given.members.get('status')) : undefined
      // Middleware leads to where people sign in.
      if (/^30[237]$/.test(status ?? '') && way.isForWho && !way.isLast)
        return new End('refused', '401', given)
      return endWith(way, given)
    },
  }
}

const lastOf = (path: string) => path.split(/[.\\]/).at(-1)!

/** What functions of packages do: `$this->session->get('user')`, `$factory->createResponse(401)`. */
function calledIn(way: Way, { path, args }: ForeignCall, route: () => Thing): Thing | undefined {
  // Undefined means that the call isn't understood here, and `languageOf` then asks the language
  // it builds on.
  const [first] = args
  const name = lastOf(path)
  if (/Container\.get$/.test(path)) return keptAs(way, textIn(first))
  if (name === 'createResponse') return responseOf(first ?? plain(200))
  if (path.endsWith('RouteContext.fromRequest')) return objectOf({ getRoute: native(route), '...': unknown })
  if (/session/i.test(path) && /^(?:get|has|exists|offsetGet)$/.test(name))
    return way.look('session', textIn(first) ?? '')
  return /^is_?(?:logged|signed|authenticated)/i.test(name) ? way.look('user', name) : undefined
}

/** `TokenMiddleware::class` of a package */
function nameOf(one: Value): string {
  // Anything but a reference to a class gives an empty name, which `meet` takes as not its
  // business.
  const type = one.is === 'outside' && one.path === 'type' ? one.types?.[0]?.type : undefined
  return type?.is === 'named' ? lastOf(type.name) : ''
}

/** `new JwtAuthentication(['path' => '/api', 'ignore' => ['/api/token']])` looks at some addresses alone. */
function spared({ below }: Way, one: Value): boolean {
  // Only these two packages are known to take such options; other guards are never spared.
  const isGuard = one.is === 'outside' && /(?:Jwt|HttpBasic)Authentication\(\)$/.test(one.path)
  const said = isGuard ? membersOf(one.args?.[0]) : new Map<string, Value>()
  const isAt = (name: string): boolean | undefined => {
    const value = said.get(name)
    if (!value) return undefined
    const places = [plainTextOf(value) ?? listOfTexts(value)].flat()
    // A slash ends both sides, so `/api` covers `/api/users` but not `/apis`, and `/` covers
    // everything.
    return places.some((place) => `${below}/`.startsWith(`${place.replace(/\/$/, '')}/`))
  }
  // An option that isn't given is undefined and spares nothing. With the options above, `/login`
  // is spared for lying outside `path` and `/api/token` for being ignored, while `/api/cars` is
  // guarded.
  return isAt('path') === false || isAt('ignore') === true
}

/** What the program keeps in its container: `$container->get('key.header')` */
function keptAs(way: Way, name: string | undefined): Thing | undefined {
  const made = name === undefined ? undefined : servicesOf(way.tracer).get(name)
  // A function in the container is a factory, so what it returns is the service; other values are
  // the service themselves.
  return made && (made.is === 'function' ? way.call(started(made, true), []) : started(made, true))
}

/** `$_SERVER['REDIRECT_HTTP_AUTHORIZATION']`, wherever the program keeps that */
const ofServer = /(?:^|\.)(?:REDIRECT_)*HTTP_AUTHORIZATION$/

function languageOf(): Language {
  // Laravel's reading of PHP is the base, and what stands after its spread below replaces its
  // entries.
  const { kept: _, ...php } = laravelLanguage({
    signIn: () => usual,
    permitsGuests: () => false,
    isNamed: () => undefined,
  })
  // Each name in the session counts as asking who is there, but a cookie only with a telling name:
  // `theme` is merely unknown.
  const values = (way: Way, place: 'session' | 'cookie') =>
    objectOf({}, (name) => (place === 'session' || showsWho.test(name) ? way.look(place, name) : unknown))
  return {
    ...php,
    call: (way, call) =>
      calledIn(way, call, () => {
        // Goes through the request's own `getAttribute`, which `requestOf` puts on each request,
        // so both ways to the route give the same object.
        const request = way.request
        return request?.is === 'object'
          ? way.call(request.members.get('getAttribute')!, [plain('route')])
          : unknown
      }) ?? php.call(way, call),
    make: (_, { path, args }) => (/Response$/.test(path) ? responseOf(args[0] ?? plain(200)) : undefined),
    kept: (way, path) => (ofServer.test(path) ? way.look('header', 'Authorization') : undefined),
    named(way, name) {
      if (name === '_SESSION') return values(way, 'session')
      if (ofServer.test(name)) return way.look('header', 'Authorization')
      return name === '_COOKIE' ? values(way, 'cookie') : undefined
    },
    meet(way, one, next) {
      // Checked first, as a guard that skips this address mustn't be obeyed here.
      if (spared(way, one)) return way.call(next, [])
      const name = nameOf(one)
      // Packages begin a session for whoever comes.
      if (/Session(?:Start)?(?:Middleware)?$/.test(name)) return way.call(next, [])
      // A package's middleware is known by its class name alone. For others, undefined leaves them
      // to be followed some other way.
      return name ? way.obey(foreignGuard(outside(name)), next) : undefined
    },
    // The request passes for whatever request type a function names, as `getHeaderLine` gives it
    // away. Undefined leaves the question open.
    isOf: (one, name) =>
      one.is === 'object' && one.members.has('getHeaderLine') && /Request/.test(name) ? true : undefined,
    user: () => [usual],
  }
}

/** Whom middleware knows by a header, it puts into the session for the handler: nobody signs in with that. */
function withoutFilled(guard: Guard, ways: Outcomes): Guard {
  // Looks are listed in the order they were made, so those from `lookedBefore` on belong to the
  // handler, if the way got that far.
  const looks = ways.flatMap(({ way }) =>
    way.looked.map(({ place }, at) => ({ place, isLast: way.isLast && at >= way.lookedBefore })),
  )
  // Holds when middleware looked at a header and the session was looked at by nobody but the
  // handler.
  const isFilled =
    looks.some(({ place, isLast }) => place === 'header' && !isLast) &&
    looks.every(({ place, isLast }) => place !== 'session' || isLast)
  const all = [...(guard.by ? [guard.by] : []), ...(guard.or ?? [])]
  // The session cookie is taken out and the next way to sign in moves up: a cookie or a bearer
  // token becomes the bearer token alone.
  const [by, ...or] = isFilled ? all.filter((one) => one !== usual) : all
  // If the cookie was the only way to sign in, the guard stays as it was rather than naming none.
  return by ? { ...guard, by, or } : guard
}

/**
 * Who may call an operation, by the middleware before it and its handler.
 * @param functions in the order in which a request meets them
 * @param name what the program calls the route
 */
export function guardOfChain(reading: Reading, functions: readonly Value[], name: string | undefined): Guard {
  const { tracer, contract, path }: { tracer: Tracing } & Reading = reading
  const language = languageOf()
  const chain: Chain = {
    language,
    // Makes a request with attributes of its own, so what is set on one doesn't show on another.
    handOver: (way) => requestOf(way, reading, name),
    asked: { method: contract.method, path },
    functions,
    hasHandler: true,
  }
  // Keeps the handler without its middleware for this contract, for whoever asks about it alone;
  // `slice` also copes with an empty list.
  handlers.set(contract, { ...chain, functions: functions.slice(-1) })
  const ways = waysThrough(tracer, chain)
  // What a login refuses is a wrong password, or a form that isn't ours.
  if (signsInThere.test(path) && ways.some(({ isReached }) => isReached)) return { does: 'answers' }
  // The ways are needed twice, as the guard by itself doesn't tell where in the chain something
  // was looked at.
  return withoutFilled(judgeHandler(tracer, language, ways), ways)
}
