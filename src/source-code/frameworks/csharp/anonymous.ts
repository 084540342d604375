import type { Expression, Field, FunctionCode, Parameter } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import { fieldsIn } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located, Module, Typed, Value } from '../../program/values'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { isOfSettings } from '../../sign-in/anonymous/expressions'
import { errorOf } from '../../sign-in/anonymous/foreign'
import { judgeHandler, judgeMiddleware } from '../../sign-in/anonymous/judge'
import { not } from '../../sign-in/anonymous/operators'
import { signInsOf } from '../../sign-in/anonymous/sign-ins'
import {
  decided,
  type Given,
  isMissing,
  mayMiss,
  missing,
  type Names,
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
import type { ForeignCall, Handed, Language, Looked, Way } from '../../sign-in/anonymous/way'
import { type Chain, handlers, waysThrough } from '../../sign-in/anonymous/ways'
import { csharpName } from '../../types/csharp'
import { isReference } from '../../types/csharp-references'
import { Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { statusNamed } from '../status'
import { isGuarded } from './aspnet-guarded-services'
import { sourceOf } from './aspnet-parameters'

// An anonymous request as ASP.NET hands it to handlers, and what its packages do with it.

const lastOf = (path: string) => path.split('.').at(-1)!
const showsWho =
  /^(?!.*[cx]srf).*(?:auth|token|key|secret|signature|session|password|credential|user(?!-?agent)|identity)/i

const natives = (names: string, does: (args: Given) => Thing): Record<string, Thing> =>
  Object.fromEntries(names.split(' ').map((name) => [name, native(does)]))

/** A method that the program adds to others, `context.GetToken(users)`: the one that takes that many. */
function extensionOf({ tracer, module }: Way, name: string, args: Given): Value | undefined {
  const all = tracer.names.methods.extensions(module, name)
  const takes = ({ code: { parameters } }: Located<'function'>) =>
    parameters.length > args.length &&
    parameters.slice(args.length + 1).every(({ value, rest }) => value !== undefined || rest)
  return all.find(takes) ?? all[0]
}

/** `Headers["X-Key"]`, `Headers.Authorization`, `Headers.TryGetValue("X-Key", out var key)` */
function valuesOf(way: Way, place: 'header' | 'cookie' | 'query'): Thing {
  const isOfWhom = (name: string) => place === 'query' && /^user_?(?:id|name)$/i.test(name)
  const find = (name: string | undefined) =>
    name === undefined || (showsWho.test(name) && !isOfWhom(name))
      ? way.look(place, name ?? '')
      : way.read(place, name)
  const asked = ([name]: Given) => (isMissing(find(textIn(name))) ? decided(false) : unknown)
  // `Headers.GetToken()` of the program's own, `Headers.TryGetAndReturn("X-Key")` of a package
  const added = (name: string) =>
    native((args) => {
      const own = extensionOf(way, name, args)
      return own ? way.call(started(own, true), [values, ...args]) : find(textIn(args[0]))
    })
  const values: Of<'object'> = objectOf(
    {
      ...natives('TryGetValue ContainsKey', asked),
      Keys: objectOf(natives('Contains', asked)),
    },
    (name) => (/^(?:Try)?Get(?![a-z])/.test(name) ? added(name) : find(name)),
  )
  return values
}

/** The types of what a request is handed over as: methods may have namesakes for each. */
const kinds = new WeakMap<Thing, readonly string[]>()
const isHandedOver =
  /^(?:Http(?:Context|Request|Response)|ClaimsPrincipal|IPrincipal|ClaimsIdentity|IIdentity|AuthenticationState)$/

const users = new WeakMap<Way, Thing>()

/** `User` is there for all requests, but says nothing of who sends an anonymous one. */
function userOf(way: Way): Thing {
  const known = users.get(way)
  if (known) return known
  const nobody = () => way.look('user', '')
  const denied = () => {
    nobody()
    return way.incomplete ? plain(true) : decided(false)
  }
  const identity = objectOf({}, (name) => (name === 'IsAuthenticated' ? denied() : nobody()))
  const user: Of<'object'> = objectOf({ Identity: identity }, (name) => {
    if (name === 'IsInRole' || name === 'HasClaim') return native(denied)
    if (name === 'Claims') return nobody()
    // `User.GetUserId()`, which the program may define itself
    return native((args) => {
      const own = extensionOf(way, name, args)
      return own ? way.call(started(own, true), [user, ...args]) : nobody()
    })
  })
  kinds.set(user, ['ClaimsPrincipal', 'IPrincipal'])
  users.set(way, user)
  return user
}

interface Context extends Of<'object'> {
  response: Of<'object'>
}
const contexts = new WeakMap<Way, Context>()

function contextOf(way: Way): Context {
  const known = contexts.get(way)
  if (known) return known
  const response = objectOf({}, () => unknown)
  const request = objectOf(
    { Headers: valuesOf(way, 'header'), Cookies: valuesOf(way, 'cookie'), Query: valuesOf(way, 'query') },
    () => unknown,
  )
  const made = objectOf(
    {
      Request: request,
      Response: response,
      Session: objectOf({}, () => native(([name]) => way.look('session', textIn(name) ?? ''))),
    },
    (name) => (name === 'User' ? userOf(way) : unknown),
  )
  const context = { ...made, response }
  kinds.set(context, ['HttpContext']).set(request, ['HttpRequest']).set(response, ['HttpResponse'])
  way.requests.add(context).add(request)
  contexts.set(way, context)
  return context
}

/** `401`, `StatusCodes.Status401Unauthorized`, `HttpStatusCode.Unauthorized` */
function statusIn(one: Thing | undefined): string | undefined {
  if (one?.is === 'plain') return /^[1-5]\d\d$/.exec(String(one.value))?.[0]
  return one?.is === 'started' && one.value.is === 'outside' ? statusAt(one.value.path) : undefined
}

const statusAt = (path: string): string | undefined => {
  const name = lastOf(path)
  return name === 'OK' ? '200' : (/^Status(\d{3})/.exec(name)?.[1] ?? statusNamed(name))
}

const answerOf = (status: string | undefined): Thing => objectOf({ status: status ? plain(status) : unknown })

const leadsToSignIn = /log[-_]?in|sign[-_]?in/i

/** `Unauthorized()`, `Results.NotFound()`, `StatusCode(403)`, `RedirectToAction("Login")` */
function answered(name: string, args: Given): Thing | undefined {
  const [first] = args
  // `Challenge(properties, "Google")` begins a sign-in elsewhere.
  if (/^Challenge(?:Async)?$/.test(name)) return answerOf(args.length > 1 ? '302' : '401')
  if (name === 'Forbid' || name === 'ForbidAsync') return answerOf('403')
  if (/^(?:StatusCode|Problem)$/.test(name)) return answerOf(statusIn(args.named?.get('statusCode') ?? first))
  if (/^(?:Local)?Redirect/.test(name))
    return answerOf(args.some((one) => leadsToSignIn.test(textIn(one) ?? '')) ? '401' : '302')
  if (/^(?:View|PartialView|Page|Json|Content|Text|File|PhysicalFile|Stream|Bytes)$/.test(name)) {
    const said = args.named?.get('statusCode')
    return answerOf(said ? statusIn(said) : '200')
  }
  const status = /^[A-Z]/.test(name)
    ? statusNamed(name.replace(/(?:Object)?Result$|At(?:Action|Route)$/, ''))
    : undefined
  return status ? answerOf(status) : undefined
}

function call(way: Way, { path, args, self }: ForeignCall): Thing | undefined {
  const [first = unknown] = args
  const name = lastOf(path)
  if (name === 'Invoke' && self && self === nexts.get(way)) return way.call(self, [])
  if (/^IsNullOr(?:Empty|WhiteSpace)$/.test(name)) return not(way, first)
  if (name === 'FromResult') return first
  if (name === 'TryParse') return isMissing(first) ? decided(false) : unknown
  const isOfController = !self || /^(?:Typed)?Results\./.test(path)
  // Both are about who sends the request; `Unauthorized()` may mean a wrong password.
  if (isOfController && /^(?:Challenge|Forbid)(?:Async)?$/.test(name) && args.length < 2) way.miss()
  const answer = isOfController ? answered(name, args) : undefined
  if (answer) return answer
  // `context.GetToken()`, where the program adds that method to what the framework hands over
  const added = self && way.isRequest(self) ? extensionOf(way, name, args) : undefined
  if (added) return way.call(started(added, true), [self!, ...args])
  if (!args.includes(userOf(way))) return undefined
  // `permissions.AuthorizeAsync(User, order, "Edit")` may permit it to all; `users.GetUserAsync(User)` finds nobody.
  const found = way.look('user', '')
  if (/^Authorize/.test(name)) return objectOf({}, () => mayMiss)
  return /^(?:Can|Has|Is|May|Check|Allow)/.test(name) ? mayMiss : found
}

/** What comes behind middleware: `await _next(context)` */
const nexts = new WeakMap<Way, Thing>()

/** What controllers and services find of the request. */
function handed(way: Way, name: string): Thing | undefined {
  if (name === 'RequestDelegate') return nexts.get(way)
  if (name === 'User' || name === 'ClaimsPrincipal') return userOf(way)
  // Who calls it matters where nothing else is wrong with a request.
  if (name === 'ModelState' && !way.incomplete) return objectOf({ IsValid: plain(true) }, () => unknown)
  const context = contextOf(way)
  if (name === 'HttpContext') return context
  if (name === 'IHttpContextAccessor') return objectOf({ HttpContext: context })
  const [, part] = /^(?:Http)?(Request|Response)$/.exec(name) ?? []
  return part ? context.members.get(part) : undefined
}

/** What a method gives where there is nothing to call it on: `name.IsNullOrWhiteSpace()`, `name.Trim()` */
function lacking(way: Way, name: string, args: Given): Thing | undefined {
  if (!way.incomplete) return undefined
  // Packages add its opposite to texts: `search.Name.IsNotNullOrEmpty()`
  if (/^Is(?:Not)?NullOr(?:Empty|WhiteSpace)$/.test(name)) return decided(!name.startsWith('IsNot'))
  // `int? page`: nothing has these, too.
  if (/^(?:ToString|GetValueOrDefault|Equals|GetHashCode)$/.test(name)) return unknown
  const own = extensionOf(way, name, args)
  if (own) return way.call(started(own, true), [missing, ...args])
  way.miss()
  throw new Thrown(errorOf('NullReferenceException', []))
}

const isSecret = /(?:key|secret|token|password)$/i

/** The secrets that appsettings.json gives a value. */
const secretsSet = once(({ program }: Tracing): ReadonlySet<string> => {
  const files = [...program.settings].filter(([path]) => /(?:^|\/)appsettings[^/]*\.json$/.test(path))
  const found = files.flatMap(([, text]) => [...text.matchAll(/"(\w+)"\s*:\s*"[^"]/g)])
  return new Set(found.map(([, name]) => name!.toLowerCase()))
})

/** `if (_apiKey == null) return true`: where an installation sets none, nobody needs one. */
function setting(way: Way, one: Expression, names: Names): Thing | undefined {
  const isOwn = one.is === 'name' && !names.find(one.name)
  const isKept = isOwn || (one.is === 'member' && isOfSettings(one.of, names))
  if (!isKept || !isSecret.test(one.name)) return undefined
  return secretsSet(way.tracer).has(one.name.replace(/^_/, '').toLowerCase()) ? undefined : unknown
}

const languageOf = (signIns: readonly SignIn[] = []): Language => ({
  above: 'base',
  lacking,
  areFieldsFixed: true,
  isOf(one, name) {
    return isHandedOver.test(name) ? kinds.get(one)?.includes(name) : undefined
  },
  call,
  make(_, { path, args }) {
    if (path === 'PathString') return args[0]
    if (!path.endsWith('Result')) return undefined
    return path.startsWith('StatusCode') ? answerOf(statusIn(args[0])) : answered(path, args)
  },
  kept(way, path) {
    // `status == HttpStatusCode.OK`
    const status = /^(?:HttpStatusCode|StatusCodes)\./.test(path) ? statusAt(path) : undefined
    if (status) return plain(Number(status))
    const [, header] = /\bHeaderNames\.(\w+)$/.exec(path) ?? []
    return header ? plain(header.replace(/(?<=[a-z])(?=[A-Z])/g, '-')) : handed(way, lastOf(path))
  },
  named: handed,
  gives(way, code) {
    if (way.incomplete || !isGuarded(way.tracer, code)) return undefined
    way.look('user', '')
    way.miss()
    throw new End('refused', '401')
  },
  session: () => signIns[0],
  user: () => (signIns.length > 0 ? signIns : undefined),
})

/** What a field holds that a request may leave out. */
function beanOf(way: Way, fields: readonly Field[], isBody: boolean, module: Module): Thing {
  return objectOf({ '...': unknown }, (name) => {
    const field = fields.find((one) => one.name === name)
    // What is set when it is made is there.
    if (!field || field.value) return undefined
    const { type } = field
    // The first of its choices stands for one that is left out.
    const of = type && isBody ? way.tracer.meanings.of({ type, module }) : undefined
    if (of?.is === 'defined' && of.code.sort === 'enum') return undefined
    if (isBody) return way.read('body', name, fields)
    // A number that an address leaves out is 0.
    const isZero = type && type.is !== 'nullable' && !isReference(way.tracer, { type, module })
    return isZero ? undefined : way.read('query', csharpName(name))
  })
}

/** What a signed-in request brings for a parameter, unless it lacks that. */
function sentAs(way: Way, parameter: Parameter, module: Module, body: Typed | undefined): Thing {
  const { name, type } = parameter
  const typed = type && { type: type.is === 'nullable' ? type.of : type, module }
  const meaning = typed && way.tracer.meanings.of(typed)
  if (meaning?.is === 'defined' && meaning.code.sort === 'class') {
    const { fields } = meaning.code
    const isBody = body !== undefined && fieldsIn(way.tracer.meanings.of(body)) === fields
    return beanOf(way, fields, isBody, module)
  }
  // A number or a flag that is left out is 0 or `false`.
  if (!typed || (type.is !== 'nullable' && !isReference(way.tracer, typed))) return unknown
  const source = sourceOf(way.tracer, new Marks(way.tracer, module), parameter)
  return way.read(source?.place === 'header' ? 'header' : 'query', source?.name ?? name)
}

/** @param body the type that the body of a request is read into */
function handedTo(way: Way, body?: Typed): Handed {
  const context = contextOf(way)
  return {
    request: context,
    args: ({ code, scope }) =>
      code.parameters.map((parameter) => {
        const { type } = parameter
        const name = type?.is === 'named' ? lastOf(type.name) : ''
        if (name === 'HttpContext') return context
        if (name === 'ClaimsPrincipal') return userOf(way)
        if (name === 'HttpRequest') return context.members.get('Request')!
        return way.incomplete ? sentAs(way, parameter, scope.module, body) : unknown
      }),
    answer(given) {
      // `new ContentResult { StatusCode = 410 }`
      const made = given.is === 'object' ? given.members : undefined
      const said = made?.get('StatusCode') ?? made?.get('status')
      const status = statusIn(context.response.members.get('StatusCode')) ?? statusIn(said)
      return new End(status !== undefined && status >= '400' ? 'refused' : 'answered', status, given)
    },
  }
}

/** `context.Request.Path` */
function showPath(way: Way, path: string, note: () => void): void {
  const request = contextOf(way).members.get('Request') as Of<'object'>
  const { reads } = request
  request.reads = (name) => {
    if (name !== 'Path') return reads?.(name)
    note()
    return plain(path)
  }
}

/** What middleware does with one: `if (!context.Request.Headers.ContainsKey("X-Key")) { context.Response.StatusCode = 401; return; }` */
export function middlewareGuard({ tracer, contract, path }: Reading, runs: Located<'function'>): Guard {
  const language = languageOf()
  const ways = waysThrough(tracer, {
    language,
    handOver: (way) => {
      const given = handedTo(way)
      showPath(way, path, () => way.seeRoute())
      return {
        ...given,
        args: (to, next) => {
          nexts.set(way, next)
          const isNext = ({ type }: Parameter) =>
            type?.is === 'named' && /^(?:RequestDelegate|Func)$/.test(type.name)
          const args = given.args(to, next)
          return to.code.parameters.map((one, at) =>
            isNext(one) || /^_?next$/.test(one.name) ? next : args[at]!,
          )
        },
      }
    },
    asked: { method: contract.method, path },
    functions: [runs],
    hasHandler: false,
  })
  return judgeMiddleware(tracer, language, ways)
}

/** What a filter does, where the attributes that it looks for are there or not. */
interface Filtered {
  guard: Guard
  asked: ReadonlyMap<string, boolean>
}
const filters = new WeakMap<Tracing, Map<FunctionCode, Filtered[]>>()

/** `endpoint.Metadata.GetMetadata<IAllowAnonymous>()`, `marks.Any(one => one is SkipsKeyAttribute)` */
const asksForMark = /"name":"(?:[\w.]+\.)?(?:I(AllowAnonymous)(?:Filter)?|(\w+)Attribute)"/
const markAsked = new WeakMap<Expression, string>()

/** The attribute that an expression looks for among those of an action. */
function markIn(one: Expression): string {
  const known = markAsked.get(one)
  if (known !== undefined) return known
  const [, open, other] = (one.is === 'call' && !one.makes && asksForMark.exec(JSON.stringify(one))) || []
  const found = open ?? other ?? ''
  markAsked.set(one, found)
  return found
}

/**
 * What a filter of the program's own does with one:
 * `void OnAuthorization(AuthorizationFilterContext context) { if (…) context.Result = new UnauthorizedResult(); }`
 * @param marks the attributes that stand above an action
 * @param isGiven an endpoint's filter gives its answer back, others put it into their context
 */
export function filterGuard(
  { tracer, contract, route, path }: Reading,
  runs: Located<'function'>,
  marks: ReadonlySet<string> | undefined,
  isGiven = false,
): Guard {
  const known = filters.get(tracer) ?? new Map<FunctionCode, Filtered[]>()
  filters.set(tracer, known)
  const own = known.get(runs.code) ?? []
  known.set(runs.code, own)
  const before = own.find(({ asked }) => [...asked].every(([name, isThere]) => marks?.has(name) === isThere))
  if (before) return before.guard
  const asked = new Map<string, boolean>()
  let hangsOnPath = false
  const language: Language = {
    ...languageOf(),
    setting(_, one) {
      const wanted = marks && markIn(one)
      if (!wanted) return undefined
      asked.set(wanted, marks.has(wanted))
      return marks.has(wanted) ? something : plain(null)
    },
  }
  const ways = waysThrough(tracer, {
    language,
    handOver: (way) => {
      const context = objectOf({ HttpContext: contextOf(way) }, () => unknown)
      const handed = handedTo(way)
      showPath(way, path, () => {
        hangsOnPath = true
      })
      const isAnswered = () =>
        context.members.has('Result') || contextOf(way).response.members.has('StatusCode')
      return {
        ...handed,
        args: (_, next) => [context, next],
        answer: (given) =>
          isGiven || isAnswered()
            ? handed.answer!(isGiven ? given : (context.members.get('Result') ?? unknown))
            : new End('passed'),
      }
    },
    asked: { method: contract.method, path: route.path },
    functions: [runs],
    hasHandler: false,
  })
  const guard = judgeMiddleware(tracer, language, ways)
  if (!hangsOnPath) own.push({ guard, asked })
  return guard
}

/** A handler on its own, without what stands before it. */
function chainOf(
  { contract, route }: Pick<Reading, 'contract' | 'route'>,
  handler: Located<'function'>,
  signIns?: readonly SignIn[],
): Chain {
  return {
    language: { ...languageOf(signIns), setting },
    handOver: (way) => handedTo(way, contract.body.typed),
    asked: { method: contract.method, path: route.path },
    functions: [handler],
    hasHandler: true,
  }
}

/** Notes what answers an operation, so that others can see what it does without some input. */
export const noteAnswering = (reading: Reading, handler: Located<'function'>): void => {
  handlers.set(reading.contract, chainOf(reading, handler))
}

/** What a handler does with an anonymous request that reaches it. */
export function handlerGuard(
  { tracer, contract, route }: Reading,
  handler: Located<'function'>,
  signIns?: readonly SignIn[],
): Guard {
  const chain = chainOf({ contract, route }, handler, signIns)
  const { language } = chain
  const ways = waysThrough(tracer, chain)
  const guard = judgeHandler(tracer, language, ways)
  // Whoever looks at nothing refuses for another reason.
  const looks = ways.some(({ way }) => way.looked.length > 0)
  return guard.does === 'asks' && !looks ? { does: 'unknown' } : guard
}

/**
 * Where a scheme of the program's own looks for credentials, in all that it calls.
 * @param type a class that builds on `AuthenticationHandler<…>`
 */
export function waysOfScheme(tracer: Tracing, type: Typed): { ways: SignIn[]; isWhole: boolean } {
  const meaning = tracer.meanings.of(type)
  const { code, module } = meaning.is === 'defined' ? meaning : {}
  const runs = code?.methods.find(({ name }) => name === 'HandleAuthenticateAsync')
  if (!runs) return { ways: [], isWhole: true }
  const language: Language = {
    ...languageOf(),
    named: (way, name) => (name === 'Context' ? contextOf(way) : handed(way, name)),
  }
  const looking = waysThrough(tracer, {
    language,
    handOver: (way) => handedTo(way),
    asked: { method: 'GET', path: '/' },
    functions: [methodOf(runs, code!, module!)],
    hasHandler: true,
  }).filter(({ way }) => way.looked.length > 0)
  const { by, or = [] } = looking.length > 0 ? signInsOf(tracer, language, looking) : {}
  const isNamed = ({ place, name }: Looked) => place === 'user' || name !== ''
  const source = tracer.program.excerpt(module!.path, code!.line, code!.lastLine)
  return {
    ways: [by, ...or].flatMap((one) => one ?? []),
    isWhole: looking.every(({ way }) => way.looked.every(isNamed)) && !readsByOptions.test(source),
  }
}

/** `Request.Query[Options.QueryName]` */
const readsByOptions = /\b(?:Headers|Query|Cookies)\[\s*(?:this\.)?_?options\b/i
