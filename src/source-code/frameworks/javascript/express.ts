/*
 * Turns a program's calls to Express into routers with guards, routes and nested routers, and what
 * handlers do with request and response into contracts. The tracer finds the natives here by path:
 * those for apps and routers add entries in the order in which the program makes its calls. A
 * route carries a `read` function, which follows its handlers with outside values for request,
 * response and `next`; the natives for these then fill the contract. Settings, the router last
 * asked and the searches that found none are kept per tracer, so they outlast a single call.
 */
import type { FunctionCode } from '../../code'
import { namedStrategies, sessionAsked } from '../../libraries/script-sessions'
import { isText } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  allOf,
  constant,
  isPath,
  isUndefined,
  itemsOf,
  type Located,
  type Module,
  type Outside,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  type Typed,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { notePassed, personAsked } from '../../sign-in/anonymous-requests'
import { binary, each } from '../../types/basics'
import { asSent } from '../answered-value'
import { guardOfVariables, guardOnly } from '../exceptional-guards'
import type { Framework } from '../framework'
import { handlersIn, sourceOf, wrappedIn } from '../handler-code'
import { colons } from '../path-styles'
import { noteErrorHandler } from '../replies'
import { type Reading, type Route, Router, Routers, routerValue, routerWith } from '../routes'
import { statusesOf, statusOf } from '../status'
import { expressRequest } from './anonymous/express-request'
import { followScript } from './anonymous/who-may-call'
import { beginningCut, beginningsPut } from './cut-addresses'
import { decoratedCalls, readDecorated } from './decorated'
import { describedControllers } from './described-controllers'
import { pathsBelow } from './described-paths'
import { noteAnswerType, noteTypes } from './express-types'
import { feathersCalls } from './feathers'
import { filePlaces, readFileRoutes } from './file-routes'
import { multer } from './multer'
import { readOwnRouters } from './own-routers'
import { problems } from './problems'
import { procedureCalls } from './procedures'
import { limits } from './rate-limits'
import { readStream } from './read-stream'
import { noteHeaders, sendsFile } from './response-headers'
import { readTables } from './route-tables'
import { contractCalls } from './ts-rest'

const style = colons()
const methods = 'get post put patch delete head options search query trace'

const routerOf = routerWith(style)

/**
 * What a handler is called with. The natives at the end are registered under these very paths, so
 * a change of one here needs the same change there.
 */
const given = () => [outside('express.Request'), outside('express.Response'), outside('express.NextFunction')]

/**
 * Types written at the call hold for handlers that say nothing of their own. As `noteTypes` fills
 * only what is still open, going from the last handler to the first lets the one that answers win
 * over middleware before it.
 */
const readTyped = (types: readonly Typed[]) => (reading: Reading) => {
  // What stands before several handlers may take what any of them does.
  for (const handler of reading.route.handlers.toReversed()) noteTypes(reading, handler, types)
  // The order counts: `noteAnswerType` goes through the replies in the contract, and those come
  // from following the handlers.
  followScript(reading, given, expressRequest)
  noteAnswerType(reading)
}
const read = readTyped([])

/** Paths may be given as a list, or as one text: `/image|/images`. */
const pathsOf = (value: Value | undefined): string[] =>
  (value?.is === 'list' ? value.items : [value]).flatMap((one) => {
    // `*/users` is the same with anything before it, and mostly without.
    // `/:short([a-z]+).?` bears a dot that ends a sentence.
    // `^/$|^/doc`
    const path = pathIn(one)
      .replace(/^\*(?=\/)|\^(?=\/)|\$(?=\||$)/g, '')
      .replace(/\.\?$/, '')
    // A bar within a group belongs to the pattern, so a path with a parenthesis stays whole.
    // Elsewhere just a bar before a slash parts two paths: `/image|/images` gives two, `/a|b`
    // stays one.
    return path.includes('(') ? [path] : path.split(/\|(?=\/)/)
  })

/** A file, or a step before that which the program has made itself: `class Limiter extends Transform` */
function takesStream({ meanings }: Tracing, one: Value): boolean {
  if (one.is === 'outside') return /\b(?:createWriteStream|PassThrough)\(\)$/.test(one.path)
  const typed = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  // The bases of the class are searched as JSON text. The quote in the pattern makes a name end
  // there: `stream.Transform` counts, `TransformOptions` doesn't.
  const meaning = typed && meanings.of(typed)
  return (
    meaning?.is === 'defined' &&
    /\b(?:Transform|Writable|Duplex|PassThrough)"/.test(JSON.stringify(meaning.code.bases))
  )
}

