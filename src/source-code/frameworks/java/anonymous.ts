/*
 * Models a request without a sign-in as Java filters, interceptors and aspects see it, so that
 * their code can be run until it passes or refuses. `handedTo` builds the request, response,
 * exchange and chain, hands them out by parameter type, and turns what the method returns into an
 * `End`. `javaLanguage` supplies the rules of the language and its packages, with `call` trying
 * its cases in order and giving undefined where none applies. What shows who sends a request is
 * mostly asked of `way`, which also carries the request that library calls go back to. Refusals
 * and early passes leave by `End` or `Thrown` exceptions, so a step after them isn't reached.
 */
import type { Expression, Type } from '../../code'
import type { SignIn } from '../../program/contract'
import { fitting } from '../../program/fitting-pattern'
import { type Located, plainTextOf, type Value } from '../../program/values'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { errorOf, lacksSomething, noToken } from '../../sign-in/anonymous/foreign'
import { not, same } from '../../sign-in/anonymous/operators'
import {
  decided,
  type Given,
  isMissing,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  started,
  type Thing,
  textIn,
  unknown,
} from '../../sign-in/anonymous/things'
import type { ForeignCall, Handed, Language, Way } from '../../sign-in/anonymous/way'
import { statusNamed } from '../status'
import { handlerOf } from './annotations-sought'
import { cookieIn, sourceWithNames } from './credentials'
import { fits } from './path-patterns'
import { allHold, negated, type Perhaps, someHold } from './perhaps'
import { settingNamed } from './settings'
import type { Sight } from './sight'
import { sessionCookie } from './sign-in'

// An anonymous request as servlets, Spring and JAX-RS hand it to filters and interceptors, and what packages of Java do
// with it.

const showsWho =
  /^(?!.*[cx]srf).*(?:auth|token|key|secret|signature|session|principal|user(?!-?agent)|login|jwt|identity)/i
/**
 * Narrower than `showsWho`, as it is meant for parameters of the address: `userId` or `principal`
 * there says what is asked for, while `token` or `sign_key` may be a credential.
 */
const isKey = /token|key|secret|sig(?:nature)?$|jwt|auth|ticket|session/i
const lastOf = (path: string) => path.split('.').at(-1)!
/**
 * Types without a name, and parameters without a type, give an empty text, so the patterns for
 * `Request`, `Chain` and the like fail on them without a check for undefined.
 */
const typeName = (type: Type | undefined) => (type?.is === 'named' ? lastOf(type.name) : '')

/** `401`, `HttpStatus.UNAUTHORIZED`, `SC_UNAUTHORIZED` */
function statusIn(one: Thing | undefined): string | undefined {
  // A status is a text of exactly three digits from 100 to 599: the number 401 gives "401", while
  // 0 or 20000 gives undefined and isn't taken for a status.
  if (one?.is === 'plain') return /^[1-5]\d\d$/.exec(String(one.value))?.[0]
  // Responses made by `builtResponse` keep their status as a member, which may itself be a number
  // or a constant, hence the second round.
  if (one?.is === 'object') return statusIn(one.members.get('status'))
  return one?.is === 'started' && one.value.is === 'outside' ? statusNamed(lastOf(one.value.path)) : undefined
}

/**
 * The return type `never` lets `demand` give this back as if it were a value. The error carries
 * 401 as its argument.
 */
const refuse = (): never => {
  throw new Thrown(errorOf('unauthorized', [plain(401)]))
}

/**
 * For whatever can't go on without a value: one that is there comes back unchanged. The miss has
 * to be noted before `refuse`, because that throws.
 */
const demand = (way: Way, one: Thing): Thing => {
  if (!isMissing(one)) return one
  way.miss()
  return refuse()
}

/** The cookie that the current code looks for, in a list of all; only the running program may know its name. */
const cookieSought = (way: Way) => way.look('cookie', cookieIn(sourceWithNames(way.tracer, way.module)) ?? '')

/** `web.getAttribute("user", RequestAttributes.SCOPE_SESSION)` */
const isOfSession = (one: Thing | undefined): boolean =>
  one?.is === 'started' && one.value.is === 'outside' && /\bSCOPE_SESSION$/.test(one.value.path)

/**
 * One native function is shared by all names in the list, which are parted by single spaces. Later
 * entries of an object literal replace earlier ones of the same name, so the order of these
 * spreads matters where names meet.
 */
const natives = (names: string, does: (args: Given) => Thing): Record<string, Thing> =>
  Object.fromEntries(names.split(' ').map((name) => [name, native(does)]))

/** Execution paths that read a parameter whose name only the running program knows. */
export const readingUnnamed = new WeakSet<Way>()

