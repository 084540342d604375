/*
 * Maps the paths of Actix Web functions and methods to natives that run no server but yield values
 * standing for scopes, routes and responses. Natives such as `scope` make a router, and `service`,
 * `route` and the verbs add entries to the router that `routerOf` gets for the call. An unfinished
 * route carries an `Answer` as its data, which a later `route` call unpacks into an entry. An
 * unfinished response carries a `Reply` in the same way, until `body`, `json`, `streaming` or
 * `finish` hands it to `replyOf`. Routes are added with `read` as their reader, which notes the
 * layers and then follows the handler.
 */
import type { FunctionCode } from '../../code'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  allOf,
  isKnown,
  itemsOf,
  type Located,
  list,
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { braces } from '../path-styles'
import { type Reading, Router, Routers, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { signIn } from '../ways-to-sign-in'
import { begun, type Reply, replyOf, writtenBefore } from './answers'
import { methodIn, readHandler, rustHandlers } from './handlers'
import { noteLayers, routeGuard } from './sign-in'

const style = braces()
const scope = 'actix.Scope'
const routerOf = routerWith(style)
/**
 * In lower case, since they are compared with attribute names such as `get` and serve as method
 * names like `web.get`. Where a route needs the HTTP method, they are put in upper case.
 */
const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head']

/**
 * The handler is the last of the route's handlers because `addRoute` puts the guards in front of
 * it. A handler that is a function is followed; one that is a bare response constructor has no
 * body to follow, so its name alone gives the reply.
 */
const read = (reading: Reading) => {
  const handler = oneOf(reading.route.handlers.at(-1))
  noteLayers(reading)
  if (handler.is === 'function') readHandler(reading, handler as Located<'function'>)
  // `web::delete().to(HttpResponse::NoContent)`
  const plain = handler.is === 'outside' && /\bHttpResponse\.\w+$/.test(handler.path)
  // `HttpResponse.NoContent` fits the pattern above, which wants the path to end in the
  // constructor's name. `status` stays falsy for other handlers and for a name that `statusOf`
  // can't tell, and then no reply is noted.
  const status = plain && statusOf(handler)
  if (status) {
    reading.contract.reply({ status })
    reading.contract.isFollowed = true
  }
}

/**
 * Keeps the rule that `read` relies on: guards first, in the order given, and the handler last.
 * `line` and `module` say where the route was written, which may differ from where it is added.
 */
const addRoute = (
  router: Router,
  method: string,
  path: string,
  handler: Value,
  module: Module,
  line: number,
  guards: readonly Value[] = [],
) => router.add({ is: 'route', route: { method, path, module, line, handlers: [...guards, handler], read } })

/** `#[get("/users")]` makes a service of the function below it; `service((list, show))` takes several. */
function addMarked(tracer: Tracing, router: Router, one: Value): void {
  // A tuple is taken apart recursively, so nested tuples work too. The list itself then falls out
  // at the next check, as does anything else that isn't a function.
  if (one.is === 'list') for (const item of one.items) addMarked(tracer, router, item)
  if (one.is !== 'function') return
  for (const mark of one.code.marks) {
    // A verb attribute gives one method. `#[route("/a", method = "GET", method = "POST")]` gives
    // two, and so two routes with the same path and guards. Other attributes give none and add no
    // route.
    const methods = verbs.includes(mark.name) ? [mark.name] : mark.name === 'route' ? methodsIn(one.code) : []
    // Evaluated in the scope of the marked function, so a constant can stand for the path. Without
    // an argument the path is empty.
    const path = mark.args[0] && tracer.evaluate(mark.args[0].value, one.scope)
    // `wrap` names a middleware that is evaluated like any expression, whereas `guard` holds the
    // name of a function as text and needs `routeGuard` to look it up. Other arguments, such as
    // `method`, add no guard.
    const guards = mark.args.flatMap(({ name, value }) =>
      name === 'wrap'
        ? [tracer.evaluate(value, one.scope)]
        : name === 'guard' && value.is === 'text'
          ? [routeGuard(tracer, value.value, one.scope)]
          : [],
    )
    // `#[actix_web_grants::protect("READ")]`
    if (one.code.marks.some(({ name }) => /(?:^|\W)protect$/.test(name))) guards.push(outside('protect'))
    for (const method of methods) {
      addRoute(
        router,
        method.toUpperCase(),
        path ? pathIn(path) : '',
        one,
        one.scope.module,
        one.code.line,
        guards,
      )
    }
  }
}

/**
 * Takes the text literals given as `method`; an argument that is anything else is left out.
 */
const methodsIn = ({ marks }: FunctionCode): string[] =>
  marks.flatMap(({ args }) =>
    args.flatMap(({ name, value }) => (name === 'method' && value.is === 'text' ? [value.value] : [])),
  )

/** `web::get().to(list)` */
interface Answer {
  /**
   * `*` stands for a route that was begun without a method, as by `web::route()` or
   * `web::to(list)`.
   */
  method: string
  /**
   * Stays `unknown` from `web::get()` until `to` replaces it.
   */
  handler: Value
  /**
   * Outermost first: the middleware that was wrapped last stands at the front.
   */
  guards?: readonly Value[]
  /**
   * Where the route value was begun, not where `route` adds it to a router.
   */
  line: number
  module: Module
}

/** `guard::Get()`, `guard::Method(Method::PUT)` */
function methodsAsked(value: Value): string[] {
  const one = oneOf(value)
  // `actix_web.guard.Get()` gives `Get`, which becomes `GET` below. A guard that asks for
  // something else, such as a host, finds no verb and yields an empty list.
  const [, name = ''] = (one.is === 'outside' && /\bguard\.(\w+)\(\)$/.exec(one.path)) || []
  if (name === 'Method' && one.is === 'outside') return [methodIn(one.args?.[0])]
  return verbs.includes(name.toLowerCase()) ? [name.toUpperCase()] : []
}

/**
 * Begins a route with its method and place known and its handler still open. Arguments of the call
 * are not looked at.
 */
const begin =
  (method: string): Native =>
  ({ line, module }) =>
    outside('actix.Route', { data: { method, handler: unknown, line, module } satisfies Answer })

const service: Native = (call) => {
  const router = routerOf(call)
  // A tuple counts as its items, and any other argument as all the values it may have, so a
  // service chosen by a condition adds each candidate.
  for (const one of call.args.flatMap((arg) => (arg.is === 'list' ? arg.items : allOf(arg)))) {
    if (one.is === 'outside' && one.data instanceof Router) {
      // The path is empty here because `prefixed` has already put it on the router as its prefix.
      router.add({ is: 'router', path: '', router: one.data })
      // For `web::resource(["/users", "/people"])` the router has the prefix `/users`, and
      // `/people` waits in `args`. It gets an entry of its own with the same router, where
      // `isPlaced` tells that the path comes from the entry.
      for (const other of one.args ?? [])
        router.add({ is: 'router', path: pathIn(other), router: one.data, isPlaced: true })
    } else addMarked(call.tracer, router, one)
  }
  // Giving back the receiver keeps a chain such as `.service(a).service(b)` on one router.
  return call.self
}

const route: Native = (call) => {
  // The position of the route depends on this: a resource already has its path and takes
  // `route(web::get().to(list))`, while an app or a scope takes the path first and the route
  // second.
  const isResource =
    oneOf(call.self).is === 'outside' && (oneOf(call.self) as Outside).path === 'actix.Resource'
  const one = oneOf(isResource ? call.args[0] : call.args[1])
  // The cast below relies on this check, since values under `actix.Route` are made with an
  // `Answer` as data. Anything else adds no entry but leaves the chain intact.
  if (one.is !== 'outside' || one.path !== 'actix.Route') return call.self
  const { method, handler, line, module, guards } = one.data as Answer
  addRoute(routerOf(call), method, isResource ? '' : pathIn(call.args[0]), handler, module, line, guards)
  return call.self
}

/**
 * For a handler given straight to a resource, as in `.get(list)`. The path is empty because the
 * resource's router has the prefix.
 */
const answered =
  (method: string): Native =>
  (call) => {
    addRoute(routerOf(call), method, '', call.args[0] ?? unknown, call.module, call.line)
    return call.self
  }

const prefixed =
  (path: string): Native =>
  ({ tracer, args }) => {
    const router = Routers.of(tracer).make(style)
    // `web::resource(["/users", "/people"])` stands in several places.
    const [first, ...others] = itemsOf(args[0])
    // A single path gives no first item to use, so the argument itself becomes the prefix.
    router.prefix = pathIn(first ?? args[0])
    // The remaining paths travel in `args`, where `service` picks them up when the resource is
    // added.
    return { ...routerValue(path, router), args: others }
  }

/** Packages that document a program have the same functions under their own names. */
const webs = ['actix_web.web', 'paperclip.actix.web', 'apistos.web']
/**
 * What a function passed to `configure` receives. These types get the same methods as an app or a
 * scope, so such a function adds its routes in the same way.
 */
const configs = [
  ...webs.map((web) => `${web}.ServiceConfig`),
  'utoipa_actix_web.service_config.ServiceConfig',
  'apistos.app.ServiceConfig',
]

/**
 * Methods shared by apps, scopes, resources and configurations. Apart from `map`, which may give
 * back what its closure made, they return the receiver, so that the chain goes on with the same
 * router.
 */
const common: Record<string, Native> = {
  service,
  route,
  // `scope("/api").map(|scope| scope.wrap(signed_in))`
  map: (call) => {
    // The closure is called with the receiver. If its result can't be told, the receiver is kept,
    // so the routes gathered so far are not lost.
    const made = call.tracer.call(call.args[0] ?? unknown, [call.self ?? unknown], call.module)
    return isKnown(made) ? made : call.self
  },
  /** `configure(users::routes)` lets a function add to it. */
  configure: (call) => {
    // The result is dropped because the function has its effect by adding to the receiver's router
    // while it is followed.
    call.tracer.call(call.args[0] ?? unknown, [call.self ?? unknown], call.module)
    return call.self
  },
  ...each('wrap wrap_fn', ((call) => {
    // Put at the front because in Actix a wrapped middleware also covers services registered
    // before it, and the last one wrapped is the outermost. `.wrap(a).wrap(b)` gives `b`, `a`,
    // then the routes.
    routerOf(call).entries.unshift({ is: 'guards', guards: call.args })
    return call.self
  }) as Native),
  ...each('app_data data default_service guard external_resource name', ({ self }: Call) => self),
}

/**
 * Begins a response of a fixed status. Further calls in the chain find it by the path `begun` and
 * read its data as a `Reply`.
 */
const finish =
  (status: string): Native =>
  () =>
    outside(begun, { data: { status } satisfies Reply })

/** `content_type(ContentType::html())`, `insert_header((CONTENT_TYPE, "text/csv"))` */
const headed: Native = ({ self, args }) => {
  // A header is given as a tuple, so tuples are opened one level. The first part that reads as a
  // media type is taken; with none, the response goes on unchanged.
  const parts = args.flatMap((one) => (one.is === 'list' ? one.items : [one]))
  const said = parts.flatMap((one) => mediaTypeIn(one) ?? [])[0]
  const data = (self as Outside).data as Reply
  return said ? outside(begun, { data: { ...data, mediaType: said } satisfies Reply }) : self
}

/** `content_type(mime_guess::from_path(name).first_or_octet_stream())`: such are files. */
const typed: Native = (call) => {
  const made = headed(call) as Outside
  const data = made.data as Reply
  // When the type can't be read and none was set earlier in the chain, the body counts as bytes. A
  // type that was set earlier stays.
  return data.mediaType ? made : outside(begun, { data: { ...data, mediaType: 'application/octet-stream' } })
}

function mediaTypeIn(value: Value): string | undefined {
  const one = oneOf(value)
  // Parameters are cut off: `text/html; charset=utf-8` becomes `text/html`.
  const text = plainTextOf(one)?.replace(/;.*$/s, '').trim()
  // Text that is known but has no `type/subtype` form ends the search here, which is how a
  // header's name in a tuple is passed over.
  if (text !== undefined) return /^\w+\/[\w.+-]+$/.test(text) ? text : undefined
  const [, name = ''] = (one.is === 'outside' && /\bContentType\.(\w+)\(\)$/.exec(one.path)) || []
  return contentTypes[name]
}

/**
 * Keyed by the constructor's name as the pattern above captures it, so `ContentType.html()` looks
 * up `html`.
 */
const contentTypes: Record<string, string> = {
  html: 'text/html',
  plaintext: 'text/plain',
  json: 'application/json',
  xml: 'text/xml',
  png: 'image/png',
  jpeg: 'image/jpeg',
  octet_stream: 'application/octet-stream',
}

/**
 * Split at the spaces and used twice: for `HttpResponse::Ok` and its like, and with `Error` in
 * front for the helpers in `actix_web::error`.
 */
const statuses =
  'Ok Created Accepted NoContent BadRequest Unauthorized Forbidden NotFound Conflict UnprocessableEntity InternalServerError Found SeeOther NotModified Gone TooManyRequests ServiceUnavailable'

/** Whatever a body holds, it is sent as it is. */
const withBody: Native = ({ tracer, self, args }) => {
  const said = (self as Outside).data as Reply
  // The default serves the choice of schema below, while `said` still tells whether the chain
  // named a type at all.
  const { mediaType = 'text/plain', ...data } = said
  const [body = unknown] = args
  const made = writtenBefore(body)
  // `said` is spread after the default, so a media type from the chain wins over
  // `application/json`.
  if (made) return replyOf({ mediaType: 'application/json', ...said, value: made })
  // `Ok().body(found.described()?)`: nothing says what kind of text that is.
  if (!said.mediaType && !isKnown(oneOf(body)) && /^2/.test(said.status ?? '2'))
    tracer.contract.gaps.add('response-schema-unknown')
  const isText = mediaType.startsWith('text/')
  // JSON that was written before says nothing of itself.
  const isWritten = () => schemasOf(tracer).ofValue(body).type === 'string'
  // For JSON the body's own schema is used, unless that is a mere string, in which case the value
  // is left unknown. Otherwise the media type decides: `text/csv` gives a string and `image/png`
  // gives binary.
  const value: Value = /json/.test(mediaType)
    ? isWritten()
      ? unknown
      : body
    : { is: 'shaped', schema: isText ? { type: 'string' } : binary }
  return replyOf({ ...data, value, mediaType })
}

/** What a stream holds is written piece by piece. */
const streamed: Native = (call) => {
  // The type is settled before `withBody` sees it, so a stream without one counts as bytes rather
  // than plain text, and no gap is noted for its body, which is passed as absent.
  const { mediaType = 'application/octet-stream', ...data } = (call.self as Outside).data as Reply
  const self = outside(begun, { data: { ...data, mediaType } satisfies Reply })
  return withBody({ ...call, self, args: [] })
}

/**
 * Keys are paths joined by dots, and `methodsOf` joins type names with method names. The calls
 * shared by Rust frameworks are spread first, so an entry here with the same key replaces theirs.
 */
export const actix: Framework = {
  style,
  uses: /\b(?:(?:utoipa_)?actix_web|paperclip::actix|apistos)\b/,
  calls: {
    ...rustHandlers.calls,
    'actix_web_httpauth.middleware.HttpAuthentication.bearer': () => signIn('bearerAuth'),
    'actix_web_httpauth.middleware.HttpAuthentication.basic': () => signIn('basicAuth'),
    'actix_web.middleware.from_fn': ({ args }) => args[0],
    'actix_web.App.new': ({ tracer }) => routerValue('actix.App', Routers.of(tracer).make(style, true)),
    // What describes a program comes beside it.
    'actix.App.split_for_parts': ({ self }) => list([self ?? unknown, unknown]),
    ...each('utoipa_actix_web.scope utoipa_actix_web.scope.scope', prefixed(scope)),
    ...methodsOf(webs, { scope: prefixed(scope), resource: prefixed('actix.Resource') }),
    ...each('actix_web.Scope.new actix_web.web.Scope.new', prefixed(scope)),
    ...each('actix_web.Resource.new actix_web.web.Resource.new', prefixed('actix.Resource')),
    ...methodsOf(['actix.App', scope, 'actix.Resource', ...configs], common),
    'actix.Resource.to': answered('*'),
    // `web::resource("/users").get(list).post(create)`
    ...methodsOf(
      ['actix.Resource'],
      Object.fromEntries(verbs.map((name) => [name, answered(name.toUpperCase())])),
    ),
    ...methodsOf(webs, {
      ...Object.fromEntries(verbs.map((name) => [name, begin(name.toUpperCase())])),
      route: begin('*'),
      // Reads the method from the argument, then lets `begin` handle the very same call, so the
      // line and module are right.
      method: (call) => begin(methodIn(call.args[0]))(call),
      // `web::to(list)`
      to: ({ args, line, module }) =>
        outside('actix.Route', { data: { method: '*', handler: args[0] ?? unknown, line, module } }),
    }),
    'actix.Route.to': ({ self, args }) => {
      const one = self as Outside
      // A new value is made instead of changing the old one; method, guards and line carry over
      // from the `Answer`.
      return outside('actix.Route', { data: { ...(one.data as Answer), handler: args[0] ?? unknown } })
    },
    'actix.Route.wrap': ({ self, args }) => {
      const data = (self as Outside).data as Answer
      // New layers go in front of earlier ones: `.wrap(a).wrap(b)` gives `b`, `a`.
      return outside('actix.Route', { data: { ...data, guards: [...args, ...(data.guards ?? [])] } })
    },
    'actix.Route.guard': ({ self, args }) => {
      const data = (self as Outside).data as Answer
      const [method] = args.flatMap(methodsAsked)
      // A guard that names no method leaves the one known before, since spreading an empty value
      // adds nothing.
      return outside('actix.Route', { data: { ...data, ...(method && { method }) } })
    },
    // The program is made inside of a function that starts a worker.
    'actix_web.HttpServer.new': ({ tracer, args, module }) => {
      // The closure that builds the app must be called for its routes to be found. The server
      // itself is of no further interest.
      tracer.call(args[0] ?? unknown, [], module)
      return unknown
    },
    // `builder.bind("http", address, || HttpServiceBuilder::default().finish(App::new()…))`
    ...methodsOf(['actix_server.ServerBuilder'], {
      ...each('bind listen', (({ tracer, self, args, module }) => {
        // The factory is the last argument of `bind` and of `listen` alike.
        tracer.call(args.at(-1) ?? unknown, [], module)
        return self
      }) as Native),
    }),
    ...Object.fromEntries(
      statuses
        .split(' ')
        .map((name) => [`actix_web.HttpResponse.${name}`, finish(statusOf(outside(name)) ?? '200')]),
    ),
    'actix_web.HttpResponse.build': ({ args }) =>
      outside(begun, { data: { status: statusOf(args[0]) ?? '200' } }),
    // `web::Json(order).customize().with_status(StatusCode::ACCEPTED)`
    ...each('actix_files.NamedFile.open actix_files.NamedFile.open_async', () =>
      replyOf({ value: { is: 'shaped', schema: binary }, mediaType: 'application/octet-stream' }),
    ),
    ...methodsOf(['reply'], {
      ...each(
        'customize insert_header append_header set_content_type set_content_disposition disable_content_disposition prefer_utf8 use_etag use_last_modified',
        ({ self }: Call) => self,
      ),
      with_status: ({ self, args }) => {
        const status = statusOf(args[0])
        // A status that can't be read leaves the earlier one in place.
        return replyOf({ ...((self as Outside).data as Reply), ...(status && { status }) })
      },
    }),
    ...methodsOf([begun], {
      json: ({ self, args }) =>
        replyOf({
          ...((self as Outside).data as Reply),
          value: args[0] ?? unknown,
          mediaType: 'application/json',
        }),
      body: withBody,
      streaming: streamed,
      finish: ({ self }) => replyOf((self as Outside).data as Reply),
      content_type: typed,
      ...each('insert_header append_header', headed),
      cookie: ({ self }) => self,
    }),
    ...Object.fromEntries(
      statuses
        .split(' ')
        .map((name) => [
          `actix_web.error.Error${name}`,
          (() => replyOf({ status: statusOf(outside(name)) ?? '500' })) as Native,
        ]),
    ),
    'actix_web.HttpRequest.match_info': ({ tracer }) => ({ is: 'input', input: tracer.contract.path }),
    'actix_web.HttpRequest.headers': ({ tracer }) => ({ is: 'input', input: tracer.contract.header }),
  },
}
