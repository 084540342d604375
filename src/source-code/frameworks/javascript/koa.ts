/*
 * Teaches the tracer how programs on Koa declare routes and what their handlers ask and answer.
 * Calls that build an application or router return a value that carries a Router; the methods on
 * it add routes, guards or nested routers in the order they are traced. The reader kept with a
 * route runs its handlers on a context from outside, and the entries under that context's path
 * fill the contract: reads become inputs, writes become replies. Those writes share one contract,
 * so their order within a handler counts.
 */
import { sessionAsked } from '../../libraries/script-sessions'
import { type Call, methodsOf, type Native } from '../../program/natives'
import {
  isPath,
  itemsOf,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  Scope,
  unknown,
  type Value,
} from '../../program/values'
import { notePassed } from '../../sign-in/anonymous-requests'
import { binary, each } from '../../types/basics'
import { guardOfVariables } from '../exceptional-guards'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { handlersIn } from '../handler-code'
import { colons } from '../path-styles'
import { type Reading, Router, Routers, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { koaRequest } from './anonymous/koa-request'
import { followScript } from './anonymous/who-may-call'
import { readDecorated } from './decorated'
import { egg, named, readEgg } from './egg'
import { multer } from './multer'
import { readOwnRouters } from './own-routers'
import { noteHeaders } from './response-headers'

const style = colons()
const context = 'koa.Context'
const routerOf = routerWith(style)

const read = (reading: Reading) =>
  followScript(reading, () => [outside(context), outside('koa.Next')], koaRequest)

/**
 * Also serves `register` and `route` below, which bring their arguments into the same order, path
 * first and handlers after, and call this once for each method.
 */
const route =
  (method: string): Native =>
  (call) => {
    // `router.get('user', '/users/:id', …)` gives the route a name first.
    const [first, second] = call.args
    // A text in second place is a path only when something follows it: `get('user', '/users/:id',
    // show)` takes the second argument, `get('/users', show)` the first.
    const isNamed = oneOf(second).is === 'text' && call.args.length > 2
    const path = isNamed ? second : first
    const handlers = handlersIn(call.args.slice(isNamed ? 2 : 1)).map((one) => named(call, one))
    // A list of paths gives one route for each, and all of them share the same handlers.
    for (const one of path?.is === 'list' ? path.items : [path]) {
      const { module, line } = call
      routerOf(call).add({
        is: 'route',
        route: { method, path: pathIn(one), module, line, handlers, read },
      })
    }
    return call.self
  }

/** `app.use(route.get('/users/:id', (ctx, id) => …))`: one route alone, whose variables its handler is handed. */
const alone =
  (method: string): Native =>
  ({ tracer, args, module, line }) => {
    // The single route gets a router of its own, because `use` nests whatever carries a Router and
    // would take a bare handler for a guard.
    const router = Routers.of(tracer).make(style)
    const path = pathIn(args[0])
    // `/users/:id/cars/:car` gives `id` and `car`, in the order in which the handler takes them.
    const names = [...path.matchAll(/:(\w+)/g)].map(([, name]) => name!)
    const given = ({ contract }: Reading): Value[] =>
      names.map((name) => ({ is: 'input', input: contract.path.get(name) }))
    // Only the last handler is handed the variables, between context and next; those before it are
    // called as plain middleware.
    const follow = (reading: Reading) =>
      followHandlers(reading, (isLast) => [
        outside(context),
        ...(isLast ? given(reading) : []),
        outside('koa.Next'),
      ])
    const route = { method, path, module, line, handlers: handlersIn(args.slice(1)), read: follow }
    router.add({ is: 'route', route })
    return routerValue('@koa/router', router)
  }

const use: Native = (call) => {
  const [first] = call.args
  // `use('/admin', check)` has its handlers from the second argument on, `use(check)` from the
  // first. The path is compared with undefined below, since an empty one still takes up an
  // argument.
  const path = isPath(first) ? pathIn(first) : undefined
  for (const one of handlersIn(call.args.slice(path === undefined ? 0 : 1))) {
    const data = one.is === 'outside' ? one.data : undefined
    // One entry for each handler keeps guards and nested routers in the order of the call. The
    // Router goes in itself, not as a copy, and guards without a path, or with an empty one, get
    // no path at all.
    routerOf(call).add(
      data instanceof Router
        ? { is: 'router', path: path ?? '', router: data }
        : { is: 'guards', guards: [one], ...(path && { path }) },
    )
  }
  return call.self
}

/** `ctx.status` may be set before the body or after it. */
const setStatus: Native = ({ tracer, args }) => {
  const { contract } = tracer
  const status = statusOf(args[0])
  const last = contract.replies.at(-1)
  // `ctx.body = car; ctx.status = 201` rewrites the reply that the body made instead of adding
  // another. Clearing the mark lets this happen once: a later status, or one that can't be read,
  // goes to the contract.
  if (last?.isUsual && status) {
    last.status = status
    last.isUsual = false
  } else contract.answers(status)
  return unknown
}

const setBody: Native = ({ tracer, args }) => {
  const [value = unknown] = args
  // Koa answers a body of null with 204 and no content.
  const isNothing = value.is === 'constant' && value.value === null
  const isStream = value.is === 'outside' && /\bcreateReadStream\(\)$/.test(value.path)
  // The type is read at this moment, so a stream takes what `ctx.type` set before it, or the
  // general binary type if nothing was set.
  const { mediaType = 'application/octet-stream' } = tracer.contract
  tracer.contract.reply(isNothing ? { status: '204' } : isStream ? { schema: binary, mediaType } : { value })
  return unknown
}

/** `router.param('car', async (id, ctx, next) => …)`: the variable comes before what all middleware gets. */
const param: Native = (call) => {
  const [names, find] = call.args
  const one = oneOf(find)
  if (one.is !== 'function') return call.self
  // Other guards are called with context and next, so the leading variable has to go or each
  // parameter would get its neighbour's value. Its name is bound to unknown in a new scope, and
  // the function is copied, which leaves the original as it was for other uses.
  const [id, ...others] = one.code.parameters
  const scope = new Scope(one.scope.module, one.scope)
  if (id) scope.names.set(id.name, unknown)
  const before = { ...one, scope, code: { ...one.code, parameters: others } }
  routerOf(call).add({ is: 'guards', guards: [guardOfVariables(names, before)] })
  return call.self
}

const part =
  (name: 'query' | 'path' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({
    is: 'input' as const,
    input: contract[name],
  })

const verbs = 'get post put patch delete head options'.split(' ')

const inFolders = egg(style, route)

const described = 'koa-joi-router.Router'
const routers = ['koa.Application', described, '@koa/router', 'koa-router', '@koa/router.Router']

/**
 * `uses` looks for quoted package names, and for `app.controller.` or `const { router, controller
 * } = app`, which occur in files that import no package.
 */
export const koa: Framework = {
  style,
  uses: /['"](?:koa|@koa\/router|koa-router|koa-joi-router|egg|@eggjs\/[\w-]+|@midwayjs\/[\w-]+)['"]|\bapp\.controller\.|\bcontroller\b[^{}\n]*\}\s*=\s*app\b/,
  readAll: (tracer, modules) => {
    readEgg(tracer, modules)
    readDecorated(style, true)(tracer, modules)
    readOwnRouters(tracer, style, { ctx: context, context })
  },
  calls: {
    ...inFolders.calls,
    koa: ({ tracer }) => routerValue('koa.Application', Routers.of(tracer).make(style, true)),
    ...each('@koa/router koa-router @koa/router.Router', ({ tracer, args }: Call) => {
      const router = Routers.of(tracer).make(style)
      router.prefix = pathIn(membersOf(args[0]).get('prefix'))
      return routerValue('@koa/router', router)
    }),
    'koa-joi-router': ({ tracer }) => routerValue(described, Routers.of(tracer).make(style)),
    // `router.route({ method: 'get', path: '/users', handler })`, one or many
    [`${described}.route`]: (call) => {
      // `{ method: ['get', 'post'], path: '/users' }` gives two routes, and a missing method gives
      // GET. Path and handler are always passed as exactly two arguments, so `route` can't mistake
      // the path for a name.
      for (const said of (call.args[0]?.is === 'list' ? call.args[0].items : call.args).map(membersOf)) {
        const methods = said.get('method')
        for (const one of methods?.is === 'list' ? methods.items : [methods])
          route(plainTextOf(one)?.toUpperCase() ?? 'GET')({
            ...call,
            args: [said.get('path') ?? unknown, said.get('handler') ?? unknown],
          })
      }
      return call.self
    },
    // One handler of several: they stand in their order.
    'koa-compose': ({ args }) => args[0],
    ...methodsOf(['koa-route'], {
      ...Object.fromEntries(verbs.map((name) => [name, alone(name.toUpperCase())])),
      del: alone('DELETE'),
      all: alone('*'),
    }),
    // They give an application more to say, and hand it back.
    ...each('koa-qs koa-websocket', ({ args }: Call) => args[0]),
    // `mount('/admin', app)`
    'koa-mount': ({ tracer, args }) => {
      // The outer router is returned even if nothing could be mounted in it. `mount(app)` has no
      // path and puts the inner one at the root.
      const outer = Routers.of(tracer).make(style)
      const inner = oneOf(args.at(-1))
      const path = args.length > 1 ? pathIn(args[0]) : ''
      if (inner.is === 'outside' && inner.data instanceof Router)
        outer.add({ is: 'router', path, router: inner.data })
      return routerValue('@koa/router', outer)
    },
    ...methodsOf(routers, {
      ...Object.fromEntries(verbs.map((name) => [name, route(name.toUpperCase())])),
      del: route('DELETE'),
      all: route('*'),
      // `router.register('/users', ['get', 'post'], answer)`
      register: (call) => {
        const [path = unknown, methods, ...handlers] = call.args
        for (const one of itemsOf(methods))
          route(plainTextOf(one)?.toUpperCase() ?? 'GET')({ ...call, args: [path, ...handlers] })
        return call.self
      },
      use,
      prefix: (call) => {
        // This replaces a prefix given to the constructor; the two are not joined.
        routerOf(call).prefix = pathIn(call.args[0])
        return call.self
      },
      ...each('routes middleware', (call: Call) => routerValue('@koa/router', routerOf(call))),
      allowedMethods: () => unknown,
      param,
      on: ({ self }) => self,
    }),
    ...multer,
    'koa.Next': ({ tracer }) => notePassed(tracer),
    [`${context}.body=`]: setBody,
    [`${context}.response.body=`]: setBody,
    [`${context}.status=`]: setStatus,
    [`${context}.response.status=`]: setStatus,
    [`${context}.type=`]: ({ tracer, args }) => {
      // A type that can't be read clears the earlier one.
      tracer.contract.mediaType = plainTextOf(args[0])
      return unknown
    },
    ...each(`${context}.set ${context}.response.set`, ({ tracer, args }: Call) => {
      noteHeaders(tracer.contract, args)
      return unknown
    }),
    [`${context}.throw`]: ({ tracer, args }) => {
      // Once set, this stays. The reply is noted in any case, with 500 if no status can be read,
      // and bears no usual mark, so a later `ctx.status` doesn't rewrite it.
      tracer.contract.isThrown ||= tracer.contract.isAnonymous && tracer.isCertain
      tracer.contract.replies.push({ status: statusOf(args[0]) ?? '500' })
      return unknown
    },
    [`${context}.assert`]: ({ tracer, args }) => {
      // `ctx.assert(user, 401)` has its status after the condition. Without a readable one no
      // reply is noted, unlike for `throw`.
      const status = statusOf(args[1])
      if (status) tracer.contract.replies.push({ status })
      return unknown
    },
    [`${context}.redirect`]: ({ tracer }) => {
      // `ctx.status = 301` before it is kept.
      const { status } = tracer.contract
      // A status from 300 to 308 stays; with 200, or none, the redirect answers 302.
      tracer.contract.reply(/^30[0-8]$/.test(status ?? '') ? {} : { status: '302' })
      return unknown
    },
    ...each(`${context}.get ${context}.request.get`, ({ tracer, args }: Call) => {
      // A name known only when the program runs gives unknown, so no header is noted under a wrong
      // name.
      const name = plainTextOf(args[0])
      return name ? ({ is: 'input', input: tracer.contract.header.get(name) } as const) : unknown
    }),
    [`${context}.cookies.get`]: ({ tracer, args }) => {
      const name = plainTextOf(args[0])
      return name ? { is: 'input', input: tracer.contract.cookie.get(name) } : unknown
    },
  },
  members: {
    ...inFolders.members,
    ...methodsOf([context, `${context}.request`], {
      query: part('query'),
      params: part('path'),
      ...each('headers header', part('header')),
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
      ...each('path url originalUrl', (_: Value, { contract }: Call['tracer']) =>
        contract.addressSeen('whole'),
      ),
    }),
    [`${context}.request.body`]: (_, { contract }) => ({
      is: 'input',
      input: contract.bodyAs('application/json'),
    }),
    [`${context}.request.files`]: (_, { contract }) => {
      // Uploaded files come in a form, so this asks for the body as multipart, where
      // `request.body` asks for JSON.
      const parts = contract.bodyAs('multipart/form-data')
      parts.usual = binary
      return { is: 'input', input: parts }
    },
    [`${context}.state`]: () => unknown,
    [`${context}.session`]: (_, tracer) => sessionAsked(tracer),
  },
}