function requestOf(way: Way, sight: Sight): Of<'object'> {
  // The address is asked for when the code calls the method, not when the request is built. `path`
  // is the whole one and `below` the rest after the context: for "/shop/cars" and "/cars",
  // `getContextPath` keeps the first 10 - 5 = 5 characters, "/shop".
  const address = (of: 'path' | 'below') => () => sight.text(of)
  // Looks up a header by its name. The test for gateways must come first, since a name such as
  // `X-Gateway-Token` would otherwise count as a credential that the caller lacks.
  const header = ([name]: Given) => {
    const said = textIn(name)
    // Callers don't send that: a gateway adds it.
    if (/gate_?way|\b(?:inner|internal)\b/i.test(said ?? '')) return something
    // A name that can't be read is looked up as an empty one, as it may be that of a credential.
    // `User-Agent` and `X-CSRF-Token` are left unknown, because `showsWho` excludes both.
    return said === undefined || showsWho.test(said) ? way.look('header', said ?? '') : unknown
  }
  const user = () => way.look('user', '')
  const ofSession = () => way.look('cookie', sessionCookie(way.tracer, way.module.path))
  // An attribute whose name can't be read is treated as "user", so it leads to the session cookie.
  // One named "cart" says nothing of who is there and stays unknown.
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
  // The object refers to itself in `getNativeRequest` and `getRequest`. That works because these
  // functions run after the constant has been set.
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
      // An unreadable name is noted in `readingUnnamed` and then read as an ordinary parameter.
      // `isKey` fails on the empty text that stands in for it, so `said!` is reached with a real
      // name. While `way.incomplete` holds, even `token` is read as an ordinary input, and a lack
      // of it becomes `nothing`.
      const said = textIn(name)
      if (said === undefined) readingUnnamed.add(way)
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
      // A response that isn't an object, or has no status, still ends the request as refused, with
      // the status left undefined.
      const said = response?.is === 'object' ? response.members.get('status') : undefined
      throw new End('refused', statusIn(said))
    }),
    '...': unknown,
  })
  request.members.set('cookie', cookie)
  // Asked for by `call` when it meets `routes.find(request).isAnnotationPresent(Open.class)`, so
  // the name has to stay the same in both places. The handler is built at the time of the call.
  request.members.set(
    'getResourceMethod',
    native(() => way.call(way.member(handlerOf(way, sight), 'getMethod'), [])),
  )
  return request
}

/** The response that a filter is handed: with such a status it refuses the request. */
function responseOf(): Thing {
  const status = ([said]: Given) => {
    // Statuses are compared as texts, which orders them like numbers because `statusIn` gives
    // three digits each time. With "403" the filter ends here as refused; with "200", or a status
    // that can't be read, its code runs on.
    const code = statusIn(said)
    if (code !== undefined && code >= '400') throw new End('refused', code)
    return something
  }
  return objectOf({
    ...natives('setStatus setStatusCode setRawStatusCode', status),
    sendError: native(([said]) => {
      // Sending an error refuses the request whatever its status is, even one that can't be read.
      throw new End('refused', statusIn(said))
    }),
    sendRedirect: native(() => {
      throw new End('refused', '302')
    }),
    '...': unknown,
  })
}

/** `Response.status(UNAUTHORIZED).entity(…).build()` */
function builtResponse(status: Thing): Of<'object'> {
  // Any other method gives the same object back, so a chain of builder calls of whatever length
  // ends in the response that it began with. In
  // `Response.status(UNAUTHORIZED).entity(text).build()`, the status survives both later calls.
  const response: Of<'object'> = objectOf({ status }, () => native(() => response))
  return response
}

const securityContext = (way: Way): Thing =>
  objectOf({
    ...natives('getAuthentication getSubject isUserInRole', () => way.look('user', '')),
    // `who.getUserPrincipal().getName()` fails without one.
    getUserPrincipal: native(() => (isMissing(way.look('user', '')) ? nothing : something)),
    '...': unknown,
  })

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

/**
 * Request, response and exchange are made once and shared by all parameters and by the check of
 * `shouldNotFilter`. `args` prepares what the method is called with, and `answer` judges what it
 * returned, by the kind that is settled here from the filter's code.
 */
export function handedTo(way: Way, filter: Located<'function'>, sight: Sight): Handed {
  const request = requestOf(way, sight)
  const response = responseOf()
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
      // Spring, servlets and aspects go on by different names, so `doFilter`, `filter` and
      // `proceed` are one function. It calls `next` without arguments.
      const goOn = native(() => way.call(next, []))
      const chain = objectOf({ doFilter: goOn, filter: goOn, proceed: goOn, '...': unknown })
      const spares = sparing(way, self && started(self, true))
      // This comes before the parameters are made: where `shouldNotFilter` holds for the request,
      // the filter's own code isn't run and the request has passed.
      if (spares && way.decide(way.call(spares, [request]))) throw new End('passed')
      // Parameters are filled by the end of their type's name, and the first test that fits wins.
      // `preHandle(HttpServletRequest, HttpServletResponse, Object)` gets the request, the
      // response and the handler. A type that none of the tests knows gets `something`, so that it
      // isn't mistaken for a lack.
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
      // The meaning is turned round here: an answer that counts as true is a refusal, and null
      // lets the request go on.
      if (kind === 'may answer')
        return new End(way.decide(given) ? 'refused' : 'passed', statusIn(given), given)
      // A method with a chain that comes to its own return is refused, so passing has to come
      // about through `next`. Others pass by returning, and `preHandle` and its like by what they
      // return: false gives a refusal, with a status if the returned value has one.
      const isPassed = kind === 'hands on' ? false : kind === 'passes by returning' || way.decide(given)
      return new End(isPassed ? 'passed' : 'refused', isPassed ? undefined : statusIn(given), given)
    },
  }
}

/** What an aspect is told of the handler that it stands around. */
function joinPoint(way: Way, handler: Thing, proceed: Thing): Thing {
  // Found when asked for, so `getSignature().getMethod()` of an aspect leads to the same
  // annotations that an interceptor gets from its handler.
  const method = native(() => way.call(way.member(handler, 'getMethod'), []))
  const signature = objectOf({ getMethod: method, '...': unknown })
  return objectOf({ proceed, getSignature: native(() => signature), '...': unknown })
}

