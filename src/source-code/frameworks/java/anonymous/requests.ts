/*
 * Models what a filter, interceptor, aspect or resolver is handed, and judges how it ends.
 * handedTo makes one request and one response, and `args` picks among them and their relatives by
 * the type name of each parameter. While the code is followed, questions about credentials go to
 * `way.look`, other details are mostly unknown, and refusing calls such as `sendError` throw End
 * at once. If the code returns instead, `answer` reads the outcome from the kind of method and
 * from what it gave.
 */
import type { Located } from '../../../program/values'
import { End } from '../../../sign-in/anonymous/ends'
import {
  type Given,
  isMissing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  started,
  type Thing,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Handed, Way } from '../../../sign-in/anonymous/way'
import { handlerOf } from '../annotations-sought'
import { cookieIn, sourceWithNames } from '../credentials'
import type { Sight } from '../sight'
import { sessionCookie } from '../sign-in'
import { natives, nothing, orNothing, showsWho, statusIn, typeName } from './words'

// An anonymous request as servlets, Spring and JAX-RS hand it to filters and interceptors.

const isKey = /token|key|secret|sig(?:nature)?$|jwt|auth|ticket|session/i
/** The cookie that the current code looks for, in a list of all; only the running program may know its name. */
const cookieSought = (way: Way) => way.look('cookie', cookieIn(sourceWithNames(way.tracer, way.module)) ?? '')

/** `web.getAttribute("user", RequestAttributes.SCOPE_SESSION)` */
const isOfSession = (one: Thing | undefined): boolean =>
  one?.is === 'started' && one.value.is === 'outside' && /\bSCOPE_SESSION$/.test(one.value.path)

/** Execution paths that read a parameter whose name only the running program knows. */
export const readingUnnamed = new WeakSet<Way>()

function requestOf(way: Way, sight: Sight): Of<'object'> {
  // 'path' is the whole address and 'below' the part after the context path. With '/shop/cars' and
  // '/cars', getContextPath cuts 10 - 5 characters and gives '/shop'.
  const address = (of: 'path' | 'below') => () => sight.text(of)
  const header = ([name]: Given) => {
    const said = textIn(name)
    // Callers don't send that: a gateway adds it.
    if (/gate_?way|\b(?:inner|internal)\b/i.test(said ?? '')) return something
    // A header whose name can't be read is looked up like a credential. `Authorization` is looked
    // up too, while `Accept`, `User-Agent` and `X-CSRF-Token` don't match showsWho and stay
    // unknown.
    return said === undefined || showsWho.test(said) ? way.look('header', said ?? '') : unknown
  }
  const user = () => way.look('user', '')
  const ofSession = () => way.look('cookie', sessionCookie(way.tracer, way.module.path))
  // What a session holds about a user hangs on the session cookie, so `getAttribute("user")` looks
  // for that cookie. An unreadable name counts as 'user' here, whereas the request's own
  // `getAttribute` leaves it unknown.
  const session = objectOf({
    ...natives('getAttribute getValue', ([name]) =>
      showsWho.test(textIn(name) ?? 'user') ? ofSession() : unknown,
    ),
    '...': unknown,
  })
  const headers = objectOf({
    ...natives('getFirst get getHeader getHeaderString getRequestHeader containsKey getOrEmpty', header),
    getAuthorization: native(() => way.look('header', 'Authorization')),
    '...': unknown,
  })
  const cookie = native(([name]) => way.look('cookie', textIn(name) ?? ''))
  const url = objectOf({
    ...natives('getPath getRequestUri getAbsolutePath toString value pathWithinApplication', address('path')),
    '...': unknown,
  })
  const request: Of<'object'> = objectOf({
    ...natives('getRequestURI getRequestURL', address('path')),
    ...natives('getServletPath getPathInfo', address('below')),
    ...natives('getUriInfo getURI getPath', () => url),
    getContextPath: native(() =>
      plain(sight.ask('context', ({ path, below }) => path.slice(0, path.length - below.length))),
    ),
    ...natives('getMethod name getMethodValue', () => sight.text('method')),
    ...natives('getHeader getHeaders getHeaderString getRequestHeader getRequestHeaders', (args) =>
      args.length > 0 ? header(args) : headers,
    ),
    ...natives('getParameter getParameterValues', ([name]) => {
      const said = textIn(name)
      // Kept beside the way in a weak set, so the note doesn't hold the way in memory.
      if (said === undefined) readingUnnamed.add(way)
      // `apiKey` is looked up as a credential, `page` merely read. An incomplete way reads both.
      // isKey can't match the empty text, so `said` is real text wherever `look` gets it.
      // orNothing swaps a missing value for `nothing`, which the `fails` of javaLanguage
      // recognises by identity.
      return isKey.test(said ?? '') && !way.incomplete
        ? way.look('query', said!)
        : orNothing(way.read('query', said))
    }),
    getCookies: native(() => cookieSought(way)),
    // `getSession(false)` gives none where there isn't one.
    getSession: native(([makes]) => (makes?.is === 'plain' && !makes.value ? ofSession() : session)),
    ...natives('getAttribute getProperty', ([name, scope]) =>
      !showsWho.test(textIn(name) ?? '') ? unknown : isOfSession(scope) ? ofSession() : user(),
    ),
    ...natives('getUserPrincipal getRemoteUser getAuthType isUserInRole getPrincipal', user),
    getSecurityContext: native(() => securityContext(way)),
    ...natives('getNativeRequest getRequest', () => request),
    getResponse: native(() => responseOf()),
    abortWith: native(([response]) => {
      const said = response?.is === 'object' ? response.members.get('status') : undefined
      throw new End('refused', statusIn(said))
    }),
    '...': unknown,
  })
  // `handlerOf` runs when the filter calls `getResourceMethod`, not while the request is being
  // built.
  request.members.set('cookie', cookie)
  request.members.set(
    'getResourceMethod',
    native(() => way.call(way.member(handlerOf(way, sight), 'getMethod'), [])),
  )
  return request
}

