/*
 * Turns aiohttp code into routes and contracts by standing in for the library's calls and members
 * while the program is traced. Calls that declare routes end in `add`, which puts them into a
 * router: a new one for `web.get`, or the one behind the application, table or resource.
 * `add_routes` and `add_subapp` then hang such routers into an outer one. Each route carries
 * `read`, which later follows its handler and writes replies to the contract. Meanwhile the
 * members and methods of the request give that contract's inputs, so what a handler reads is noted
 * as it is followed.
 */
import { type Call, methodsOf, type Native } from '../../program/natives'
import {
  itemsOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, string } from '../../types/basics'
import { answerWith } from '../answered-value'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { braces } from '../path-styles'
import { type Reading, type Router, Routers, routerIn, routerValue } from '../routes'
import { statusOf, statusOfError } from '../status'
import { listedMiddleware } from './middleware'
import { noteGuards } from './request-handlers'
import { anyType, type MadeResponse, responseIn } from './responses'
import { methodsIn } from './starlette'

const style = braces(true)
const app = 'aiohttp.web.Application'
const request = 'aiohttp.web.Request'
const table = 'aiohttp.web.RouteTableDef'
const resource = 'aiohttp.web.Resource'
/** Each of its files may be asked for by itself: `from aiohttp.web_response import json_response`. */
const homes = ['web', 'web_app', 'web_response', 'web_fileresponse', 'web_routedef'].map(
  (one) => `aiohttp.${one}`,
)
/**
 * In lower case these are both the suffixes of the natives (`get`, `add_get`) and the methods
 * looked for in a handler class; routes get them in upper case.
 */
const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']

const read = (reading: Reading) => {
  const { contract } = reading
  const answer = answerWith(contract)
  noteGuards(reading)
  // The guards have been noted just above, so the copy handed on has none. A returned value is
  // tried as a response first, then as an exception class that names a status, and only then as a
  // plain answer.
  followHandlers(
    { ...reading, guards: [] },
    () => [outside(request)],
    (value) => {
      const response = responseIn(value)
      // `return web.HTTPNoContent()`
      const named =
        value.is === 'outside' && /\.HTTP\w+\(\)$/.test(value.path) ? statusOfError(value) : undefined
      if (response) contract.reply(response)
      else if (named) contract.reply({ status: named })
      else answer(value)
    },
  )
}

/** @param method of a class of handlers it is unknown: its methods are called like those that they answer */
function add(
  { tracer, module, line }: Call,
  router: Router,
  method: string | undefined,
  at: Value | undefined,
  handler: Value | undefined,
): void {
  // A class gives one route for each verb it has a method for: with `get` and `post` it yields
  // `GET` and `POST` on the same path, and the `method` argument is ignored. Anything else gives a
  // single route, under `*` if no method is known.
  const one = oneOf(handler)
  const path = pathIn(at)
  const handlers: [string, Value][] =
    one.is === 'type'
      ? methodsIn(tracer, one, verbs).map((each) => [each.code.name.toUpperCase(), each])
      : [[method ?? '*', one]]
  for (const [name, each] of handlers)
    router.add({ is: 'route', route: { method: name, path, module, line, handlers: [each], read } })
}

/**
 * The index is 1 in every use: either the path stands before the handler, or, for `add_route` of a
 * resource, the method does.
 */
const handlerOf = ({ args, named }: Call, index: number) => named.get('handler') ?? args[index]

/** `web.get('/users', list)` is put into a list first. */
const listed =
  (method?: string): Native =>
  (call) => {
    // The route gets a router of its own, so that `addRoutes` can treat an item of a list just
    // like a whole route table.
    const router = Routers.of(call.tracer).make(style)
    add(call, router, method, call.args[0], handlerOf(call, 1))
    return routerValue('aiohttp.web.RouteDef', router)
  }

/** `app.router.add_get('/users', list)` */
const added =
  (method?: string): Native =>
  (call) => {
    add(call, Routers.of(call.tracer).behind(call.self, style), method, call.args[0], handlerOf(call, 1))
    return unknown
  }

/** `@routes.get('/users')` */
const marked =
  (method?: string): Native =>
  (call) =>
    outside('aiohttp.decorator', {
      // Handler and path arrive in two separate calls, so this closure keeps the first call until
      // `aiohttp.decorator` below runs it with the decorated handler. The path given to `outside`
      // must match that key.
      data: (handler: Value | undefined) =>
        add(call, Routers.of(call.tracer).behind(call.self, style), method, call.args[0], handler),
    })

const eachMethod = (make: (method: string) => Native, before = ''): Record<string, Native> =>
  Object.fromEntries(verbs.map((name) => [before + name, make(name.toUpperCase())]))

/**
 * `'get'` becomes `GET`; a method that can't be read as plain text becomes `*`.
 */
const methodIn = (value: Value | undefined) => plainTextOf(value)?.toUpperCase() ?? '*'

const addRoutes: Native = ({ tracer, self, args: [routes] }) => {
  const outer = Routers.of(tracer).behind(self, style)
  // A route table is itself a router and is taken whole; otherwise each item of the list is tried,
  // and those without a router are skipped. The path is empty because the routes already hold
  // their full paths.
  for (const one of routerIn(routes) ? [routes] : itemsOf(routes)) {
    const router = routerIn(one)
    if (router) outer.add({ is: 'router', path: '', router })
  }
  return unknown
}