/** The parameter that a resolver fills in has the annotation that it looks for. */
const marked = objectOf({
  hasParameterAnnotation: native(() => plain(true)),
  getParameterAnnotation: native(([type]) => {
    // The annotation takes on the type it was asked by if the program defines that. For a type
    // from a package it stays without one, and its members are unknown.
    const one = objectOf({ '...': unknown })
    if (type?.is === 'started' && type.value.is === 'type') one.type = type.value
    return one
  }),
  '...': unknown,
})

/** `shouldNotFilter(request)` says of some requests that a filter isn't asked. */
function sparing(way: Way, self: Thing | undefined): Thing | undefined {
  // The filter may be an object already built or an instance known by its type; both lead to the
  // class whose methods are searched. Without a class or such a method the result is undefined,
  // and `args` goes on to the parameters.
  const value = self?.is === 'started' ? self.value : undefined
  const typed = value?.is === 'object' ? value.type : value?.is === 'instance' ? value.typed : undefined
  const meaning = typed && way.tracer.meanings.of(typed)
  const code =
    meaning?.is === 'defined' && meaning.code.methods.find(({ name }) => name === 'shouldNotFilter')
  if (!code) return undefined
  // The function runs in the scope of the module that defines the class, and with the filter as
  // its `self`, so that it can read the fields of the filter.
  return started({ is: 'function', code, scope: meaning.module.scope, ...(value && { self: value }) }, true)
}

/** `if (Modes.isDesktop()) …`: who may call is described for a program that others use. */
const isTrial =
  /^is(?:Desktop|Dev(?:elopment)?|Local|Debug|Mock|Test(?:ing)?|\w*Compatibility|\w*Legacy)(?:Mode|Env(?:ironment)?|Profile)?(?:Enabled|Active)?$/
const nameOf = (to: Expression): string => (to.is === 'name' || to.is === 'member' ? to.name : '')

/** What a handler is given in place of a user, or of what a request lacks: any question to it is an error. */
export const nothing: Thing = { ...missing }
/**
 * `nothing` is a copy of `missing` that is told apart by identity: `fails` compares with `===`.
 * Copying it once more would lose that mark.
 */
export const orNothing = (one: Thing): Thing => (isMissing(one) ? nothing : one)

/** @param usual how users sign in where code reads only what others have found */
export const javaLanguage = (usual: SignIn | undefined): Language => ({
  above: 'super',
  areFieldsFixed: true,
  call,
  // Handles `new` for classes whose making matters by itself; undefined leaves any other to the
  // caller. Names of matchers, exceptions and lists are told by the class name in `path`.
  make(way, { path, args }) {
    // Sa-Token catches it, asks no later rule, and hands on.
    if (path === 'StopMatchException') throw new End('passed')
    // `new Page<>(current, size)`
    if (way.incomplete && args.some(isMissing) && /^(?:Page|BigDecimal|URL|URI)$/.test(path))
      return demand(way, missing)
    if (/RequestMatcher$/.test(path)) return matcherMade(path, args)
    // `new NotAuthorizedException(Response.status(UNAUTHORIZED).build())`
    const status = /Exception$/.test(path) ? args.map(statusIn).find(Boolean) : undefined
    // The first argument with a readable status decides. A response built with 401 gives an error
    // with the number 401, while an exception that has just a message falls through to undefined.
    if (status !== undefined) return errorOf(path, [plain(Number(status))])
    // `new ResponseEntity<>(cars, HttpStatus.OK)`
    const said = path === 'ResponseEntity' ? args.find((one) => statusIn(one) !== undefined) : undefined
    if (said) return builtResponse(plain(Number(statusIn(said))))
    return /^(?:ArrayList|LinkedList|HashSet|LinkedHashSet)$/.test(path)
      ? { is: 'list', items: [] }
      : undefined
  },
  kept(way, path) {
    // `HttpMethod.OPTIONS.matches(request.getMethod())`
    const [, method] = /\b(?:Http|Request)Method\.([A-Z]+)$/.exec(path) ?? []
    // The constant becomes its bare name, so `HttpMethod.OPTIONS` is the text "OPTIONS" and can be
    // compared with what `getMethod` of the request gives.
    if (method) return plain(method)
    // Fields of these types stand for the request at hand. `ResourceInfo` belongs here because the
    // request also answers `getResourceMethod`.
    return /^(?:HttpServletRequest|ContainerRequestContext|ResourceInfo)$/.test(path)
      ? way.request
      : undefined
  },
  lacking,
  fails: (one) => one === nothing,
  gives(way, { name, fixed, returns }) {
    // The name of a method is trusted to tell its result under two conditions: the call is
    // `fixed`, and the return type has a name other than `void`. `Answers.unlogin()` then counts
    // as a response with 401 when the way is about who calls; for incomplete input, `fail` and its
    // like give a failure instead.
    if (!fixed || /^(?:void)?$/.test(typeName(returns))) return undefined
    // `if (user == null) return Answers.unlogin();`
    if (!way.incomplete && way.isForWho && tellsNoUser.test(name)) return builtResponse(plain(401))
    return way.incomplete && tellsFailure.test(name) ? failure() : undefined
  },
  setting: (_, one) => (one.is === 'call' && isTrial.test(nameOf(one.to)) ? plain(false) : undefined),
  isOf: (one, name) =>
    /^(?:HandlerMethod|(?:\w*HttpServlet|Container)(?:Request|Response))$/.test(name)
      ? one.is === 'object'
      : undefined,
  // What a method gives that the class takes from a base: `preHandle` lets pass, and the two
  // methods of Shiro depend on the session. Otherwise, if the last argument is a chain, the base
  // is taken to hand on through it.
  inherited(way, _, name, args) {
    if (name === 'preHandle') return plain(true)
    if (/^(?:isAccessAllowed|onAccessDenied)$/.test(name)) return notSignedIn(way)
    const chain = args.at(-1)
    return chain?.is === 'object' && chain.members.has('doFilter')
      ? way.call(chain.members.get('doFilter')!, [])
      : undefined
  },
  session: () => usual,
  user: () => (usual ? [usual] : undefined),
})