/** The response that a filter is handed: with such a status it refuses the request. */
export function responseOf(): Thing {
  const status = ([said]: Given) => {
    const code = statusIn(said)
    // Both sides are text of three digits, so their order as text is their order as numbers: '401'
    // refuses, '200' and '302' let the code go on. A status that can't be read doesn't refuse
    // either, unlike in `sendError`, which ends the request whatever it is given.
    if (code !== undefined && code >= '400') throw new End('refused', code)
    return something
  }
  return objectOf({
    ...natives('setStatus setStatusCode setRawStatusCode', status),
    sendError: native(([said]) => {
      throw new End('refused', statusIn(said))
    }),
    sendRedirect: native(() => {
      throw new End('refused', '302')
    }),
    '...': unknown,
  })
}

/** `Response.status(UNAUTHORIZED).entity(…).build()` */
export function builtResponse(status: Thing): Of<'object'> {
  // Any member other than `status` is a method that gives the same response, so the status
  // survives `.entity(…).build()` and can be read by statusIn at the end of the chain.
  const response: Of<'object'> = objectOf({ status }, () => native(() => response))
  return response
}

export const securityContext = (way: Way): Thing =>
  objectOf({
    ...natives('getAuthentication getSubject isUserInRole', () => way.look('user', '')),
    // `who.getUserPrincipal().getName()` fails without one.
    getUserPrincipal: native(() => (isMissing(way.look('user', '')) ? nothing : something)),
    '...': unknown,
  })

/**
 * What a return means in `answer`. kindOf tries the method's name first, then its annotation, then
 * its parameters, so a `preHandle` is judged by its result even if it were handed a chain.
 */
type Kind = 'passes by returning' | 'says whether it passes' | 'hands on' | 'may answer'

/** How methods of filters, interceptors and resolvers let a request pass. */
const kindOf = ({ code }: Located<'function'>): Kind =>
  /^(?:preHandle|isAccessAllowed|onAccessDenied)$/.test(code.name)
    ? 'says whether it passes'
    : // `@RequestFilter HttpResponse<?> check(…)` of Micronaut gives null where a request may go on.
      code.marks.some((one) => one.name === 'RequestFilter') && typeName(code.returns) !== 'void'
      ? 'may answer'
      : code.parameters.some(({ type }) => /(?:Chain|^ProceedingJoinPoint)$/.test(typeName(type)))
        ? 'hands on'
        : 'passes by returning'