/** `app.post('*', limit)` looks at what others answer. */
const isEvery = (path: string) => /^\/?\*\w*$/.test(path)

/** `app.post('/*', express.json())` */
const readsBodies = /^(?:express|body-parser)(?:\.default)?\.(?:json|urlencoded|raw|text)\(\)$/

/** `app.all('/admin/*', signedIn)`: a handler that always calls `next` is a guard, and no route. */
function isGuard(tracer: Tracing, handlers: readonly Value[]): boolean {
  // The last handler decides, as the ones before it have to pass the request on anyway to reach
  // it.
  const one = oneOf(handlersIn(handlers).at(-1))
  if (one.is !== 'function')
    return (
      one.is === 'outside' &&
      (one.path === 'sign-in' || one.path === namedStrategies || readsBodies.test(one.path))
    )
  // The third parameter counts under the name that the program gave it: with `(req, res, done)`
  // the source is searched for `done()`. A call with an argument, such as `next(error)`, makes no
  // guard.
  const next = one.code.parameters[2]?.name
  return next !== undefined && sourceOf(tracer, one).includes(`${next}()`)
}

/** The values that `app.set('auth', signedIn)` stores, for all code that has the app. */
const settings = once((): Map<string, Value> => new Map<string, Value>())

const keep: Native = ({ tracer, self, args: [name, value] }) => {
  // A setting is stored only under a name that is known as plain text. The app is given back in
  // either case, so that chained calls go on.
  const known = plainTextOf(name)
  if (known !== undefined && value) settings(tracer).set(known, value)
  return self
}

/** What stands before a router in the same call guards that router alone. */
function guarded(tracer: Tracing, guards: readonly Value[], router: Router): Router {
  // The guards go into a new router, before the given one, and so don't reach what is added to the
  // outer router later. They are copied because `use` goes on adding to its list after this call.
  if (guards.length === 0) return router
  const around = Routers.of(tracer).make(style)
  around.add({ is: 'guards', guards: [...guards] }, { is: 'router', path: '', router })
  return around
}

const route =
  (method: string): Native =>
  ({ tracer, self, args, module, line, types }) => {
    const [path, ...handlers] = args
    // `app.get('port')` reads a setting.
    if (handlers.length === 0) return settings(tracer).get(plainTextOf(path) ?? '')
    const router = routerOf({ tracer, self })
    // A router as last handler makes no route. It is added with an empty path, and the handlers
    // before it become guards of that router alone.
    const last = oneOf(handlers.at(-1))
    if (last.is === 'outside' && last.data instanceof Router) {
      // `app.get('/version', signedIn, api)`: it sees the address as a whole.
      router.add({
        is: 'router',
        path: '',
        router: guarded(tracer, handlersIn(handlers.slice(0, -1)), last.data),
      })
      return self
    }
    // Passing on isn't enough to be a guard: the call must also be for all methods or for a path
    // such as `*`. `app.get('/cars', check)` stays a route even if `check` calls `next()`.
    const passesOn = isGuard(tracer, handlers)
    // Each path is decided for itself: `app.post(['*', '/cars'], check)` gives guards for the
    // first and a route for the second.
    for (const one of pathsOf(path)) {
      if (passesOn && (method === '*' || isEvery(one))) {
        router.add({ is: 'guards', guards: handlersIn(handlers), path: one, isExact: true, method })
        continue
      }
      router.add({
        is: 'route',
        route: {
          method,
          path: one,
          module,
          line,
          handlers: handlersIn(handlers),
          read: types.length > 0 ? readTyped(types) : read,
        },
      })
    }
    return self
  }