/** `new AntPathRequestMatcher("/login", "POST")` */
const matcher = (args: Given): Thing => {
  // The first argument is the pattern, the second the method, if there is one. A method that is
  // left out, or can't be read, is undefined and puts no condition on the request.
  const [pattern, method] = args.map(textIn)
  return objectOf({
    ...natives('matches matcher', ([request]) => {
      const said = (name: string) => {
        const member = request?.is === 'object' ? request.members.get(name) : undefined
        return member?.is === 'native' ? textIn(member.does([])) : undefined
      }
      const path = said('getServletPath')
      if (pattern === undefined || path === undefined) return unknown
      // With "/login" and "POST", a GET of "/login" fits the pattern but not the method, so the
      // result is false. The path is the one below the context, as `getServletPath` gives it.
      return plain(fits(pattern, path) && (method === undefined || method === said('getMethod')))
    }),
    '...': unknown,
  })
}

/**
 * `Object.hasOwn` keeps names inherited by every object from being taken for a way of joining.
 * Other matchers are read as a pattern and a method.
 */
const matcherMade = (path: string, args: Given): Thing =>
  Object.hasOwn(joining, path) ? joined(joining[path]!, args) : matcher(args)

/** `private final RequestMatcher open = new AntPathRequestMatcher("/login")` */
function matcherKept(value: Value): Thing {
  // Matchers kept in fields are values that haven't been run, so they are rebuilt here as things,
  // with lists and arguments handled by the same function. Nested ones, such as an
  // `OrRequestMatcher` around two others, therefore come out whole. What is neither a matcher nor
  // a plain text is unknown.
  if (value.is === 'list') return { is: 'list', items: value.items.map(matcherKept) }
  const name = value.is === 'outside' ? (value.maker ?? value.path).replace(/\(\)$/, '') : ''
  if (value.is === 'outside' && /RequestMatcher$/.test(name))
    return matcherMade(lastOf(name), (value.args ?? []).map(matcherKept))
  const said = plainTextOf(value)
  return said === undefined ? unknown : plain(said)
}

const joining: Record<string, (all: readonly Perhaps[]) => Perhaps> = {
  OrRequestMatcher: someHold,
  AndRequestMatcher: allHold,
  NegatedRequestMatcher: ([one]) => negated(one),
}

/** `new OrRequestMatcher(new AntPathRequestMatcher("/login"), …)`, also of a list */
const joined = (join: (all: readonly Perhaps[]) => Perhaps, args: Given): Thing => {
  // Lists are opened one level deep, so matchers given singly and in a list are joined alike.
  const parts = args.flatMap((one) => (one.is === 'list' ? one.items : [one]))
  return objectOf({
    ...natives('matches matcher', (given) => {
      const holds = join(
        parts.map((part) => {
          const matches = part.is === 'object' ? part.members.get('matches') : undefined
          const said = matches?.is === 'native' ? matches.does(given) : unknown
          // A part that can't say is undefined rather than false. What this means for the whole is
          // up to `join`, and an undecided whole is given as unknown.
          return said.is === 'plain' ? said.value === true : undefined
        }),
      )
      return holds === undefined ? unknown : plain(holds)
    }),
    '...': unknown,
  })
}

/** What a method gives where there is nothing: `Optional.ofNullable(token).orElseThrow(…)`. */
function lacking(way: Way, name: string, args: Given): Thing | undefined {
  // Each answer is that of an empty text, a null or an empty `Optional`. Names that aren't listed
  // give undefined, which leaves the question open.
  const [first = unknown] = args
  switch (name) {
    case 'isEmpty':
    case 'isBlank':
      return decided(true)
    case 'isPresent':
    case 'equals':
    case 'equalsIgnoreCase':
    case 'startsWith':
    case 'contains':
      return decided(false)
    case 'orElse':
    case 'defaultIfEmpty':
    case 'switchIfEmpty':
      // A default such as null, false or an empty text doesn't make up for the lack, so it is
      // marked as missed for later conditions. A default that counts as true takes the place of
      // the value unmarked.
      return first.is === 'plain' && !first.value ? { ...first, isMissed: true } : first
    case 'orElseGet':
    case 'or':
      return way.call(first, [])
    case 'orElseThrow': {
      // The miss is noted before the supplier is called, as that may itself throw. Without a
      // supplier, the general `noToken` is thrown.
      way.miss()
      throw new Thrown(args.length > 0 ? way.call(first, []) : noToken)
    }
    default:
      return undefined
  }
}