export function handedTo(way: Way, filter: Located<'function'>, sight: Sight): Handed {
  const request = requestOf(way, sight)
  const response = responseOf()
  // A function, so that the handler is sought when a parameter needs it.
  const handler = () => handlerOf(way, sight)
  const exchange = objectOf({
    getRequest: native(() => request),
    getResponse: native(() => response),
    ...natives('getPrincipal getSession', () => way.look('user', '')),
    '...': unknown,
  })
  const kind = kindOf(filter)
  return {
    request,
    args({ code, self }, next) {
      // One native serves as `doFilter`, `filter` and `proceed`. It drops the arguments, so a
      // wrapped request that a filter passes on isn't seen by what comes next.
      const goOn = native(() => way.call(next, []))
      const chain = objectOf({ doFilter: goOn, filter: goOn, proceed: goOn, '...': unknown })
      const spares = sparing(way, self && started(self, true))
      // Has to come before the parameters are made: where `shouldNotFilter` says yes, the throw
      // keeps the filter's body from being followed at all.
      if (spares && way.decide(way.call(spares, [request]))) throw new End('passed')
      return code.parameters.map(({ type }) => {
        const name = typeName(type)
        if (/Exchange$/.test(name)) return exchange
        if (/Request(?:Context)?$/.test(name)) return request
        if (/Response$/.test(name)) return response
        if (/Chain$/.test(name)) return chain
        if (name === 'MethodParameter') return marked
        if (name === 'SecurityContext') return securityContext(way)
        if (name === 'HttpSession') return way.call(way.member(request, 'getSession'), [])
        if (/JoinPoint$/.test(name)) return joinPoint(way, handler(), goOn)
        // `new SaInterceptor(handler -> …)`
        return name === 'Object' || !type ? handler() : something
      })
    },
    answer(given) {
      if (kind === 'may answer')
        return new End(way.decide(given) ? 'refused' : 'passed', statusIn(given), given)
      // A method that could hand on but returned has stopped the request, so its return is a
      // refusal whatever it gives. `preHandle` passes if its result is decided as true, and the
      // last kind passes just by returning.
      const isPassed = kind === 'hands on' ? false : kind === 'passes by returning' || way.decide(given)
      return new End(isPassed ? 'passed' : 'refused', isPassed ? undefined : statusIn(given), given)
    },
  }
}

/** What an aspect is told of the handler that it stands around. */
function joinPoint(way: Way, handler: Thing, proceed: Thing): Thing {
  // `point.getSignature().getMethod()` thus leads to the handler's method, whose annotations an
  // aspect may ask for.
  const method = native(() => way.call(way.member(handler, 'getMethod'), []))
  const signature = objectOf({ getMethod: method, '...': unknown })
  return objectOf({ proceed, getSignature: native(() => signature), '...': unknown })
}

/** The parameter that a resolver fills in has the annotation that it looks for. */
const marked = objectOf({
  hasParameterAnnotation: native(() => plain(true)),
  getParameterAnnotation: native(([type]) => {
    // Made anew for each call, because the type asked for is written onto it; a shared object
    // would carry the type of an earlier question.
    const one = objectOf({ '...': unknown })
    if (type?.is === 'started' && type.value.is === 'type') one.type = type.value
    return one
  }),
  '...': unknown,
})

/** `shouldNotFilter(request)` says of some requests that a filter isn't asked. */
function sparing(way: Way, self: Thing | undefined): Thing | undefined {
  const value = self?.is === 'started' ? self.value : undefined
  const typed = value?.is === 'object' ? value.type : value?.is === 'instance' ? value.typed : undefined
  const meaning = typed && way.tracer.meanings.of(typed)
  const code =
    meaning?.is === 'defined' && meaning.code.methods.find(({ name }) => name === 'shouldNotFilter')
  if (!code) return undefined
  // Bound to the filter itself and to the scope of the module that defines its class, so that the
  // method can read the filter's fields and that module's names.
  return started({ is: 'function', code, scope: meaning.module.scope, ...(value && { self: value }) }, true)
}