/** `(req, res, next) => api(req, res, next)` hands the request on, and so does `(...all) => api(...all)`. */
function handsOn(tracer: Tracing, { code, scope }: Located<'function'>): boolean {
  // Searching starts behind the first closing parenthesis, so that the parameters `(req, res)` of
  // the function itself aren't taken for a call that hands them on.
  const [, body = ''] =
    /^[^)]*\)(.*)$/s.exec(tracer.program.excerpt(scope.module.path, code.line, code.lastLine)) ?? []
  const [first, second] = code.parameters
  // For `(...all)` the same name must be spread into a call. Without a rest parameter there must
  // be two parameters at least, and a call that begins with names like `req` and `res`; `(request,
  // response` fits as well.
  if (first?.rest) return body.includes(`(...${first.name}`)
  return second !== undefined && /\(\s*req\w*,\s*res\w*/.test(body)
}

/** Handing a request on to a router takes a few steps. */
const stepsToRouter = 1000

/**
 * Calls the handler as Express would and sees which router is reached: natives that get the
 * request tell `noteAsked`, which leaves the router in `asked` for this function to pick up.
 */
function routerAsked(handler: Located<'function'>, tracer: Tracing, module: Module): Router | undefined {
  // `catchErrors((req, res) => …)`: what is wrapped hands it on, too.
  const { code } = wrappedIn(handler)
  const inVain = routerless(tracer)
  const times = inVain.get(code) ?? 0
  // Comparing source text is cheap, following code isn't, so the text is looked at first. Both the
  // wrapper and what it wraps must look as if they hand the request on.
  if (times >= enough || !handsOn(tracer, handler) || !handsOn(tracer, wrappedIn(handler))) return undefined
  // Emptied before the call, since `asked` is shared by all searches of a tracer: a router left
  // from an earlier one would pass for the result of this one.
  asked.set(tracer, undefined)
  tracer.limited(stepsToRouter, () => tracer.call(handler, given(), module))
  const router = asked.in(tracer)
  // Failures alone are counted, and by code rather than by value, so that functions made from the
  // same code share one count.
  if (!router) inVain.set(code, times + 1)
  return router
}
/** How often code was followed that hands a request on, but to no router; after some, it isn't followed again. */
const routerless = once(() => new Map<FunctionCode, number>())
/**
 * Counts of 0, 1 and 2 still let the code be followed; after the third failure the next search
 * gives up at once.
 */
const enough = 3
const asked = new Noted<Router>()

/** A router that gets the request itself, and answers it. */
const noteAsked = ({ tracer, args, data }: Call, router: unknown = data): boolean => {
  // Tells a router that is called with a request from one that is being made: `api(req, res)` is
  // noted and gives true, while `express.Router()` has no request as its first argument and gives
  // false, whereupon the caller makes a router.
  const [first] = args
  if (!(router instanceof Router) || first?.is !== 'outside' || first.path !== 'express.Request') return false
  asked.set(tracer, router)
  return true
}

/** A router, one that a wrapper got, or one that is only made when the first request comes. */
function routerIn(value: Value, tracer: Tracing, module: Module, depth = 0): Router | undefined {
  // Wrappers are opened two deep: `wrap(other(api))` still leads to `api`, a third wrapper around
  // it hides the router. The first router found is taken.
  const one = oneOf(value)
  if (one.is === 'outside' && one.data instanceof Router) return one.data
  if (depth > 1) return undefined
  // Following a handler with a request is tried for the outermost value alone, not for what is
  // found inside it.
  const other = one.is === 'function' && depth === 0 ? routerAsked(one, tracer, module) : undefined
  if (other) return other
  // A function without parameters may be one that makes the router, so its result is searched; for
  // an outside value its arguments are.
  const inner =
    one.is === 'function' && one.code.parameters.length === 0
      ? [tracer.call(one, [], module)]
      : one.is === 'outside'
        ? (one.args ?? [])
        : []
  for (const part of inner) {
    const found = routerIn(part, tracer, module, depth + 1)
    if (found) return found
  }
  return undefined
}

/** `app.use(settings.prefix, router)` */
const isPlace = ([first, ...rest]: readonly Value[]): boolean =>
  rest.length > 0 &&
  first?.is === 'outside' &&
  !first.path.endsWith('()') &&
  first.data === undefined &&
  /(?:path|prefix|base|root|url)$/i.test(first.path)

/** `if (process.env.SSO) app.use(sso)`: it may not stand there. */
const passedOver = outside('passed over', { data: true })