/** What services out of sight were given, who may have filled in what it lacks: `cars.save(car)`. */
export const handedOn = new WeakSet<Thing>()

/**
 * The word must end there or be followed by a capital: `fail`, `failedWith` and `badRequest` fit,
 * `failsafe` doesn't. `makeError` fits by the second half.
 */
const tellsFailure =
  /^(?:fail(?:ed|ure)?|error|badRequest|invalid)(?=[A-Z]|$)|^(?:gen|make|build|return)(?:Fail|Error)/
const tellsNoUser = /^(?:un|not?|need)_?(?:log(?:ged)?_?in|auth\w*)$/i
/**
 * It carries `code` and no `status`, so `statusIn` finds nothing in it. Each call gives a new
 * object.
 */
const failure = () => objectOf({ code: plain(500) })
const findsByKey = /^(?:get|select)By(?:Id|PrimaryKey)$/
/** What makes something of a text can't do that with null, and neither can what takes plain numbers. */
const needsAll =
  /^(?!String\.)[A-Z]\w*\.(?:valueOf|parse(?:Int|Long|Double|Float|Short|Byte)?|fromString)$|^(?:PageHelper\.(?:startPage|offsetPage)|PageRequest\.of)$/
/** `rules.validate(order)` fills in nothing. */
const onlyLooks = /^(?:valid|check|verif|assert|ensure|accepts|supports|(?:is|has|can)[A-Z])/
const checksToken = /(?:^|\.)(?:parse\w*(?:Claims|Jws|Jwt|Token)|decode\w*|verify\w*|validate\w*)$/i

/** `import static org.springframework.util.StringUtils.hasText` */
function withOwner({ module }: Way, path: string): string {
  // Static imports leave out the class, while later cases tell packages apart by it. `hasText`
  // becomes `StringUtils.hasText`, which also makes it count as static because of the capital. A
  // path with a dot, or an owner in lower case, is left alone.
  const from = path.includes('.') ? undefined : module.code.imports.find(({ local }) => local === path)?.from
  const owner = from && lastOf(from)
  return owner && /^[A-Z]/.test(owner) ? `${owner}.${path}` : path
}

/** `openPaths.contains(address)`, `exchange.place().startsWith("/open")` */
const isOfAddress = (one: Thing | undefined): boolean =>
  one?.is === 'plain' && (one.tells !== undefined || /^\/\w/.test(String(one.value)))

/**
 * The order of the cases matters: special ones stand before those that go by a method's name
 * alone, and the first that gives a result ends the search. Some cases have effects, such as
 * noting a miss or making a choice, so moving them changes which ways are followed.
 */
