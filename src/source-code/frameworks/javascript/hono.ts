/*
 * Reads programs built on Hono through a table that says what calls of the library mean. Calls on
 * an app fill its router with routes, guards and other routers. Each route carries a function that
 * reads it later: this follows the handlers, whose calls on the context then put inputs and
 * replies on the contract. Validators and descriptions stand among the handlers as values, and are
 * applied before and after that following. What middleware stores on the context is kept by
 * contract, for the handlers that come later.
 */
import { isRecord, type JsonObject, recordOf } from '../../../base/record'
import { tokenWays } from '../../libraries/token-places'
import { plainValue, schemaIn } from '../../libraries/written-schemas'
import { type Contract, waysIn } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { checked } from '../../program/shape'
import {
  eitherOf,
  isNothing,
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  sure,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { notePassed } from '../../sign-in/anonymous-requests'
import { binary, each } from '../../types/basics'
import { asAsked } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import { type DocumentedAnswer, noteDocumented } from '../documented-answers'
import type { Framework } from '../framework'
import { handlersIn, sourceOf } from '../handler-code'
import { colons } from '../path-styles'
import { keepPromises, noteErrorHandler } from '../replies'
import { joinPaths, type Reading, Router, Routers, routerValue, routerWith } from '../routes'
import { statusesOf, statusOf } from '../status'
import { signIn } from '../ways-to-sign-in'
import { honoRequest } from './anonymous/web-request'
import { followScript } from './anonymous/who-may-call'
import { responseCalls } from './fetch-responses'
import { openInside, procedureCalls } from './procedures'
import { noteHeaders } from './response-headers'

const style = colons()
const routers = ['hono.Hono', '@hono/zod-openapi.OpenAPIHono', 'hono/tiny.Hono', 'hono/quick.Hono']
const routerOf = routerWith(style)

/**
 * Handlers are called with these two values. Their paths are what the table is keyed by, so
 * `c.json()` is found as `hono.Context.json`; a path changed here must change there, too.
 */
const given = () => [outside('hono.Context'), outside('hono.Next')]
const read = (reading: Reading) => followScript(reading, given, honoRequest, answerWith(reading.contract))

/** It hands on what it doesn't refuse. */
function isGuard(tracer: Tracing, handler: Value): boolean {
  const one = oneOf(handler)
  // What is no function is a guard only if it is a way to sign in.
  if (one.is !== 'function') return one.is === 'outside' && one.path === 'sign-in'
  // The second parameter must be used in the body, with a parenthesis after it and no comma
  // between: `await next()` fits, and so does `return auth(c, next)`. A function without that
  // parameter can't hand anything on, so it is taken to answer.
  const next = one.code.parameters[1]?.name
  return next !== undefined && new RegExp(`\\b${next}\\b[^,]*[()]`).test(bodyOf(sourceOf(tracer, one)))
}
/**
 * Cuts off what stands before the arrow, so that the mere naming of `next` in `(c, next) =>`
 * doesn't count as a use.
 */
const bodyOf = (source: string): string => source.slice(source.indexOf('=>') + 1)

/** Without a path, operations go where the last one went. */
const route =
  (method: string): Native =>
  (call) => {
    const [first] = call.args
    const path = textOf(first)
    const { module, line } = call
    const router = routerOf(call)
    // A first argument that is no text is a handler already and has to stay: `app.get('/orders',
    // show)` drops one argument, `app.get(show)` none.
    const given = handlersIn(call.args.slice(path === undefined ? 0 : 1))
    // `app.on(['POST', 'DELETE'], '/orders/*', bearerAuth({ token }))`
    if (path?.endsWith('/*') && given.every((one) => isGuard(call.tracer, one))) {
      // These are bound to one method, unlike those of `app.use`. `every` also holds for an empty
      // list, so a wildcard path without handlers ends here and makes no route.
      router.add({ is: 'guards', guards: given, path, method })
      return call.self
    }
    // In `app.get('/orders', show).post(add)`, `post` has no path and takes `/orders` from here.
    // Guards and routers added in between are passed over, since only routes are looked for.
    const last = router.entries.findLast((one) => one.is === 'route')
    router.add({
      is: 'route',
      route: {
        method,
        path: path ?? last?.route.path ?? '',
        module,
        line,
        handlers: given,
        read,
      },
    })
    // Giving back the app itself lets a chain of calls go on adding to the same router.
    return call.self
  }

const use: Native = (call) => {
  const path = textOf(call.args[0])
  const guards = handlersIn(call.args.slice(path === undefined ? 0 : 1))
  // `/admin/*` guards a part; `*` guards all.
  const isAll = path === undefined || /^\/?\*$/.test(path)
  if (path?.endsWith('/*')) openInside(call, guards, given())
  routerOf(call).add({ is: 'guards', guards, ...(!isAll && { path }) })
  return call.self
}

const mount: Native = (call) => {
  const [path, other] = call.args
  // A value for an app carries its router as `data`. Anything else that is mounted adds nothing,
  // but the chain goes on.
  const data = oneOf(other).is === 'outside' ? (oneOf(other) as { data?: unknown }).data : undefined
  if (data instanceof Router) routerOf(call).add({ is: 'router', path: pathIn(path), router: data })
  return call.self
}

/** `app.mount('/old', other.fetch)` */
const mountAnswer: Native = (call) => {
  const [path = unknown, answer] = call.args
  const one = oneOf(answer)
  // `other.fetch` remembers in `self` the app it was taken from, and that app is what gets
  // mounted. A handler without one becomes unknown, which `mount` passes over.
  const other = one.is === 'outside' && one.self ? one.self : unknown
  return mount({ ...call, args: [path, other] })
}

const make: Native = ({ tracer }) => {
  // Any of them may be served; one that stands in another is reached through it.
  const router = Routers.of(tracer).make(style, true)
  // The value has the same path whichever of the classes was called, so what is known of
  // `hono.Hono` holds for them all.
  return routerValue('hono.Hono', router)
}

const reply =
  (mediaType: string | undefined): Native =>
  ({ tracer, args }) => {
    const [value, status] = args
    // The status may stand alone, as in `c.json(order, 201)`, or in options, as in `c.body(text, {
    // status: 201 })`. Two possible statuses make two replies with the same value. If none is
    // found, there is still one reply, without a status. `c.body(null, 204)` notes the status but
    // no value. An options object that only has headers doesn't count as a status that can't be
    // read.
    const said = [...statusesOf(status), ...statusesOf(membersOf(status).get('status'))]
    if (status && said.length === 0 && oneOf(status).is !== 'object') tracer.contract.answers(undefined)
    // `c.json(order, order.isNew ? 201 : 200)`
    for (const one of said.length > 0 ? said : [undefined])
      tracer.contract.reply({
        ...(one && { status: one }),
        ...(value &&
          !(value.is === 'constant' && value.value === null) && { value, ...(mediaType && { mediaType }) }),
      })
    return unknown
  }

/** `c.req.query('page')`, or all of them. */
const part =
  (name: 'query' | 'path' | 'header' | 'cookie'): Native =>
  ({ tracer, args }) => {
    const input = tracer.contract[name]
    // A name that can't be read must not be confused with no name at all: the first asks for some
    // one input, the second for the whole part.
    const one = plainTextOf(args[0])
    // `c.req.header(settings.ipHeader)` is one of them.
    if (one === undefined) return { is: 'input', input: args.length > 0 ? input.any : input }
    return { is: 'input', input: input.get(one) }
  }

const body =
  (mediaType: string): Native =>
  ({ tracer, types: [typed] }) => {
    // The type argument is only taken while the input has none, so a type that is already there
    // isn't replaced by a later call.
    const input = tracer.contract.bodyAs(mediaType)
    // `c.req.json<NewNote>()`
    input.typed ??= typed
    return { is: 'input', input }
  }

/** What a validator checks, by its name for the part of the request. */
function inputFor({ contract }: Call['tracer'], target: string | undefined): Value {
  if (target === 'json') return { is: 'input', input: contract.bodyAs('application/json') }
  if (target === 'form') return { is: 'input', input: contract.bodyAs('multipart/form-data') }
  // Validators say `param` where the contract says `path`. A target that is none of these, or
  // can't be read, gives unknown, so no part of the request gets a schema meant for another.
  const input = {
    query: contract.query,
    param: contract.path,
    header: contract.header,
    cookie: contract.cookie,
  }[target ?? '']
  return input ? { is: 'input', input } : unknown
}

/** `validator('json', (value) => order.parse(value))` */
const ownValidator: Native = ({ args }) =>
  outside('hono.validator', { data: { target: plainTextOf(args[0]), check: args[1] } })

/** `zValidator('json', schema)` stands among the handlers: it checks when the request comes. */
const validator: Native = ({ args }) =>
  outside('hono.validator', { data: { target: plainTextOf(args[0]), schema: args[1], hook: args[2] } })

/** No schema checks an answer: what has a default there may be missing. */
const answered = (value: Value | undefined) =>
  asAsked(schemaIn(value), (reference) => reference) as JsonObject | undefined

/** `describeRoute({ responses: { 200: { content: { 'application/json': { schema: resolver(user) } } } } })` */
const documented = (about: Value | undefined): DocumentedAnswer[] =>
  [...membersOf(membersOf(about).get('responses'))].map(([status, answer]) => {
    // Only the first media type gives its schema here, even if the content lists several. The
    // schema may stand there as it is or as the first argument of a call.
    const said = membersOf(answer)
    const [media] = membersOf(said.get('content')).values()
    const schema = oneOf(membersOf(media).get('schema'))
    // `resolver(user)` of that package
    const written = schema.is === 'outside' && schema.path.endsWith('()') ? schema.args?.[0] : schema
    return { status, description: plainTextOf(said.get('description')), schema: answered(written) }
  })

/** What middleware has stored for those after it: `c.set('user', user)`. */
const stored = new WeakMap<Contract, Map<string, Value>>()

/**
 * Keeping the values by contract means that what the middleware of one operation stores is not
 * seen in another. `c.get('user')` and `c.var.user` both read from here. A value that is nothing
 * doesn't replace one already known, so a user found in one branch survives `c.set('user', null)`
 * in another. A name that can't be read stores nothing.
 */
const store: Native = ({ tracer: { contract }, args: [name, value] }) => {
  const known = plainTextOf(name)
  const all = stored.get(contract) ?? new Map<string, Value>()
  stored.set(contract, all)
  // `c.set('user', null)`, before somebody is found
  if (known !== undefined && value && !(isNothing(value) && all.has(known))) all.set(known, value)
  return unknown
}

/**
 * What `validator` and `ownValidator` leave in `data`: the first gives a schema and perhaps a
 * hook, the second a check, which is a function of the program. `readChecked` relies on this
 * shape, as it casts without looking.
 */
interface Validation {
  target?: string
  schema?: Value
  check?: Value
  hook?: Value
}

/**
 * The order matters: validators come first, so that the parts of the request have their schemas
 * when the handlers read them. Documented answers come last, when the replies found in the code
 * are on the contract.
 */
const readChecked = (reading: Reading) => {
  for (const handler of reading.route.handlers) {
    const one = oneOf(handler)
    if (one.is !== 'outside' || one.path !== 'hono.validator') continue
    const { tracer, route } = reading
    const { target, schema, check, hook } = one.data as Validation
    // `(result, c) => { if (!result.success) return c.text('Invalid', 422) }`
    const refused = object([['success', { is: 'constant', value: false, isSure: true }]])
    // The hook is called as if the check had failed. As `success` is surely false, the branch that
    // refuses is followed, and its answer, here a 422, is noted with the others.
    if (hook) tracer.limited(2000, () => tracer.call(hook, [refused, outside('hono.Context')], route.module))
    // The check gets the input itself as its value, so what `order.parse(value)` demands is traced
    // to that part of the request.
    if (check)
      tracer.limited(2000, () =>
        tracer.call(check, [inputFor(tracer, target), outside('hono.Context')], route.module),
      )
    const said = schemaIn(schema)
    if (said) checked(inputFor(tracer, target), said)
  }
  read(reading)
  for (const handler of reading.route.handlers) {
    const one = oneOf(handler)
    // Only the end of the path is compared, so the package that gives `describeRoute` doesn't
    // matter.
    if (one.is === 'outside' && /\bdescribeRoute\(\)$/.test(one.path))
      noteDocumented(reading.contract, schemasOf(reading.tracer), documented(one.args?.[0]))
  }
}

/** `protectedRoute({ method, path, … })`: what a package makes of a description is one, too. */
function descriptionIn(value: Value | undefined): ReadonlyMap<string, Value> {
  const one = oneOf(value)
  // The argument of such a call is the description only if it has both a method and a path.
  // Otherwise the members of the value itself are used, as for the plain object that `createRoute`
  // hands through.
  const first = one.is === 'outside' && one.data === undefined ? membersOf(one.args?.[0]) : undefined
  return first?.has('method') && first.has('path') ? first : membersOf(one)
}

/** `app.openapi(createRoute({ … }), handler)`: the route says it all itself. */
const described: Native = (call) => {
  const [about, handler = unknown] = call.args
  const said = descriptionIn(about)
  const request = membersOf(said.get('request'))
  const { module, line } = call
  routerOf(call).add({
    is: 'route',
    route: {
      method: plainTextOf(said.get('method'))?.toUpperCase() ?? 'GET',
      path: pathIn(said.get('path')),
      module,
      line,
      handlers: [handler],
      // What the description says is put on the contract first. The code is followed after that,
      // for the guards and, in some cases, for the body.
      read: (reading) => {
        const { contract, tracer } = reading
        // The first word is the name in `request`, the second the one that `inputFor` knows, which
        // is why `params` is paired with `param`.
        for (const [name, target] of [
          ['query', 'query'],
          ['params', 'param'],
          ['headers', 'header'],
          ['cookies', 'cookie'],
        ]) {
          const schema = schemaIn(request.get(name!))
          if (schema) checked(inputFor(tracer, target), schema)
        }
        for (const [mediaType, media] of membersOf(membersOf(request.get('body')).get('content'))) {
          contract.bodyAs(mediaType).schema = schemaIn(membersOf(media).get('schema'))
        }
        contract.isFollowed = true
        contract.summary = plainTextOf(said.get('summary'))
        contract.description = plainTextOf(said.get('description'))
        contract.operationId = plainTextOf(said.get('operationId'))
        // A tag that can't be read becomes an empty list, which `flatMap` drops, so the tags hold
        // text only.
        contract.tags = itemsOf(said.get('tags')).flatMap((one) => plainTextOf(one) ?? [])
        for (const [status, answer] of membersOf(said.get('responses'))) {
          const description = plainTextOf(membersOf(answer).get('description'))
          const content = [...membersOf(membersOf(answer).get('content'))]
          const words = { status, ...(description && { description }) }
          // A 204 without content still has to be listed, so it gets one reply with no media type.
          // An answer with JSON and CSV gets two, both with the same status and description.
          if (content.length === 0) contract.replies.push(words)
          for (const [mediaType, media] of content) {
            contract.replies.push({
              ...words,
              mediaType,
              schema: answered(membersOf(media).get('schema')) ?? {},
            })
          }
        }
        // What stands before it is not part of its description.
        const own = handlersIn([said.get('middleware') ?? list([])])
        // The middleware of the route itself stands after that of the apps around it, as it runs
        // later.
        const guards = [...reading.guards, ...own]
        // A body that it does not describe is known by what the handler reads.
        const isReading = /^P/.test(contract.method) && contract.bodyTypes.size === 0
        // Each guard added here needs its own entry in `below`, hence the path repeated once for
        // each. A GET, or a POST whose body is described, has its handler replaced by an outside
        // value, so only the guards are followed; a POST without a described body keeps it.
        const before = {
          ...reading,
          guards,
          below: [...reading.below, ...own.map(() => reading.path)],
          route: { ...reading.route, handlers: [isReading ? handler : outside('handler', { data: true })] },
        }
        // Unlike `read`, this passes no `answerWith`: what the handler returns is not taken as an
        // answer, since the responses were listed above.
        keepPromises(contract, () => followScript(before, given, honoRequest))
        // `[{ Bearer: [] }]` counts by the name of its scheme and is noted as `bearerAuth`; a list
        // that only has `cookieAuth` adds nothing.
        const schemes = plainValue(said.get('security'))
        if (
          Array.isArray(schemes) &&
          schemes.some((one) => isRecord(one) && /bearer/i.test(Object.keys(recordOf(one)).join()))
        ) {
          contract.signedIn('bearerAuth')
        }
      },
    },
  })
  return call.self
}

/** `url.pathname = url.pathname.replace('/api', '')`, `url.pathname.replace(/^\/api/, '')`, `url.pathname.slice('/api'.length)` */
const takenOff =
  /\bpathname\s*\.\s*(?:replace\(\s*(?:\/\^\\\/|['"`]\/)([\w-]+)[^,()\n]{0,20},\s*['"`]\/?['"`]\s*\)|(?:slice|substring)\(\s*['"`]\/([\w-]+)['"`]\.length\s*\))/

/** Code that passes requests on to an app may have removed a prefix from their addresses. */
const handOn: Native = (call) => {
  const { tracer, module, line } = call
  // Only the ten lines before the call and its own are searched.
  // `url.pathname.slice('/api'.length)` gives `api` as the second group and so the root `/api`.
  // Just one of the two groups can be filled, as they belong to different alternatives.
  const [, replaced, cut] = takenOff.exec(tracer.program.excerpt(module.path, line - 10, line)) ?? []
  const beginning = replaced ?? cut
  if (beginning) routerOf(call).root = `/${beginning}`
  return unknown
}

/** What runs a program is known by how its first file hands over the app. */
const runtime: Native = ({ tracer: { started, program } }) => {
  // The tests go from the most telling to the loosest: a file that calls `Deno.serve` and also has
  // a default export is Deno, so the last test must stay last. Without a known first file the
  // source is empty, no test fits, and the runtime stays unknown.
  const source = started ? program.excerpt(started.path, 1, Number.POSITIVE_INFINITY) : ''
  if (/\bDeno\.serve\b/.test(source)) return sure('deno')
  if (/@hono\/node-server/.test(source)) return sure('node')
  return /\bexport default\b/.test(source) ? sure('workerd') : unknown
}

const methods = Object.fromEntries(
  'get post put patch delete head options'.split(' ').map((name) => [name, name.toUpperCase()]),
)
const checkedRoute =
  (method: string): Native =>
  (call) => {
    const router = routerOf(call)
    // `route` gives what it adds the plain `read`, which knows nothing of validators. With three
    // entries before the call, those from index 3 on are new, and the routes among them get
    // `readChecked`; older ones are left alone.
    const before = router.entries.length
    const value = route(method)(call)
    for (const entry of router.entries.slice(before)) {
      if (entry.is === 'route') entry.route.read = readChecked
    }
    return value
  }

/**
 * `uses` wants a whole quoted module name: `'hono/cors'` and `'npm:hono@4'` fit, `'honox'`
 * doesn't. In `calls`, a later entry replaces an earlier one with the same key, so the entries
 * written here win over those of `procedureCalls`.
 */
export const hono: Framework = {
  style,
  uses: /['"](?:(?:npm:|jsr:|https:\/\/[\w./]+\/)?hono(?:@[\w.^~-]+)?(?:\/[\w./-]+)?|(?:npm:|jsr:)?@hono\/[\w./@^~-]+)['"]/,
  calls: {
    ...procedureCalls(style),
    ...Object.fromEntries(routers.map((name) => [name, make])),
    ...methodsOf(routers, {
      ...Object.fromEntries(Object.entries(methods).map(([name, method]) => [name, checkedRoute(method)])),
      all: checkedRoute('*'),
      on: (call) => {
        // `app.on(['GET', 'POST'], ['/a', '/b'], show)` adds four routes, one for each pair. A
        // method that can't be read counts as GET.
        const [method, path, ...rest] = call.args
        const paths = path?.is === 'list' ? path.items : [path ?? unknown]
        for (const one of method?.is === 'list' ? method.items : [method]) {
          const add = checkedRoute(plainTextOf(one)?.toUpperCase() ?? 'GET')
          for (const each of paths) add({ ...call, args: [each, ...rest] })
        }
        return call.self
      },
      use,
      fetch: handOn,
      route: mount,
      mount: mountAnswer,
      basePath: (call) => {
        const router = Routers.of(call.tracer).make(style, true)
        // The new router holds the old prefix joined with the added part, so its entry in the old
        // router has an empty path. The app that was called keeps its own prefix; only routes
        // added to the value given back get the longer one.
        router.prefix = joinPaths(routerOf(call).prefix, pathIn(call.args[0]))
        // Both answer the same requests, and either may be put into another one.
        routerOf(call).add({ is: 'router', path: '', router })
        return routerValue('hono.Hono', router)
      },
      openapi: described,
      onError: (call) => {
        noteErrorHandler(call, call.args[0] ?? unknown, ['hono.Context'])
        return call.self
      },
      ...each('notFound doc doc31', ({ self }: Call) => self),
    }),
    'hono/adapter.getRuntimeKey': runtime,
    'hono/factory.createFactory': () => outside('hono.Factory'),
    'hono.Factory.createApp': make,
    'hono.Factory.createHandlers': ({ args }) => list(args),
    ...each('hono.Factory.createMiddleware hono/factory.createMiddleware', (({ args }) => args[0]) as Native),
    '@hono/zod-openapi.createRoute': ({ args }) => args[0],
    ...each(
      '@hono/zod-validator.zValidator @hono/valibot-validator.vValidator @hono/typebox-validator.tbValidator @hono/standard-validator.sValidator hono-openapi.validator hono-openapi/zod.validator hono-openapi/valibot.validator hono-openapi/typebox.validator',
      validator,
    ),
    'hono/validator.validator': ownValidator,
    // Each of them stands before the route, one of them is enough, or they let some addresses pass.
    'hono/combine.every': ({ args }) => list(args),
    'hono/combine.some': ({ args }) => {
      // `some(bearerAuth(…), basicAuth(…))` becomes one sign-in with the ways of both. If one of
      // them is no sign-in, it may let requests pass without any, so the result is merely one or
      // another. The length is tested because `every` holds for an empty list, which would make a
      // sign-in without ways.
      const ways = args.map((one) => (one.is === 'outside' && one.path === 'sign-in' ? waysIn(one.data) : []))
      return ways.length > 0 && ways.every((one) => one.length > 0) ? signIn(ways.flat()) : eitherOf(args)
    },
    'hono/combine.except': ({ args: [free, ...rest] }) =>
      outside('unless', { args: free ? [free] : [], self: rest.length > 1 ? list(rest) : rest[0] }),
    ...each('hono/bearer-auth.bearerAuth hono/jwt.jwt hono/jwk.jwk', (({ tracer, args }) =>
      signIn(tokenWays(tracer, args[0]))) as Native),
    'hono/basic-auth.basicAuth': () => signIn('basicAuth'),
    ...responseCalls,
    'hono.Next': ({ tracer }) => notePassed(tracer),
    ...methodsOf(['hono.Context'], {
      get: ({ tracer, args }) => {
        const name = plainTextOf(args[0]) ?? ''
        return stored.get(tracer.contract)?.get(name) ?? unknown
      },
      set: store,
      json: reply('application/json'),
      text: reply('text/plain'),
      html: reply('text/html'),
      body: reply(undefined),
      newResponse: reply(undefined),
      notFound: ({ tracer }) => {
        tracer.contract.reply({ status: '404' })
        return unknown
      },
      redirect: ({ tracer, args }) => {
        // Hono redirects with 302 unless it is told another status.
        tracer.contract.reply({ status: statusOf(args[1]) ?? '302' })
        return unknown
      },
      status: ({ tracer, args }) => {
        // No reply is noted yet, as `c.status(201)` sends nothing; the contract holds the status
        // for the answer that follows.
        tracer.contract.answers(statusOf(args[0]))
        return unknown
      },
      header: ({ tracer, args }) => {
        noteHeaders(tracer.contract, args)
        return unknown
      },
    }),
    ...methodsOf(['hono.Context.req'], {
      param: part('path'),
      query: part('query'),
      queries: (call) => {
        const value = part('query')(call)
        // A name may stand in the address more than once: `?tag=a&tag=b` is read as a list of
        // texts, where `query` gives one.
        if (value?.is === 'input') value.input.schema = { type: 'array', items: { type: 'string' } }
        return value
      },
      header: part('header'),
      json: body('application/json'),
      ...each('parseBody formData', body('multipart/form-data')),
      text: body('text/plain'),
      ...each('arrayBuffer blob', ({ tracer }: Call) => {
        tracer.contract.bodyAs('application/octet-stream').schema = binary
        return unknown
      }),
      // `c.req.valid('json')` gives the input that `readChecked` has checked, as both find it
      // through `inputFor` by the same word.
      valid: ({ tracer, args }) => inputFor(tracer, plainTextOf(args[0])),
    }),
    'hono/cookie.getCookie': (call) => part('cookie')({ ...call, args: call.args.slice(1) }),
    'hono/http-exception.HTTPException': ({ args }) => ({
      is: 'object',
      members: new Map([['status', args[0] ?? unknown]]),
    }),
    'hono/streaming.streamSSE': ({ tracer, args, module }) => {
      // The media type is set before the callback is called, so it is known while the callback is
      // followed. The events it writes are noted by `hono.SSE.writeSSE`.
      tracer.contract.mediaType = 'text/event-stream'
      tracer.call(args[1] ?? unknown, [outside('hono.SSE')], module)
      return unknown
    },
    ...each('hono/streaming.stream hono/streaming.streamText', (({ tracer: { contract } }) => {
      // A media type already on the contract is kept; only without one does the stream count as
      // plain bytes.
      contract.reply({ schema: binary, mediaType: contract.mediaType ?? 'application/octet-stream' })
      return unknown
    }) as Native),
    'hono.SSE.writeSSE': ({ tracer, args }) => {
      tracer.contract.reply({ value: args[0] ?? unknown, mediaType: 'text/event-stream' })
      return unknown
    },
  },
  members: {
    'hono.Context.req.method': (_, { contract }) => contract.methodAsked,
    'hono.Context.req.path': (_, { contract }) => contract.addressSeen('whole'),
    'hono.Context.env': () => unknown,
    'hono.Context.var.*': (_, { contract }, name) => stored.get(contract)?.get(name),
  },
}