const use: Native = (call) => {
  const { tracer, self, args, module } = call
  const router = routerOf({ tracer, self })
  const first = args[0]
  // A setting with a name like `prefix` counts as a path though its text isn't known, provided
  // that something follows it. Otherwise it would be taken for a guard.
  const hasPath = first?.is === 'list' ? itemsOf(first).every(isPath) : isPath(first) || isPlace(args)
  const rest = handlersIn(hasPath ? args.slice(1) : args)
  // Without a path there is one empty path, so that the loop below still adds a router once.
  const paths = hasPath ? pathsOf(first) : ['']
  const guards: Value[] = []
  // Where an argument may be one of several values, each is looked at. What leads to a router is
  // replaced by it; the rest stays as a guard.
  const found = rest.flatMap(allOf).map((one) => routerIn(one, tracer, module) ?? one)
  // `guards` grows while the loop runs, so a router gets those that stand before it: with
  // `use('/a', signedIn, api, log)`, `signedIn` guards `api` and `log` doesn't.
  for (const one of found) {
    if (one instanceof Router) {
      for (const path of paths) router.add({ is: 'router', path, router: guarded(tracer, guards, one) })
    } else guards.push(tracer.isCertain ? one : { is: 'either', of: [one, passedOver] })
    // Express tells middleware for errors by its four parameters. The three paths are for those
    // that follow the error.
    if (!(one instanceof Router) && one.is === 'function' && one.code.parameters.length === 4)
      noteErrorHandler(call, one, ['express.Request', 'express.Response', 'express.NextFunction'])
  }
  // A pattern can't serve as the path of an entry, so `guardOnly` ties each guard to it instead,
  // and the entry has no path.
  const isPattern = first?.is === 'outside' && first.path === 'pattern'
  if (isPattern && !found.some((one) => one instanceof Router))
    router.add({ is: 'guards', guards: guards.map((one) => guardOnly(first, one)) })
  else if (!found.some((one) => one instanceof Router)) {
    router.add({ is: 'guards', guards, ...(hasPath && { path: paths[0] ?? '' }) })
    // Middleware that changes addresses is looked for only where no path was given. The cut is an
    // entry of its own and comes after the guards.
    for (const one of hasPath ? [] : guards) {
      // A guard that may be passed over is an `either` and no function, so no cut is taken from
      // it.
      const beginning = one.is === 'function' && beginningCut(sourceOf(tracer, one))
      if (beginning) router.add({ is: 'cut', beginning })
      // In contrast to the cut, beginnings that are put before an address are also found inside a
      // guard that may be passed over, as `allOf` opens the `either`.
      for (const each of allOf(one))
        if (each.is === 'function') router.unwritten.push(...beginningsPut(tracer, each))
    }
  }
  return self
}

/** `app.param('car', (req, res, next, id) => …)` stands before all routes that have such a variable. */
const param: Native = ({ tracer, self, args: [names, find] }) => {
  const one = oneOf(find)
  if (one.is !== 'function') return self
  // Only middleware for errors has four parameters.
  const before = { ...one, code: { ...one.code, parameters: one.code.parameters.slice(0, 3) } }
  // Tied to the variables named, the function becomes a guard like others and takes its place in
  // the order of entries.
  routerOf({ tracer, self }).add({ is: 'guards', guards: [guardOfVariables(names, before)] })
  return self
}

/** `router.route('/users')`, and what answers there so far */
interface Place {
  /**
   * Kept here because the calls in a chain are made on the place, and no longer on the router.
   */
  router: Router
  path: string
  answers: Map<string, Route>
}

/** `router.route('/users').get(list).post(signedIn).post(create)` */
const chained =
  (method: string): Native =>
  ({ tracer, self, args, module, line }) => {
    // These natives are registered for `express.Route` alone, and `route` below makes that value
    // with a `Place` as its data. The casts rely on it.
    const one = oneOf(self) as Outside
    const { router, path, answers } = one.data as Place
    const handlers = handlersIn(args)
    const known = answers.get(method)
    // A method that was answered before gets more handlers and no second route:
    // `.post(signedIn).post(create)` is one route that runs both in this order.
    if (known) known.handlers.push(...handlers)
    else if (isGuard(tracer, args) && (method === '*' || isEvery(path)))
      router.add({ is: 'guards', guards: handlers, path, isExact: true, method })
    else {
      // The same object goes into the map and to the router. With a copy in either, handlers added
      // by a later call in the chain would be missing from the route.
      const route: Route = { method, path, module, line, handlers, read }
      answers.set(method, route)
      router.add({ is: 'route', route })
    }
    return self
  }