function call(way: Way, { to, path: said, args, self }: ForeignCall): Thing | undefined {
  const path = self ? said : withOwner(way, said)
  const [first = unknown, second = unknown] = args
  const name = lastOf(path)
  if (isOfAddress(self) || args.some(isOfAddress)) way.seeRoute()
  // That of Vert.x, from wherever its context comes
  if (name === 'normalizedPath' && way.request) return way.call(way.member(way.request, 'getRequestURI'), [])
  if (/^(?:Optional|Mono)\.empty$/.test(path)) return plain(undefined)
  // An `Optional` that is empty by itself is a plain undefined. It answers here, as long as it
  // isn't marked as missed: `isPresent` gives false, `isEmpty` true, and `orElse` its default.
  if (self?.is === 'plain' && self.value === undefined && !self.isMissed) {
    if (/^is(?:Present|Empty)$/.test(name)) return plain(name === 'isEmpty')
    if (name === 'orElse') return first
  }
  // `tenant.getKey().equals(key)`, where the request has none
  if (self && isMissing(first) && /^(?:equals(?:IgnoreCase)?|contentEquals|startsWith)$/.test(name))
    return decided(false)
  // `roles.getById(order.getRoleId())` of MyBatis gives null, and not an empty `Optional`.
  if (way.incomplete && isMissing(first) && findsByKey.test(name)) return nothing
  // `asSystem(() -> tenants.find(key))`, where that calls `operation.get()`
  if (self?.is === 'function' && /^(?:get|accept|test|run)$/.test(name)) return way.call(self, args)
  // `tenants.stream().filter(one -> one.getKey().equals(key)).findFirst()`
  if (name === 'filter' && self?.is === 'unknown' && first.is === 'function') {
    // The condition is tried on `something`. If it fails because the request lacks a value, no
    // element can fit and the result is missing; otherwise the list stays unknown.
    const held = way.call(first, [something])
    return held.is === 'plain' && held.isMissed && !held.value ? missing : unknown
  }
  // `Mono.fromCallable(() -> settings.isOpen()).flux().switchMap(isOpen -> …)`
  if (/^(?:switchMap|concatMap|flatMapMany)$/.test(name) && first.is === 'function')
    return way.call(first, [self ?? unknown])
  // `orders.find(id).map(order -> …)`: there may be none.
  const isMaybe = way.isLast && self === unknown && first.is === 'function'
  // `way.choose()` stands last so that a choice is made for these methods alone. When it gives
  // false, there is no order and the function isn't called.
  if (isMaybe && /^(?:map|flatMap|ifPresent)$/.test(name) && !way.choose()) return plain(undefined)
  // `….orElseGet(() -> make(order.getKind()))` is done only for want of one.
  if (way.incomplete && self && self.is !== 'plain' && name === 'orElseGet')
    return self.is !== 'unknown' || way.choose() ? self : way.call(first, [])
  // `private static final ThreadLocal<User> current`, where a filter has put who it is
  if (name === 'get' && self && keepsUser(self)) return way.look('user', '')
  if (name === 'matches' && self?.is === 'started' && self.value.is === 'outside') {
    const kept = matcherKept(self.value)
    if (kept.is === 'object') return way.call(way.member(kept, name), args)
  }
  // Well-known classes come before the guesses by name that follow, which would read some of their
  // methods differently.
  const known = knownByPath(way, path, args)
  if (known) return known
  // `HandlerInterceptor.super.preHandle(…)`
  if (name === 'preHandle') return plain(true)
  // `status` takes its argument; other names are looked up as statuses, and one that isn't known,
  // like that of some builder method, counts as 200.
  if (/^(?:Response|ResponseEntity|ServerResponse|HttpResponse)\.\w+$/.test(path))
    return builtResponse(name === 'status' ? first : plain(Number(statusNamed(name) ?? 200)))
  if (/^(?:find|get|has|is)\w*Annotat\w*$/.test(name) && args.length > 1 && first.is === 'object')
    return way.call(way.member(first, /^(?:has|is)/.test(name) ? 'hasAnnotation' : 'getAnnotation'), [second])
  // `routes.find(request).isAnnotationPresent(Open.class)`
  if (/^(?:get|is|has)\w*Annotation(?:Present)?$/.test(path) && way.request)
    return way.call(way.member(way.call(way.member(way.request, 'getResourceMethod'), []), path), args)
  const compared = /^(?:StringUtils|StrUtil|CharSequenceUtil)\./.test(path)
    ? comparedTexts(name, args)
    : undefined
  if (compared !== undefined) return plain(compared)
  // `environment.getProperty("shop.path")`
  const setting = name === 'getProperty' ? textIn(first) : undefined
  // A text that still has a placeholder in it can't be read, so it is unknown. For a setting that
  // isn't there, a plain second argument is the result: `getProperty("shop.path", "/")` gives "/".
  // Without one it is null.
  if (setting !== undefined) {
    const said = settingNamed(way.tracer.program, setting, way.module.path)
    if (said?.includes('${')) return unknown
    return said === undefined && args.length > 1 && second.is === 'plain' ? second : plain(said ?? null)
  }
  // `environment.getActiveProfiles()`
  if (name === 'getActiveProfiles') {
    const said = settingNamed(way.tracer.program, 'spring.profiles.active', way.module.path)
    return !said || said.includes('${')
      ? unknown
      : { is: 'list', items: said.split(/[\s,]+/).map((one) => plain(one)) }
  }
  // `MapUtils.getString(params, "ids")`
  if (way.incomplete && /^MapUtils?\.get\w+$/.test(path)) return way.call(way.member(first, 'get'), [second])
  // `Kind.valueOf(null)` of an enumeration
  const isOfEnum = name === 'valueOf' && self?.is === 'started' && self.value.is === 'type'
  if (way.incomplete && args.some(isMissing) && (isOfEnum || needsAll.test(path))) return demand(way, missing)
  // `Tokens.verify(null)` throws, of whatever package it is.
  // Of inputs, that isn't sure: `checker.validateAccess(carId, ownerId)` may do with one of them.
  const isUnsure = way.incomplete && /(?:^|\.)validate\w*$/.test(path)
  // With incomplete input, just the first argument is looked at, since others may be optional.
  // Otherwise any missing argument makes the check of a token fail.
  const key = (way.incomplete ? args.slice(0, 1) : args).find(isMissing)
  if (key && !isUnsure && checksToken.test(path)) return demand(way, key)
  const isStatic = to !== undefined && /^[A-Z]/.test(path)
  // `ShopException.fail(Answers.NOT_LOGIN)`
  if (isStatic && /(?:Exception|Error)\.(?:fail|raise|throw\w*|cast)$/.test(path)) throw new Thrown(noToken)
  // Things are noted by identity, so a copy of one isn't known to `handedOn`. Methods that merely
  // look, and static ones, are left out.
  if (!isStatic && !onlyLooks.test(name)) for (const one of args) handedOn.add(one)
  // `R.failed("Which car?")`
  if (way.incomplete && isStatic && tellsFailure.test(name)) return failure()
  // From here on the cases are helpers such as `StringUtils.isBlank(token)`, which need a class in
  // front and an argument to judge.
  if (!isStatic || args.length === 0) return undefined
  if (isSomeText(first) && /^(?:is|has)/.test(name)) return unknown
  switch (name) {
    case 'isEmpty':
    case 'isBlank':
    case 'isNull':
    case 'isNullOrEmpty':
      return not(way, first)
    case 'isAnyEmpty':
    case 'isAnyBlank':
    case 'isContainEmpty':
    case 'hasEmpty':
    case 'hasBlank':
    case 'hasNull':
      // One missing value settles the question. Without one the answer is open, as any of the
      // others may still be empty; the cases for none below work the same way.
      return args.some(isMissing) ? decided(true) : unknown
    case 'isNoneEmpty':
    case 'isNoneBlank':
    case 'isAllNotEmpty':
    case 'isAllNotBlank':
      return args.some(isMissing) ? decided(false) : unknown
    case 'isNotEmpty':
    case 'isNotBlank':
    case 'isNotNull':
    case 'nonNull':
    case 'hasText':
    case 'hasLength':
      // Negating twice gives a yes or no instead of the text itself.
      return not(way, not(way, first))
    case 'equals':
    case 'equalsIgnoreCase':
    case 'isEqual':
      return same(way, first, second, false)
    case 'requireNonNull':
    case 'checkNotNull':
    case 'notNull':
    case 'notEmpty':
    case 'notBlank':
      return demand(way, first)
    case 'of':
    case 'ofNullable':
    case 'just':
    case 'justOrEmpty':
    case 'trim':
    case 'trimToNull':
    case 'strip':
    case 'stripToNull':
    case 'valueOf':
      // `List.of(a, b)` keeps all its arguments. For the others the wrapping is dropped:
      // `Optional.ofNullable(token)` is the token itself, and for a missing one `lacking` then
      // answers `orElseThrow`.
      if (/^(?:List|Set|Stream)\b/.test(path)) return { is: 'list', items: [...args] }
      return isMissing(first) ? missing : first
    case 'asList':
    case 'newArrayList':
    case 'newHashSet':
      return { is: 'list', items: [...args] }
    case 'matches':
      return fitsWhole(textIn(first), textIn(second))
    default:
      return undefined
  }
}

