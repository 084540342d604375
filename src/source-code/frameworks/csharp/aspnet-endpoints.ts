/*
 * Turns calls such as MapGet and MapGroup into routes, and works out for each route a contract of
 * guards, tags and replies. A mapping call adds the route to the router it is called on and gives
 * back a value that carries a Said; the words chained after it change that same object. A group
 * keeps a Said too, hung on its router as a guard, so that it reaches the endpoints inside. The
 * route's read callback merges all this when it is called: first what was said, then what the
 * handler itself answers. The table at the end binds method names to these functions.
 */
import { Contract, type Reply } from '../../program/contract'
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import {
  type Located,
  type Module,
  membersOf,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { isHarmless } from '../../sign-in/names'
import { refusal } from '../../sign-in/refusing'
import { string } from '../../types/basics'
import { allGiven, problems } from '../../types/csharp'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { methodOf } from '../marks'
import { type Reading, type Router, Routers, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { filterGuard } from './anonymous'
import { noteFormToken } from './aspnet-antiforgery'
import { noteAskedVersion } from './aspnet-asked-versions'
import { branch, style } from './aspnet-branches'
import { readHandler } from './aspnet-handlers'
import { addIdentity } from './aspnet-identity'
import { writeFor } from './aspnet-json'
import { describes, isUnreadMark } from './aspnet-marks'
import { noteMiddleware } from './aspnet-middleware'
import { type Authorized, authorizedBy, authorizedWith, bare } from './aspnet-schemes'
import { noteSignIn } from './aspnet-sign-in'
import { placeGroup, versions } from './aspnet-versions'

// Endpoints without controllers: `app.MapGet("/cars", All)`.

const routers = ['WebApplication', 'IEndpointRouteBuilder', 'RouteGroupBuilder']
const routerOf = routerWith(style)

/** What is said of an endpoint after it is made: `.RequireAuthorization()`, `.WithTags("Todos")`. */
interface Said {
  authorized: Authorized[]
  /**
   * One open level is enough: this is combined by "or" with the groups around and the marks of the
   * handler.
   */
  isOpen: boolean
  /** Something that can't be read stands before it: `.AddEndpointFilter<SsoFilter>()`. */
  mayAsk: boolean
  /** Those of the program's own, which see each request before the handler does. */
  filters: Located<'function'>[]
  /**
   * Set by the version words below; one level that has it makes read look for an asked version.
   */
  hasVersions: boolean
  /** `.DisableAntiforgery()` */
  isTokenFree: boolean
  tags: string[]
  summary?: string | undefined
  description?: string | undefined
  name?: string | undefined
  /**
   * A later promise for the same status replaces the earlier one, see promises.
   */
  replies: (Partial<Reply> & { status: string })[]
}

/** `MapPost("cars", AddCar)`: a request may have the same name as the method that answers it. */
function handlerIn({ args, scope, tracer, module }: Call): Value {
  // The handler is the last argument, which fits both `MapGet(path, handler)` and
  // `MapMethods(path, methods, handler)`.
  const handler = oneOf(args.at(-1))
  if (handler.is !== 'type') return handler
  // A name that was taken for a type is looked up again as a member of the objects in scope. The
  // first function found wins; with none, the type itself stays the handler and read follows no
  // code.
  const methods = [...(scope?.objects() ?? [])].map((one) =>
    oneOf(tracer.member(one, handler.code.name, module)),
  )
  return methods.find(({ is }) => is === 'function') ?? handler
}

/**
 * A function and not a shared constant, because the words push into these arrays: each endpoint
 * and group needs its own.
 */
const nothingSaid = (): Said => ({
  authorized: [],
  isOpen: false,
  mayAsk: false,
  filters: [],
  hasVersions: false,
  isTokenFree: false,
  tags: [],
  replies: [],
})

/**
 * The method `*` stands for a call that names its methods in a list, or that takes any of them.
 */
export const map =
  (method: string): Native =>
  (call) => {
    const { args, module, line } = call
    const handler = handlerIn(call)
    const router = routerOf(call)
    // One object for all methods of a call: after `MapMethods("/cars", ["GET", "POST"], All)`, a
    // single `.WithTags` counts for both routes.
    const said: Said = nothingSaid()
    const add = (one: string) =>
      router.add({
        is: 'route',
        route: {
          method: one,
          path: pathIn(args[0]).replace(/^~(?=\/)/, ''),
          module,
          line,
          handlers: [handler],
          // Looks at said only when called, so words chained after the route was added still
          // count. The order inside matters: replies that are there before the handler is read are
          // treated as promises, later ones as made.
          read: (reading) => {
            const { contract, tracer } = reading
            writeFor(tracer, module, 'endpoints')
            // Guards that aren't outside values become undefined, which is why each later use asks
            // with `?.`.
            const around = reading.guards.map((guard) =>
              guard.is === 'outside' ? (guard.data as Said) : undefined,
            )
            // Tags aren't merged: the endpoint's own win, otherwise the first non-empty list found
            // going from the last guard to the first.
            contract.tags = [said, ...around.reverse()].find((one) => one && one.tags.length > 0)?.tags ?? []
            contract.summary = said.summary
            contract.description = said.description
            contract.operationId = said.name
            const above = handler.is === 'function' ? handler.code.marks : []
            const says = (mark: string) => above.some(({ name }) => name === mark)
            noteSignIn(reading, {
              authorized: [
                ...[said, ...around].flatMap((one) => one?.authorized ?? []),
                ...authorizedBy(reading.tracer, module, above),
              ],
              isOpen: said.isOpen || says('AllowAnonymous') || around.some((one) => one?.isOpen),
              isFiltered: false,
              marks: above,
            })
            // AllowAnonymous above the handler outweighs unread marks there, but not an unread
            // filter or word from the endpoint or its groups.
            const isUnread =
              [said, ...around].some((one) => one?.mayAsk) ||
              (!says('AllowAnonymous') && above.some((one) => isUnreadMark(reading.tracer, module, one)))
            if (isUnread) contract.guards.push({ does: 'unknown' })
            if ([said, ...around].some((one) => one?.hasVersions)) noteAskedVersion(reading)
            for (const reply of said.replies) contract.reply(reply)
            // Each filter of the program is searched for headers, but becomes a guard only if its
            // source text speaks of refusing.
            for (const filter of [...around, said].flatMap((one) => one?.filters ?? [])) {
              if (speaksOfRefusal(reading.tracer, filter.code, filter.scope.module))
                contract.guards.push(filterGuard(reading, filter, undefined, true))
              noteHeaders(reading, filter)
            }
            // The border between replies noted so far and those that reading the handler and its
            // form token will add.
            const before = contract.replies.length
            if (handler.is === 'function') readHandler(reading, handler)
            if (handler.is === 'function' && ![said, ...around].some((one) => one?.isTokenFree))
              noteFormToken(reading, handler.code)
            // Cuts off everything from the border on, so contract.replies holds the promises again
            // and rest what the code makes.
            const rest = contract.replies.splice(before)
            const isGood = ({ status }: Reply) => status.startsWith('2')
            const isUntold = ({ value }: Reply) =>
              value !== undefined && isEmpty(schemasOf(reading.tracer).ofValue(value))
            // `Results.Ok(car)` answers 200, whatever `.Produces<Car>(201)` promises.
            const isMade = (one: Reply) => rest.some(({ status }) => status === one.status)
            // With `.Produces<Car>(201)` and a handler that returns `Results.Ok(car)`, rest has a
            // 200 with a known value, so the promised 201 goes and the 200 is kept below. Promised
            // errors stay, and so does a promised success if the code makes the same status.
            if (rest.some((one) => isGood(one) && !isUntold(one)))
              contract.replies.splice(
                0,
                before,
                ...contract.replies.filter((one) => !isGood(one) || isMade(one)),
              )
            // Asked after the removal above, so a success that was just dropped no longer counts
            // as promised.
            const isPromised = contract.replies.some(isGood)
            // `.Produces(404)` leaves it to the code what that holds.
            const holds = ({ value, typed, schema }: Reply) => value ?? typed ?? schema
            const isHeld = (one: Reply) =>
              rest.some((other) => other.status === one.status && holds(other) && !isUntold(other))
            // A promise without content gives way to a made reply of the same status that has
            // some: `.Produces(404)` next to `NotFound(error)` leaves the one with the error.
            const promised = contract.replies.filter((one) => holds(one) || !isHeld(one))
            // What a package makes of a result is the answer that the endpoint promises.
            const isSaid = (reply: Reply) =>
              promised.some(({ status }) => status === reply.status) || (isPromised && isUntold(reply))
            // Promises come first, then made replies whose status isn't among them. A made reply
            // that tells nothing is also left out once a success is promised, whatever its status.
            // The array is refilled in place, not replaced.
            contract.replies.splice(0, Infinity, ...promised, ...rest.filter((reply) => !isSaid(reply)))
          },
        },
      })
    // `["get", "POST"]` gives GET and POST; items that aren't plain text are skipped. `Map(path,
    // handler)` has no list in second place and keeps `*` as its one method.
    const methods =
      method === '*' && args[1]?.is === 'list'
        ? args[1].items.flatMap((one) => plainTextOf(one)?.toUpperCase() ?? [])
        : [method]
    for (const one of methods) add(one)
    // Carries the very object that read looks at; a copy would lose every word chained after this.
    return outside('aspnet.Endpoint', { data: said })
  }

/** `context.HttpContext.Request.Headers["Idempotency-Key"]` in a filter: each request may have that, too. */
function noteHeaders({ tracer, contract }: Reading, filter: Located<'function'>): void {
  // The filter runs against a contract of its own, so that its replies and other findings stay out
  // of the endpoint's; only headers are carried over. The real contract has to be put back before
  // the copying.
  const own = new Contract(contract.method)
  own.isAnswering = true
  tracer.contract = own
  const context = outside('EndpointFilterInvocationContext')
  tracer.limited(5000, () => tracer.call(filter, [context], filter.scope.module))
  tracer.contract = contract
  // A header that the endpoint already has is kept as it is.
  for (const [name, input] of own.header.members)
    if (!contract.header.members.has(name)) contract.header.members.set(name, input)
}

/** `app.MapHealthChecks("/healthz")`: machines ask there whether a program is well. */
const mapChecks: Native = (call) => {
  // The second argument holds options, not a handler. An outside value takes its place, so read
  // follows no code and the replies come from what is pushed below.
  const endpoint = map('GET')({ ...call, args: [call.args[0] ?? unknown, outside('HealthChecks')] })
  const said = saidBy({ ...call, self: endpoint })
  const report = reportOf(call)
  // Both statuses carry the same report, whichever way it is written.
  said?.replies.push(...['200', '503'].map((status) => ({ status, ...report })))
  return endpoint
}

/** `new HealthCheckOptions { ResponseWriter = WriteReport }`: without one, the answer is a word. */
function reportOf({ tracer, args, module }: Call): Partial<Reply> {
  const writer = membersOf(args[1]).has('ResponseWriter')
    ? oneOf(tracer.member(args[1]!, 'ResponseWriter', module))
    : undefined
  if (writer?.is === 'outside' && /(?:^|\.)UIResponseWriter\.Write/.test(writer.path))
    return { schema: healthReport, mediaType: 'application/json' }
  // Without a writer the body is plain text; one that is given but can't be followed counts as
  // JSON of unknown content.
  if (!writer) return { schema: texts, mediaType: 'text/plain' }
  if (writer.is !== 'function') return { value: unknown, mediaType: 'application/json' }
  const { contract } = tracer
  // Calls the program's writer with a contract of its own to catch what it writes, then puts the
  // former contract back.
  const own = new Contract('GET')
  own.isAnswering = true
  tracer.contract = own
  tracer.limited(5000, () =>
    tracer.call(writer, [outside('HttpContext'), outside('HealthReport')], writer.scope.module),
  )
  tracer.contract = contract
  // Takes the first reply with a media type and drops its status, since the caller sets 200 and
  // 503 itself. The empty status marks that nothing was found, which again gives JSON of unknown
  // content.
  const { status, ...written } = own.replies.find((one) => one.mediaType) ?? { status: '' }
  return status ? written : { value: unknown, mediaType: 'application/json' }
}

/**
 * The entries are keyed by names that aren't known beforehand, hence additionalProperties. Within
 * an entry, description, exception and tags may be missing.
 */
const healthReport = allGiven({
  status: string,
  totalDuration: string,
  entries: {
    type: 'object',
    additionalProperties: {
      type: 'object',
      properties: {
        data: { type: 'object', additionalProperties: true },
        description: string,
        duration: string,
        exception: string,
        status: string,
        tags: { type: 'array', items: string },
      },
      required: ['data', 'duration', 'status'],
    },
  },
})

/** All its endpoints require a sign-in. */
export const closeAll = (router: Router): void =>
  router.add({
    is: 'guards',
    guards: [outside('aspnet.said', { data: { ...nothingSaid(), authorized: [bare] } })],
  })

/**
 * The Said is stored twice: as a guard, where the endpoints inside find it, and in saidOf under
 * the router, where words said of the group find it. Both must be the same object, or
 * `.RequireAuthorization()` on a group wouldn't reach its endpoints.
 */
const group: Native = (call) => {
  const router = Routers.of(call.tracer).make(style)
  const said: Said = nothingSaid()
  router.add({ is: 'guards', guards: [outside('aspnet.said', { data: said })] })
  placeGroup(routerOf(call), pathIn(call.args[0]), router)
  saidOf.set(router, said)
  return routerValue('RouteGroupBuilder', router)
}

/**
 * Keyed weakly, so an entry doesn't keep its router alive.
 */
const saidOf = new WeakMap<object, Said>()
/**
 * An endpoint carries its Said itself, while a group is looked up by its router. For anything
 * else, such as the application, the lookup gives undefined.
 */
const saidBy = ({ self }: Call): Said | undefined => {
  const one = oneOf(self) as Outside
  return one.path === 'aspnet.Endpoint' ? (one.data as Said) : saidOf.get(one.data as object)
}

/**
 * Gives back the value it was called on, even if no Said was found, so that the chain can go on.
 */
const say =
  (change: (said: Said, call: Call) => void): Native =>
  (call) => {
    const said = saidBy(call)
    if (said) change(said, call)
    return call.self
  }

/** `.Produces<Car>(201)`: the last word on a status counts. */
const promises = (reply: (call: Call) => Partial<Reply> & { status: string }): Native =>
  say((said, call) => {
    const usual = reply(call)
    const { args, named } = call
    // The named argument goes before the first positional one, and the usual status fills in if
    // neither can be read. `.Produces<Car>(201, "application/xml")` gives 201, and the argument
    // with a slash becomes the media type.
    const status = statusOf(named.get('statusCode') ?? args[0]) ?? usual.status
    const mediaType = args.map(plainTextOf).find((one) => one?.includes('/')) ?? usual.mediaType
    said.replies = [
      ...said.replies.filter((one) => one.status !== status),
      { ...usual, status, ...(mediaType && { mediaType }) },
    ]
  })
const ofProblem = { mediaType: 'application/problem+json' }

const endpointWords: Record<string, Native> = {
  ...Object.fromEntries(
    ['HasApiVersion', 'HasDeprecatedApiVersion', 'MapToApiVersion', 'WithApiVersionSet'].map((name) => [
      name,
      say((said, call) => {
        said.hasVersions = true
        // Hands the call on to the version table as well, if that has an entry for the name.
        versions[`any.${name}`]?.(call)
      }),
    ]),
  ),
  DisableAntiforgery: say((said) => {
    said.isTokenFree = true
  }),
  RequireAuthorization: say((said, call) => {
    said.authorized.push(...authorizedWith(call))
  }),
  AllowAnonymous: say((said) => {
    said.isOpen = true
  }),
  AddEndpointFilter: say((said, { tracer, args, types }) => {
    // The filter comes as a type argument or as a value. A class of the program counts by its
    // InvokeAsync, a function by itself; whatever else is given may ask for a sign-in unless its
    // name is known to be harmless.
    const meaning = types[0] && tracer.meanings.of(types[0])
    const filter = oneOf(args[0])
    if (meaning?.is === 'defined') {
      const { code, module } = meaning
      const runs = code.methods.find(({ name }) => name === 'InvokeAsync')
      if (runs) said.filters.push(methodOf(runs, code, module))
    } else if (filter.is === 'function') said.filters.push(filter)
    else said.mayAsk ||= !isHarmless(meaning?.is === 'foreign' ? meaning.name : '')
  }),
  WithTags: say((said, { args }) => {
    said.tags = args.flatMap((one) => plainTextOf(one) ?? [])
  }),
  WithSummary: say((said, { args }) => {
    said.summary = plainTextOf(args[0])
  }),
  WithDescription: say((said, { args }) => {
    said.description = plainTextOf(args[0])
  }),
  WithName: say((said, { args }) => {
    said.name = plainTextOf(args[0])
  }),
  Produces: promises(({ types }) => ({ status: '200', ...(types[0] && { typed: types[0] }) })),
  ProducesProblem: promises(() => ({ status: '500', schema: problems.ProblemDetails!, ...ofProblem })),
  ProducesValidationProblem: promises(() => ({
    status: '400',
    schema: problems.ValidationProblemDetails!,
    ...ofProblem,
  })),
  WithMetadata: say((said, call) => {
    const pathOf = (arg: Value) => {
      const one = oneOf(arg)
      return one.is === 'outside' ? one.path : ''
    }
    // Only the Authorize attributes are passed on, so other metadata in the same call isn't read
    // as a demand for a sign-in.
    const asking = call.args.filter((one) => /^AuthorizeAttribute\b/.test(pathOf(one)))
    if (asking.length > 0) said.authorized.push(...authorizedWith({ ...call, args: asking }))
    said.isOpen ||= call.args.some((one) => /^AllowAnonymousAttribute\b/.test(pathOf(one)))
  }),
}

/** What a package adds that isn't here: `.RequireSso()`, or endpoints of its own: `.MapHub<News>("/news")`. */
const otherWord: Native = (call) => {
  const name = String(call.data)
  // `MapHub` gives a fresh Said, so words chained after it don't change the group it was called
  // on. Names that begin with `MapTo` speak of the endpoint itself and go on below.
  if (/^Map(?!To)/.test(name)) return outside('aspnet.Endpoint', { data: nothingSaid() })
  const said = saidBy(call)
  // An unfamiliar word may hide a sign-in, unless its name merely describes; once set, the doubt
  // stays.
  if (said) said.mayAsk ||= !describes(name)
  return call.self
}

const speaksOfRefusal = (
  { program }: Call['tracer'],
  { line, lastLine }: { line: number; lastLine: number },
  { path }: Module,
): boolean => refusal.test(program.excerpt(path, line, lastLine))

/**
 * The words work on routers and endpoints alike. The catch-all is bound to endpoints and groups,
 * not to the application.
 */
export const endpoints: Knowledge['calls'] = {
  ...methodsOf(routers, {
    ...Object.fromEntries(
      ['Get', 'Post', 'Put', 'Patch', 'Delete'].map((name) => [`Map${name}`, map(name.toUpperCase())]),
    ),
    // A call that branch takes for its own is done with; otherwise it maps an endpoint.
    Map: (call) => branch(call) ?? map('*')(call),
    MapMethods: map('*'),
    Use: (call) => {
      noteMiddleware(call)
      return call.self
    },
    MapHealthChecks: mapChecks,
    MapGroup: group,
    // The arguments are dropped, since group would read the first one as a path.
    NewVersionedApi: (call) => group({ ...call, args: [] }),
    MapIdentityApi: (call) => {
      addIdentity(routerOf(call), call)
      return call.self
    },
    ...endpointWords,
  }),
  ...methodsOf(['aspnet.Endpoint'], endpointWords),
  ...methodsOf(['aspnet.Endpoint', 'RouteGroupBuilder'], { '*': otherWord }),
}