/**
 * Names map to natives made for a method: `get` for `GET`, `del` for `DELETE`, and `all` for `*`,
 * which `route` and `chained` treat as any method.
 */
const eachMethod = (make: (method: string) => Native): Record<string, Native> => ({
  ...Object.fromEntries(methods.split(' ').map((name) => [name, make(name.toUpperCase())])),
  del: make('DELETE'),
  all: make('*'),
})

/**
 * What sets a status, a type or a header leaves it in the contract and gives the response back, so
 * that in `res.status(201).json(car)` the reply that follows can take it up.
 */
const reply: Record<string, Native> = {
  ...each('status statusCode=', ({ tracer, self, args }: Call) => {
    // A status may be one of several, as in `res.status(isNew ? 201 : 200)`. The first is handed
    // over apart from the others.
    const [first, ...others] = statusesOf(args[0])
    // `catch (error) { res.status(error.status).json({ … }) }` is for any error, and no success.
    tracer.contract.answers(first ?? (tracer.isCatching ? 'default' : undefined), others)
    return self
  }),
  ...each('json jsonp', ({ tracer, self, args: [value] }: Call) => {
    // `res.json(await start(id))`, where that gives nothing: the answer has no body.
    const isNothing = !value || value === unset || (value.is === 'constant' && value.isSilent === true)
    tracer.contract.reply(isNothing ? {} : { value, mediaType: 'application/json' })
    return self
  }),
  send: ({ tracer, self, args }) => {
    // The value is read by the media type set so far, so a call of `type` counts only if it came
    // before.
    const value = args[0] && asSent(tracer.contract.mediaType, args[0])
    // Express sends text as `text/html` unless another type was set. For what isn't text, no media
    // type is given here.
    const { mediaType = 'text/html' } = tracer.contract
    if (value) tracer.contract.reply({ value, ...(isText(oneOf(value)) && { mediaType }) })
    else tracer.contract.reply()
    return self
  },
  sendStatus: ({ tracer, args }) => {
    const said = statusesOf(args[0])
    // One reply for each status that is possible, and `default` where none is known.
    for (const status of said.length > 0 ? said : ['default']) tracer.contract.reply({ status })
    return unknown
  },
  end: ({ tracer: { contract }, args: [last] }) => {
    // The reply for a stream of events was made by `write`; another one here would stand beside
    // it.
    if (contract.mediaType === 'text/event-stream') return unknown
    // The last argument may also be a callback, which is no content. Then, as with no argument,
    // what `write` has kept is the body.
    const value = last && oneOf(last).is !== 'function' && !isUndefined(last) ? last : contract.written
    contract.written = undefined
    contract.reply(value && { value: asSent(contract.mediaType, value) })
    return unknown
  },
  redirect: ({ tracer, args }) => {
    // `redirect(301, '/new')` has the status first. A single argument is the address, and Express
    // answers 302 then.
    tracer.contract.reply({ status: statusOf(args.length > 1 ? args[0] : undefined) ?? '302' })
    return unknown
  },
  render: ({ tracer }) => {
    tracer.contract.reply({ schema: { type: 'string' }, mediaType: 'text/html' })
    return unknown
  },
  ...each('sendFile download', sendsFile),
  ...each('set setHeader header type contentType writeHead', ({ tracer, self, args }: Call) => {
    // `writeHead(200, { … })` begins with a status, the others with a name, a type or an object of
    // headers.
    const status = statusOf(args[0])
    if (status) tracer.contract.answers(status)
    noteHeaders(tracer.contract, args)
    return self
  }),
  write: ({ tracer: { contract }, args }) => {
    if (contract.mediaType !== 'text/event-stream') {
      // The first piece is kept and stands for the whole until `end` makes the reply.
      contract.written ??= args[0]
      return unknown
    }
    // All events of a stream share one reply. After `write(': ping')` its value is `unknown`, and
    // the next `write('data: …')` replaces it; a value that says something is kept.
    const stream = contract.replies.find(({ mediaType }) => mediaType === contract.mediaType)
    const event = eventIn(args[0])
    if (!stream) contract.reply({ value: event })
    else if (stream.value === unknown) stream.value = event
    return unknown
  },
  ...each('cookie clearCookie append vary location links attachment', ({ self }: Call) => self),
}