const response =
  (mediaType?: string): Native =>
  ({ args, named }) => {
    const given = named.get('data') ?? named.get('text') ?? named.get('body') ?? args[0]
    // `Response(body=Rows(query))`: what a class of the program writes, only its payload says.
    const value = !mediaType && given?.is === 'object' && given.type ? unknown : given
    // A second positional argument counts as the status only where no media type is fixed, so not
    // for `json_response`.
    const status = statusOf(named.get('status') ?? (mediaType ? undefined : args[1]))
    const one = oneOf(value)
    // Of a body, only what it holds tells that.
    const usual = named.has('text')
      ? 'text/plain'
      : /^(?:object|list|text)$/.test(one.is)
        ? undefined
        : anyType
    // A stated `content_type` wins, then the fixed type, then the usual one, which needs a body:
    // `Response(text='ok')` is `text/plain`, while `Response(status=204)` gets no media type at
    // all.
    const type = plainTextOf(named.get('content_type')) ?? mediaType ?? (value && usual)
    const data: MadeResponse = {
      ...(value && { value }),
      ...(status && { status }),
      ...(type && { mediaType: type }),
    }
    return outside('response', { data })
  }

const part =
  (name: 'query' | 'path' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract[name] })

/** `request.query_string.split('&')`: any name may stand there. */
const wholeQuery = (_: Value, { contract }: Call['tracer']): Value => {
  contract.gaps.add('query-unknown')
  return shaped(string)
}

export const aiohttp: Framework = {
  style,
  uses: /^[ \t]*(?:from\s+aiohttp(?:\.web(?:_app|_routedef)?)?\s+import\s+.*\b(?:web|Application|RouteTableDef)\b|import\s+aiohttp\.web\b)|\baiohttp\.web\.(?:Application|RouteTableDef)\b/m,
  calls: {
    ...methodsOf(homes, {
      Application: (call) => {
        const router = Routers.of(call.tracer).make(style, true)
        const guards = listedMiddleware(call.named.get('middlewares'))
        if (guards.length > 0) router.add({ is: 'guards', guards })
        return routerValue(app, router)
      },
      RouteTableDef: ({ tracer }) => routerValue(table, Routers.of(tracer).make(style)),
      ...eachMethod(listed),
      view: listed(),
      // Cutting off the method moves the path to 0 and the handler to 1, where `listed` looks for
      // them: `route('get', '/users', list)` is handled as `get('/users', list)`.
      route: (call) => listed(methodIn(call.args[0]))({ ...call, args: call.args.slice(1) }),
      json_response: response('application/json'),
      Response: response(),
      FileResponse: () =>
        outside('response', {
          data: {
            value: { is: 'shaped', schema: binary },
            mediaType: 'application/octet-stream',
          } satisfies MadeResponse,
        }),
    }),
    ...methodsOf([app], {
      ...eachMethod(added, 'add_'),
      add_view: added(),
      add_route: (call) => added(methodIn(call.args[0]))({ ...call, args: call.args.slice(1) }),
      add_routes: addRoutes,
      // `app.router.add_resource('/users').add_route('GET', list)`
      add_resource: ({ tracer, self, args: [path] }) =>
        outside(resource, { data: { router: Routers.of(tracer).behind(self, style), path } }),
      // The inner application's router is added under the prefix, not copied route by route. If
      // the second argument has no known router, nothing is added.
      add_subapp: ({ tracer, self, args: [path, inner] }) => {
        const router = routerIn(inner)
        if (router)
          Routers.of(tracer)
            .behind(self, style)
            .add({ is: 'router', path: pathIn(path), router })
        return unknown
      },
    }),
    [`${resource}.add_route`]: (call) => {
      // `add_resource` stored the router and the path here, which is why the call itself brings
      // only a method and a handler. Without that data `router` is undefined and no route is
      // added.
      const { router, path } = (call.self?.is === 'outside' ? call.self.data : {}) as {
        router?: Router
        path?: Value
      }
      if (router) add(call, router, methodIn(call.args[0]), path, handlerOf(call, 1))
      return unknown
    },
    ...methodsOf([table], {
      ...eachMethod(marked),
      view: marked(),
      route: (call) => marked(methodIn(call.args[0]))({ ...call, args: call.args.slice(1) }),
    }),
    'aiohttp.decorator': ({ args, data }) => {
      ;(data as (handler: Value | undefined) => void)(args[0])
      // Handing the handler back keeps the decorated name bound to it, so further decorators above
      // still receive the function.
      return args[0]
    },
    ...methodsOf([request], {
      json: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
      post: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('multipart/form-data') }),
      ...each('read text', (({ tracer }) => {
        // Read raw, the body has no known shape: its schema is set to binary, and the code that
        // goes on with the result gets an unknown value.
        tracer.contract.bodyAs('application/octet-stream').schema = binary
        return unknown
      }) as Native),
    }),
  },
  members: {
    ...each(`${app}.router`, (self: Value) => self),
    ...each('aiohttp.web.View.request aiohttp.web_urldispatcher.View.request', () => outside(request)),
    ...methodsOf([request], {
      query: part('query'),
      match_info: part('path'),
      headers: part('header'),
      cookies: part('cookie'),
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
      query_string: wholeQuery,
    }),
  },
}