/** `private static String path`, which nothing has filled so far */
const isSomeText = (one: Thing): boolean =>
  one.is === 'started' && one.value.is === 'instance' && typeName(one.value.typed.type) === 'String'

/** `StringUtils.startsWithAny(address, "/login", "/open/")`; undefined unless both sides are known. */
function comparedTexts(name: string, [whole, ...parts]: Given): boolean | undefined {
  const [, how, any] = /^(startsWith|endsWith|contains|equals)(Any)?$/.exec(name) ?? []
  const said = whole && textIn(whole)
  const given = parts.flatMap((one) => (one.is === 'list' ? one.items : [one]))
  // Without `Any` there must be exactly one text to compare with. Otherwise the form isn't known,
  // and `call` goes on to its other cases.
  if (!how || said === undefined || given.length === 0 || (!any && given.length > 1)) return undefined
  const isNull = (one: Thing) => one.is === 'plain' && (one.value ?? undefined) === undefined
  const all = given.filter((one) => !isNull(one)).map(textIn)
  const holds = (part: string) =>
    how === 'startsWith'
      ? said.startsWith(part)
      : how === 'endsWith'
        ? said.endsWith(part)
        : how === 'contains'
          ? said.includes(part)
          : said === part
  // A part that fits settles it even if others can't be read: "/open/cars" starts with one of
  // "/login" and "/open/". Without a fit, a single unreadable part leaves the result open. Nulls
  // were taken out before, so they fit nothing.
  if (all.some((part) => part !== undefined && holds(part))) return true
  return all.includes(undefined) ? undefined : false
}

function keepsUser(one: Thing): boolean {
  const value = one.is === 'started' ? one.value : undefined
  // Both must hold: the value is a `ThreadLocal`, and the class that keeps it has a name that
  // speaks of a person, such as `UserHolder`. One in `PageHolder` isn't taken for the user.
  if (value?.is !== 'outside' || !/ThreadLocal\b/.test(value.path)) return false
  return value.self?.is === 'type' && isOfPerson.test(value.self.code.name)
}
const isOfPerson = /user|member|account|login|staff|admin|principal|session|^basecontext/i

/**
 * The two negations make a yes or no of the session that was looked up: false where it is missing.
 */
const notSignedIn = (way: Way): Thing => not(way, not(way, way.look('session', '')))

/** What filters of Shiro inherit. */
function ofShiro(way: Way, name: string): Thing | undefined {
  // The names are compared with the whole path, so a call with a class in front, such as
  // `Tokens.getSubject`, isn't taken for Shiro's.
  switch (name) {
    case 'isLoginAttempt':
    case 'executeLogin':
      return notSignedIn(way)
    case 'getAuthzHeader':
      return way.look('header', 'Authorization')
    case 'isLoginRequest':
      return plain(false)
    case 'getSubject':
      return shiroSubject(way)
    default:
      return undefined
  }
}

const shiroSubject = (way: Way): Thing =>
  objectOf({
    // `getSubject(request, response).login(new Token(key))` throws, where the request has no key.
    login: native(([token = unknown]) => (lacksSomething(token) ? demand(way, missing) : something)),
    ...natives('getPrincipal isAuthenticated isRemembered getSession isPermitted hasRole', () =>
      way.look('user', ''),
    ),
    '...': unknown,
  })