/** What stands behind `data:`; other lines name an event or keep the connection open. */
function eventIn(value: Value | undefined): Value {
  // What isn't text is taken as the event itself. The result for other lines must be the shared
  // `unknown`, since `write` compares with that very object.
  const one = oneOf(value)
  if (one.is !== 'text') return one
  return /^data:/m.test(one.text) ? (one.holds ?? one) : unknown
}

const readHeader: Native = ({ tracer, args }) => {
  const name = plainTextOf(args[0])
  return name ? { is: 'input', input: tracer.contract.header.get(name) } : unknown
}

/** Meteor has an app of its own, which all files add to. */
const shared = (_: Value, tracer: Tracing): Value => sharedApp(tracer)
const sharedApp = once((tracer: Tracing) =>
  routerValue('express.Application', Routers.of(tracer).make(style, true)),
)

const routers = [
  'express.Application',
  'express.Express',
  'express.Router',
  'express.IRouter',
  'express.core.Express',
  'feathers.Application',
]

export const express: Framework = {
  style,
  // Classes with decorators may stand in files that know nothing else of it.
  // A table may hold the word, too.
  uses: /\bWebApp\.handlers\.|\b(?:from|import|require)\b[\s(]*['"](?:express|@feathersjs\/express|awilix-express|routing-controllers|@ts-rest\/express|@loopback\/rest|@zodios\/express|swagger-express-mw|swagger-node-runner)['"]|^(?![\s\S]*['"]@nestjs\/)[\s\S]*@\w*(?:[Cc]ontroller|Route|Configuration)\(|['"](?:get|post|put|patch|delete|GET|POST|PUT|PATCH|DELETE) \/[^'"\n]*['"]\s*:/,
  places: filePlaces,
  // These find routes that come from decorators, tables, the places of files and routers of the
  // program's own, and not from calls on an app.
  readAll: (tracer, modules) => {
    readDecorated(style)(tracer, modules)
    readTables(tracer, modules, style, read)
    readFileRoutes(tracer, modules, style, read)
    readOwnRouters(tracer, style, {
      ...each('req request', 'express.Request'),
      ...each('res response', 'express.Response'),
    })
  },
  calls: {
    ...multer,
    ...limits,
    ...problems,
    ...decoratedCalls(style),
    ...contractCalls('express', style, given),
    ...procedureCalls(style),
    express: ({ tracer }) => routerValue('express.Application', Routers.of(tracer).make(style, true)),
    'express.Application': (call) => {
      // An app is itself a function of request and response: `(req, res) => app(req, res)` ends
      // here, and `routerAsked` learns of the router.
      noteAsked(call)
      return unknown
    },
    ...each('express.Router express-promise-router express-promise-router.default', (call: Call) =>
      noteAsked(call) ? unknown : routerValue('express.Router', Routers.of(call.tracer).make(style)),
    ),
    // These are what Express makes, with types of their own.
    ...each('@zodios/express.zodiosApp @zodios/express.zodiosContext().app', ({ tracer }: Call) =>
      routerValue('express.Application', Routers.of(tracer).make(style, true)),
    ),
    ...each('@zodios/express.zodiosRouter @zodios/express.zodiosContext().router', ({ tracer }: Call) =>
      routerValue('express.Router', Routers.of(tracer).make(style)),
    ),
    // They add to an app what it can't do by itself.
    ...each('@awaitjs/express.addAsync express-asyncify', (({ args }) => args[0]) as Native),
    ...describedControllers(style, read),
    'express-openapi.initialize': pathsBelow(style, read),
    'express-ws': ({ args }) => object([['app', args[0] ?? unknown]]),
    ...methodsOf(routers, {
      ...eachMethod(route),
      ...Object.fromEntries(Object.entries(eachMethod(route)).map(([name, add]) => [`${name}Async`, add])),
      // In `app.handle(req, res)` the router is what the method is called on, so it is passed on
      // explicitly.
      handle: (call) => {
        noteAsked(call, routerOf(call))
        return unknown
      },
      useAsync: use,
      use,
      // Each call makes a place with an empty map, so handlers are joined within one chain, and
      // not with those of another `route('/users')`.
      route: ({ tracer, self, args }) =>
        outside('express.Route', {
          data: {
            router: routerOf({ tracer, self }),
            path: pathsOf(args[0]).at(-1) ?? '',
            answers: new Map(),
          } satisfies Place,
        }),
      param,
      ...each('enable disable engine on', ({ self }: Call) => self),
      set: keep,
    }),
    ...feathersCalls(style, use),
    ...methodsOf(['express.Route'], eachMethod(chained)),
    ...methodsOf(['express.Response'], reply),
    // `createReadStream(path).pipe(response)`
    'any.pipe': ({ tracer: { contract }, args: [to] }) => {
      if (to?.is !== 'outside' || to.path !== 'express.Response') return undefined
      // Without a type that was set, the bytes of a stream are all that is known.
      const { mediaType = 'application/octet-stream' } = contract
      // `rows.pipe(JSONStream.stringify()).pipe(response.type('json'))`: nothing tells what is in there.
      contract.reply({ ...(/json$/.test(mediaType) ? { value: unknown } : { schema: binary }), mediaType })
      // As in Node, `pipe` gives back its target, so that chains of pipes can be followed.
      return to
    },
    ...methodsOf(['express.Request'], {
      ...each('get header', readHeader),
      // `req.pipe(createWriteStream(path))`
      pipe: ({ tracer, args: [to] }) => {
        // A body counts as binary if the request flows into a file or a stream class. Other
        // targets tell nothing of it.
        if (takesStream(tracer, oneOf(to))) tracer.contract.bodyAs('application/octet-stream').schema = binary
        return to
      },
      on: readStream,
      isAuthenticated: ({ tracer }) => personAsked(tracer),
    }),
    // `express.response.problem = function (error) { this.status(500).json({ error }) }`
    ...each('express.response.*= express.default.response.*=', (({ tracer, args: [value, name] }) => {
      // With `express.response.problem = …` the function is stored as `express.Response.problem`,
      // the path that a later `res.problem(error)` is looked up by.
      if (oneOf(value).is === 'function')
        tracer.added.set(`express.Response.${plainTextOf(name)}`, oneOf(value))
      return unknown
    }) as Native),
    'express.NextFunction': ({ tracer, args }) => {
      // `next(error)` is handled like a thrown error; without an argument the request was let
      // through.
      if (args[0]) tracer.thrown.push(args[0])
      else notePassed(tracer)
      return unknown
    },
  },
  members: {
    ...methodsOf(['express.Request'], {
      // Reading `body` is what brings a JSON body into the contract, so this must stay a function
      // that runs when the member is read.
      body: (_, { contract }) => ({ is: 'input', input: contract.bodyAs('application/json') }),
      query: (_, { contract }) => ({ is: 'input', input: contract.query }),
      params: (_, { contract }) => ({ is: 'input', input: contract.path }),
      headers: (_, { contract }) => ({ is: 'input', input: contract.header }),
      method: (_, { contract }) => contract.methodAsked,
      session: (_, tracer) => sessionAsked(tracer),
      // The names under which guards mostly store the user.
      ...each(
        'user currentUser authUser loggedInUser userId auth account',
        (_: Value, tracer: Call['tracer']) => personAsked(tracer),
      ),
      // Below `app.use('/api', router)`, `originalUrl` still has `/api`, while `url` and `path`
      // begin behind it.
      originalUrl: (_, { contract }) => contract.addressSeen('whole'),
      ...each('path url', (_: Value, { contract }: Call['tracer']) => contract.addressSeen('below')),
      cookies: (_, { contract }) => ({ is: 'input', input: contract.cookie }),
      ...each('file files', (_: Value, { contract }: Call['tracer']) => {
        const body = contract.bodyAs('multipart/form-data')
        // A member that is binary already is the file, whatever its name: after an upload noted as
        // `photo`, `req.file` is that input. Otherwise one called `file` is made.
        const known = [...body.members.values()].find((one) =>
          /"binary"/.test(JSON.stringify(one.schema ?? '')),
        )
        const file = known ?? body.get('file')
        file.schema ??= binary
        return { is: 'input' as const, input: file }
      }),
    }),
    ...each('WebApp.handlers meteor/webapp.WebApp.handlers', shared),
    // What a guard has put there is no part of the request.
    'express.Response.locals': () => unknown,
    'express.Response.statusCode': () => constant(200),
  },
}