/** What well-known classes give. */
function knownByPath(way: Way, path: string, args: Given): Thing | undefined {
  const [first = unknown, second = unknown] = args
  const name = lastOf(path)
  if (/^SecurityContextHolder\.getContext$/.test(path)) return securityContext(way)
  if (path === 'SecurityUtils.getSubject') return shiroSubject(way)
  const own = ofShiro(way, path)
  if (own) return own
  // `WebUtils.toHttp(request)`
  if (name === 'toHttp') return first
  const whole = /^StringUtils\.split/.test(path) ? textIn(first) : undefined
  // The second argument is used as one separator, a comma if it can't be read. "/login, /open"
  // gives "/login" and "/open", as each part is trimmed.
  if (whole !== undefined)
    return { is: 'list', items: whole.split(textIn(second) ?? ',').map((one) => plain(one.trim())) }
  // `HttpStatus.UNAUTHORIZED.value()`
  if (/^HttpStatus\.\w+\.\w*(?:[vV]alue|[cC]ode)$/.test(path))
    return plain(Number(statusNamed(path.split('.')[1]!)))
  if (/^(?:StpUtil|[sS]tpLogic[\w()]*)\./.test(path)) {
    const found = way.look('session', '')
    // `checkLogin` and `getLoginId` throw without a session, so they demand one. `isLogin` and
    // `getLoginIdDefaultNull` give what was found, and the code goes on.
    return /^(?:check|getLoginId(?!DefaultNull))/.test(name) ? demand(way, found) : found
  }
  // `MDC.get("token")`, which a filter has put there
  if (path === 'MDC.get' && showsWho.test(textIn(first) ?? '')) return way.look('user', '')
  if (/^RequestContextHolder\./.test(path))
    return objectOf({
      getRequest: native(() => way.request!),
      getResponse: native(responseOf),
      '...': unknown,
    })
  if (/^(?:WebUtils|(?:Jakarta)?ServletUtil)\.getCookie$/.test(path))
    return way.look('cookie', textIn(second) ?? '')
  // Hutool's `ServletUtil.getHeaderIgnoreCase(request, "X-Key")`
  if (/^(?:Jakarta)?ServletUtil\.getHeader/.test(path))
    return way.call(way.member(first, 'getHeader'), [second])
  if (/^SaRouter\./.test(path)) return router(way, true, name, args)
  if (name === 'getBean') {
    const type = first.is === 'started' && first.value.is === 'type' ? first.value : undefined
    // It lists the addresses of all handlers when the program starts.
    if (type && sourceWithNames(way.tracer, type.module).includes('RequestMappingHandlerMapping'))
      return objectOf({}, () => native(() => ({ is: 'list', items: [plain('/**')] })))
    const value =
      type &&
      way.tracer.instance({ type: { is: 'named', name: type.code.name, of: [] }, module: type.module })
    return value && started(value, true)
  }
  // `ValidationUtils.rejectIfEmpty(errors, "name", "Which?")`
  if (/^ValidationUtils\.rejectIfEmpty/.test(path)) {
    // Nothing is said while the field has a value. For a missing one, the miss is noted first and
    // then the errors object is told by its own `rejectValue`.
    if (!isMissing(way.call(way.member(first, 'getFieldValue'), [second]))) return unknown
    way.miss()
    return way.call(way.member(first, 'rejectValue'), [second])
  }
  // `matcher.match("/open/**", request.getRequestURI())`
  if (/^match(?:es|Start)?$/.test(name) && args.length === 2) {
    const [pattern, address] = args.map(textIn)
    // Just patterns that start with a slash are taken for addresses. A regular expression such as
    // "[a-z]+" gives undefined here, and `call` comes to `fitsWhole` with it.
    return pattern !== undefined && address !== undefined && pattern.startsWith('/')
      ? plain(fits(pattern, address))
      : undefined
  }
  return undefined
}

/** `"/login".matches("/log.*")` */
function fitsWhole(pattern: string | undefined, text: string | undefined): Thing {
  // The group makes both anchors hold for each choice: with "/a|/b", the text "/a/c" doesn't fit.
  // A pattern that can't be turned into a test gives unknown.
  const test = pattern === undefined || text === undefined ? undefined : fitting(`^(?:${pattern})$`)
  return test ? plain(test(text!)) : unknown
}

/** `SaRouter.match("/**").notMatch("/login").check(() -> StpUtil.checkLogin())` */
function router(way: Way, isMet: boolean, name: string, args: Given): Thing {
  // `SaRouter.match("/open/**").stop()`: no later rule is asked.
  if (name === 'stop' && isMet) throw new End('passed')
  const said = args.filter(({ is }) => is !== 'function')
  const methods = said.flatMap((one) =>
    one.is === 'started' && one.value.is === 'outside'
      ? (/\bSaHttpMethod\.(\w+)$/.exec(one.value.path)?.[1] ?? [])
      : [],
  )
  const textsOf = (some: Given) => some.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(textIn)
  const patterns = textsOf(said)
  const address = textIn(way.call(way.member(way.request!, 'getServletPath'), []))
  const isOneOf = (some: Given) =>
    textsOf(some).some((one) => one !== undefined && address !== undefined && fits(one, address))
  const isKnown = isOneOf(said)
  const method = textIn(way.call(way.member(way.request!, 'getMethod'), []))
  // Methods of the request, if named, are compared instead of addresses. `way.decide` is asked
  // last, when no readable pattern fits and one can't be read, so that no choice is made
  // needlessly.
  const isOne =
    methods.length > 0
      ? methods.some((one) => one === method || one === 'ALL')
      : isKnown || (/^(?:notM|m)atch$/.test(name) && patterns.includes(undefined) && way.decide(unknown))
  // `SaRouter.match("/**", "/login", it -> StpUtil.checkLogin())` leaves out what comes second.
  const isLeftOut = name === 'match' && said.length === 2 && args.length === 3 && isOneOf(said.slice(1))
  const isNow =
    name === 'match' ? isMet && isOne && !isLeftOut : name === 'notMatch' ? isMet && !isOne : isMet
  const check = args.findLast((one) => one.is === 'function')
  if (check && isNow) way.call(check, [something])
  // The state of the chain lives in the argument `isNow`: whatever is called next runs `router`
  // again with it, and nothing is changed in place.
  return objectOf({}, (next) => native((more) => router(way, isNow, next, more)))
}
