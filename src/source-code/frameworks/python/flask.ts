/*
 * Tells the tracer what Flask, Quart and the packages around them mean: which calls make
 * applications and blueprints, which add routes and guards, and what a handler reads or answers. A
 * call that makes a router returns a value with the router behind it, and later calls on that
 * value reach it through routerOf. Routes added through `current_app` before there is an
 * application wait in `early` until the first one is made. The maps `blueprintNames` and `homes`
 * are filled here and read where endpoints get their names.
 */
import { plainBody, uploads } from '../../libraries/python-bodies'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  allOf,
  Input,
  itemsOf,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  sure,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each } from '../../types/basics'
import type { Framework } from '../framework'
import { type Router, Routers, routerIn, routerValue } from '../routes'
import { statusOf } from '../status'
import { adds, errorHandling, marks } from './error-handlers'
import { answer, response } from './flask-answers'
import { builderCalls } from './flask-appbuilder'
import { classfulCalls } from './flask-classful'
import { configCalls, configMembers, prefixSet } from './flask-config'
import { describedBy } from './flask-connexion'
import { declaredCalls } from './flask-declared'
import { forgeryCalls } from './flask-forgery'
import { formKnowledge } from './flask-forms'
import { around, hasLogin, read } from './flask-handlers'
import { httpAuthCalls } from './flask-httpauth'
import { readInvenio } from './flask-invenio'
import { jsonApiCalls } from './flask-jsonapi'
import { parserCalls } from './flask-parsers'
import { addRoute, blueprintNames, homes, style, verbs } from './flask-routes'
import { type MadeResponse, responseIn, setLater } from './responses'

const uploaded = uploads('flask')
const blueprints = ['flask.Blueprint', 'quart.Blueprint', 'flask_smorest.Blueprint', 'apiflask.APIBlueprint']
const apis = ['flask_restful.Api', 'flask_restx.Api', 'flask_restplus.Api']
const namespaces = ['flask_restx.Namespace', 'flask_restplus.Namespace']
const apps = [
  'flask.Flask',
  'quart.Quart',
  'apiflask.APIFlask',
  'flask_openapi3.OpenAPI',
  'connexion.FlaskApp',
]
/**
 * Methods such as `route` and `before_request` are registered for each of these names, so a new
 * kind of router has to be listed here to get them.
 */
const routers = [...apps, ...blueprints, ...apis, ...namespaces, 'flask.current_app']

/** The application that is being put together, by a name that all files know. */
const current = 'flask.current_app'
/** What files add to it that are read before it is made. */
const appNow = new Noted<Router>()
/** What was added before there was an application. */
const early = new Noted<Router>()

/**
 * Finds the router that a call is made on. `current_app` carries no router of its own, so it
 * stands for the first application made; before that, a waiting router is created once and reused,
 * and `make` later hangs it into the application.
 */
const routerOf = ({ tracer, self }: Pick<Call, 'tracer' | 'self'>): Router => {
  if (self?.is !== 'outside' || self.path !== current) return Routers.of(tracer).behind(self, style)
  const app = appNow.in(tracer) ?? early.in(tracer)
  if (app) return app
  const router = Routers.of(tracer).make(style)
  early.set(tracer, router)
  return router
}

/** What blueprints put before the requests of the whole application, and not only before their own. */
const everywhere = once((): Value[] => [])

/** `'/<org>' + rule if MANY_ORGS else rule`: what stands before an address on some ways alone is left out. */
function ruleIn(value: Value | undefined): string {
  const texts = allOf(value).flatMap((one) => (one.is === 'text' ? [one.text] : []))
  const [shortest = ''] = texts.toSorted((one, other) => one.length - other.length)
  // For `/<org>/cars` and `/cars` the shortest text ends both, so the rule is `/cars`. A single
  // text, or texts without that common ending, go to pathIn as they are.
  return texts.length > 1 && texts.every((one) => one.endsWith(shortest)) ? shortest : pathIn(value)
}

const decorator =
  (method?: string): Native =>
  (call) => {
    const rule = call.named.get('rule')
    const paths = [...call.args, ...(rule ? [rule] : [])].filter((one) => one.is === 'text')
    return outside('flask.decorator', {
      data: { ...call, paths: paths.length > 0 ? paths : call.args.slice(0, 1), method },
    })
  }

/**
 * Second half, run when the decorator is applied to a function. A decorator with several paths
 * adds routes for each of them.
 */
const decorated: Native = ({ args, data }) => {
  const call = data as Call & { paths: Value[]; method?: string }
  for (const path of call.paths) {
    addRoute(
      call.tracer,
      routerOf(call),
      ruleIn(path),
      call.named,
      args[0] ?? unknown,
      call.module,
      call.line,
      call.method,
    )
  }
  return args[0]
}

/**
 * Makes the router behind an application, a blueprint or an extension. The first argument decides
 * between the last two: where it leads to a router, as in `Api(app)`, the new router is placed
 * inside that one at once; otherwise, as in `Blueprint('cars', __name__)`, it is read as a name
 * and the router waits to be registered.
 */
const make =
  (isApp: boolean): Native =>
  (call) => {
    const { tracer, named, args } = call
    const outer = isApp ? undefined : routerIn(args[0] ?? named.get('app'))
    // These stand around handlers, and not before them.
    const guards = itemsOf(named.get('decorators')).map((one) => outside(around, { data: one }))
    // An extension around the application adds to it.
    if (outer) {
      const router = Routers.of(tracer).make(style)
      router.prefix = pathIn(named.get('prefix'))
      homes.set(router, outer)
      router.add({ is: 'guards', guards })
      outer.add({ is: 'router', path: '', router })
      return routerValue('flask_restful.Api', router)
    }
    const router = Routers.of(tracer).make(style, isApp)
    // Only the first application becomes `current_app`. What was added before it existed is hung
    // in with an empty path, so those routes keep their addresses.
    if (isApp && !appNow.in(tracer)) {
      appNow.set(tracer, router)
      const waiting = early.in(tracer)
      if (waiting) router.add({ is: 'router', path: '', router: waiting })
    }
    router.prefix = pathIn(named.get('url_prefix') ?? named.get('prefix'))
    const name = isApp ? undefined : plainTextOf(args[0] ?? named.get('name'))
    // The name goes before the endpoints of the blueprint: a function `show` in a blueprint `cars`
    // belongs to the space `cars`.
    if (name !== undefined) blueprintNames.set(router, name)
    // An application is given the shared array itself, to which `before_app_request` may still
    // push afterwards. Blueprints get their own decorators instead.
    router.add({ is: 'guards', guards: isApp ? everywhere(call.tracer) : guards })
    return routerValue(isApp ? 'flask.Flask' : 'flask.Blueprint', router)
  }

/**
 * Puts one router into another, for `register_blueprint` and `add_namespace`. An argument without
 * a router behind it is handed to `load` together with the prefix.
 */
const register: Native = (call) => {
  const { args, named } = call
  const router = routerIn(args[0])
  if (!router) {
    Routers.of(call.tracer).load(routerOf(call), pathIn(named.get('url_prefix')), args[0])
    return unknown
  }
  const set = prefixSet(call)
  const outer = routerOf(call)
  // What is registered with a setting is registered with the application.
  if (set) outer.isOutermost ||= !Routers.of(call.tracer).isPlaced(outer)
  // The order is the rule here: a prefix from a setting comes first, then the `url_prefix` and
  // `path` keywords, then the second argument.
  const given = set ?? named.get('url_prefix') ?? named.get('path') ?? args[1]
  // A constant counts as no prefix given, so `isPlaced` is false below and the blueprint's own
  // prefix stays in force.
  const said = given?.is === 'constant' ? undefined : given
  // One home is kept for each router, and a later registration replaces it. Endpoint names are
  // built by walking up this chain.
  homes.set(router, outer)
  // A prefix that is given here takes the place of the blueprint's own.
  outer.add({ is: 'router', path: pathIn(said), router, isPlaced: said !== undefined })
  return unknown
}

/** `ProxyFix(app.wsgi_app)` is that application, whatever was put around it. */
function appIn(value: Value | undefined, depth = 0): Router | undefined {
  // The value itself is tried first, then what lies inside: the receiver before the first argument
  // of a call, or the first three members of anything else. The bound on the depth ends the search
  // in values that contain themselves.
  const one = oneOf(value)
  const found = routerIn(one)
  if (found || depth > 10) return found
  const inner = one.is === 'outside' ? [one.self, one.args?.[0]] : [...membersOf(one).values()].slice(0, 3)
  for (const part of inner) {
    const app = part && appIn(part, depth + 1)
    if (app) return app
  }
  return undefined
}

const answersErrors = {
  given: [],
  answer: (tracer: Tracing, value: Value) => answer({ tracer, contract: tracer.contract }, value),
}

/** It stays known of a handler, or of a class of them, what was put around it. */
const guarding =
  (name: string): Native =>
  ({ args: [one, ...args] }) => {
    // A class is wrapped, and addRoute later opens the wrapper and keeps it among the handlers
    // that stand around the class.
    if (one?.is === 'type') return outside(`flask.${name}`, { args: [one, ...args], data: name })
    // The function is copied with the new name in front, so the outermost decorator comes first:
    // `jwt_required` above `login_required` gives `jwt_required login_required`.
    return one?.is === 'function' ? { ...one, within: [name, one.within].filter(Boolean).join(' ') } : one
  }

const body =
  (mediaType: string) =>
  (_: Value, { contract }: Call['tracer']): Value => ({ is: 'input', input: contract.bodyAs(mediaType) })

const part =
  (name: 'query' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({
    is: 'input' as const,
    input: contract[name],
  })

/**
 * Spreads are merged in order, so of two entries with the same key the later one counts. Keep an
 * entry that should win below the one it replaces.
 */
export const flask: Framework = {
  style,
  uses: /^[ \t]*(?:from|import)\s+(?:flask(?:_\w+)?|quart|apiflask|connexion)\b/m,
  readAll: (tracer, modules) => readInvenio(tracer, modules, style),
  derived: formKnowledge.derived!,
  calls: {
    // Programs build classes of their own on it.
    ...each(apps.join(' '), make(true)),
    ...each([...blueprints, ...apis].join(' '), make(false)),
    // Without a path, it stands where its name says.
    ...each(namespaces.join(' '), ((call) => {
      const { args, named } = call
      // `Namespace('cars')` stands at `/cars`. With `path='/'` the slash is cut off below and the
      // prefix is empty.
      const path = pathIn(named.get('path') ?? args[2]) || `/${pathIn(args[0] ?? named.get('name'))}`
      const prefix: Value = { is: 'text', text: path.replace(/\/+$/, '') }
      // The arguments are emptied because `make` would read the first as an application or a
      // blueprint name; the path is passed on as `prefix`.
      return make(false)({ ...call, args: [], named: new Map([...named, ['prefix', prefix]]) })
    }) as Native),
    ...configCalls,
    ...forgeryCalls,
    ...httpAuthCalls,
    ...builderCalls(style, read),
    ...jsonApiCalls(style, read),
    ...classfulCalls(read),
    ...declaredCalls(routers),
    ...parserCalls(routers),
    ...formKnowledge.calls,
    ...each('connexion.FlaskApp.add_api flask.Flask.add_api', describedBy(style, read)),
    ...methodsOf(routers, {
      ...Object.fromEntries(verbs.map((name) => [name, decorator(name.toUpperCase())])),
      route: decorator(),
      ...each('before_request url_value_preprocessor', (call: Call) => {
        // Put in front instead of added at the end, because Flask runs these functions before
        // requests to routes that were added earlier, too.
        routerOf(call).entries.unshift({ is: 'guards', guards: call.args })
        return call.args[0]
      }),
      ...each('before_app_request app_url_value_preprocessor', (call: Call) => {
        // Whichever blueprint this is called on, the functions go into the array that applications
        // take as their guards.
        everywhere(call.tracer).push(...call.args)
        return call.args[0]
      }),
      add_url_rule: (call) => {
        const { args, named, module, line } = call
        // Flask's positional order is rule, endpoint, function, so the handler is the third
        // argument.
        const handler = named.get('view_func') ?? args[2] ?? unknown
        const rule = args[0] ?? named.get('rule')
        const router = routerOf(call)
        // `self.prefix + rule`, where there is no such prefix
        if (rule?.is !== 'constant') addRoute(call.tracer, router, ruleIn(rule), named, handler, module, line)
        return unknown
      },
      add_resource: (call) => {
        const [resource = unknown, ...paths] = call.args
        // Each path becomes a rule of its own for the same resource. Keywords are not passed on,
        // so the methods come from the class.
        for (const path of paths)
          addRoute(call.tracer, routerOf(call), ruleIn(path), new Map(), resource, call.module, call.line)
        return unknown
      },
      ...each('register_blueprint add_namespace', register),
      namespace: (call) => {
        const router = Routers.of(call.tracer).make(style)
        const path = pathIn(call.named.get('path') ?? call.args[0])
        homes.set(router, routerOf(call))
        // The path belongs to the entry in the outer router and not to the prefix of the new one.
        // The returned value leads to the new router, so routes added to it later still stand
        // below that path.
        routerOf(call).add({ is: 'router', path, router })
        return routerValue('flask_restx.Namespace', router)
      },
      // `api = Api()`, then `api.add_resource(...)`, then `api.init_app(app)`: the routes are
      // collected first and join the application here, with an empty path.
      init_app: (call) => {
        // What was made around a blueprint has put its routes there, and has none left for others.
        const router = routerOf(call)
        const isPlaced = Routers.of(call.tracer).isPlaced(router)
        if (!isPlaced) routerIn(call.args[0])?.add({ is: 'router', path: '', router })
        return unknown
      },
    }),
    // `CustomFlask(__name__)`: a package may build on the application, too.
    'any.register_blueprint': (call) => {
      const router = routerOf(call)
      // The receiver may be a class that no entry here describes, so its router is taken as
      // outermost unless it already stands inside another. A mark that is already set stays.
      router.isOutermost ||= !Routers.of(call.tracer).isPlaced(router)
      return register(call)
    },
    // `app = cors(app)` is still that application.
    ...each('quart_cors.cors flask_cors.CORS flask_cors.cross_origin()', (({ args }) => args[0]) as Native),
    // `DispatcherMiddleware(app, {'/api': other})`
    'werkzeug.middleware.dispatcher.DispatcherMiddleware': ({ args }) => {
      // With a main application, the others are placed inside it below their paths: `/cars` of the
      // one mounted at `/api` becomes `/api/cars`. Without one, the path becomes the prefix of the
      // mounted application, unless it has a prefix already.
      const outer = appIn(args[0])
      for (const [path, app] of membersOf(args[1] ?? unknown)) {
        const router = appIn(app)
        // An application may stand below a path of its own, too.
        if (!router || router === outer) continue
        if (outer) outer.add({ is: 'router', path, router })
        // `DispatcherMiddleware(not_found, {app.config['APPLICATION_ROOT']: app.wsgi_app})`
        else router.prefix ||= path
      }
      // The result stands for the main application, so a wrapper around this call still leads to
      // it.
      return args[0]
    },
    'flask.decorator': decorated,
    ...errorHandling,
    ...methodsOf(routers, {
      ...each('errorhandler app_errorhandler', marks(answersErrors)),
      register_error_handler: adds(answersErrors),
    }),
    'flask_jwt_extended.jwt_required()': guarding('jwt_required'),
    'flask_login.LoginManager': ({ tracer }) => void hasLogin.set(tracer, true),
    'flask_login.login_required': guarding('login_required'),
    // `current_app.ensure_sync(view)(*args)`
    ...each('any.ensure_sync flask.current_app.ensure_sync', (({ args }) => args[0]) as Native),
    'any.unauthorized': () => outside('response', { data: { status: '401' } satisfies MadeResponse }),
    // `UserView.as_view('users')` is the class again.
    as_view: ({ self }) => self ?? unknown,
    ...each(
      'flask.views.View.as_view flask.views.MethodView.as_view',
      (({ self }) => self ?? unknown) as Native,
    ),
    ...each('flask.jsonify flask.json.jsonify quart.jsonify quart.json.jsonify', (({ args, named }) =>
      outside('response', {
        data: {
          value: args.length > 1 ? { is: 'list', items: args } : (args[0] ?? object(named)),
          mediaType: 'application/json',
        } satisfies MadeResponse,
      })) as Native),
    ...each(
      'flask.make_response flask.helpers.make_response flask.Response flask.wrappers.Response quart.make_response quart.Response',
      response,
    ),
    ...methodsOf(routers, { response_class: response, make_response: response }),
    // `error = HTTPException(response=made)`, whose `code` may be set afterwards
    'werkzeug.exceptions.HTTPException': ({ named }) => {
      // The code is taken from the response that is passed in; without one, or without a status on
      // it, it is unknown.
      const status = responseIn(oneOf(named.get('response')))?.status
      return object([['code', status ? sure(status) : unknown]])
    },
    ...each('flask.abort flask_restful.abort flask_restx.abort flask_smorest.abort apiflask.abort', (({
      tracer,
      args,
    }: Call) => {
      // A status that cannot be read is noted as 500. The reply is put on the contract directly,
      // as `abort` raises and returns no response.
      tracer.contract.replies.push({ status: statusOf(args[0]) ?? '500' })
      return unknown
    }) as Native),
    ...each(
      'flask.render_template flask.render_template_string flask.templating.render_template quart.render_template flask_themes2.render_theme_template flask_themes.render_theme_template',
      () => ({ is: 'shaped' as const, schema: { type: 'string' } }),
    ),
    ...each('flask.redirect quart.redirect werkzeug.utils.redirect', (({ args, named }) =>
      outside('response', {
        data: { status: statusOf(named.get('code') ?? args[1]) ?? '302' } satisfies MadeResponse,
      })) as Native),
    ...each('flask.url_for flask.helpers.url_for quart.url_for', () => ({
      is: 'shaped' as const,
      schema: { type: 'string' },
    })),
    ...setLater,
    ...each('flask.send_file flask.send_from_directory', (({ named }) =>
      outside('response', {
        data: {
          value: { is: 'shaped', schema: binary },
          mediaType: plainTextOf(named.get('mimetype')) ?? 'application/octet-stream',
        } satisfies MadeResponse,
      })) as Native),
    ...each('flask_jwt_extended.create_access_token flask_jwt_extended.create_refresh_token', () => ({
      is: 'shaped',
      schema: { type: 'string' },
    })),
    ...uploaded.calls,
    'flask.request.get_data': ({ self = unknown, tracer }) => plainBody(self, tracer),
    'flask.request.get_json': ({ tracer }) => ({
      is: 'input',
      input: tracer.contract.bodyAs('application/json'),
    }),
  },
  members: {
    ...configMembers,
    ...formKnowledge.members,
    // `app.register_blueprint(api, url_prefix='/v1' + api.url_prefix)`, and the path of a namespace
    ...each(blueprints.flatMap((one) => [`${one}.url_prefix`, `${one}.path`]).join(' '), (self: Value) => {
      // For a blueprint at `/cars`, `'/v1' + api.url_prefix` gives `/v1/cars`. As `register` lets
      // a given prefix replace the blueprint's own, `/cars` is not added twice.
      const router = routerIn(self)
      return router && { is: 'text', text: router.prefix }
    }),
    'flask.File.filename': () => ({ is: 'shaped', schema: { type: 'string' } }),
    ...methodsOf(['flask.request', 'quart.request'], {
      json: body('application/json'),
      // For GET a fresh input is handed out that belongs to no contract, so reading the form adds
      // no body there. A multipart body that is already known is kept, as its text fields are read
      // through `request.form` as well.
      form: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input:
          // What stands before all handlers may look for one where there is none.
          contract.method === 'GET'
            ? new Input(texts)
            : contract.bodyTypes.has('multipart/form-data')
              ? contract.body
              : contract.bodyAs('application/x-www-form-urlencoded'),
      }),
      files: uploaded.files,
      args: part('query'),
      // A form comes with a body, a query without one.
      values: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input:
          contract.method === 'GET' ? contract.query : contract.bodyAs('application/x-www-form-urlencoded'),
      }),
      headers: part('header'),
      cookies: part('cookie'),
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
      // `request.all_params`: what the program itself has put there of all that was sent
      '*': (_: Value, { contract }: Call['tracer'], name: string) => {
        // Takes names that end like a holder of request data, in any case of letters: `json_data`
        // matches, `user` does not. Names starting with `view_args` are left out, since Flask
        // keeps the values from the address there. Undefined says that this entry has no answer.
        if (!/^(?!view_args).*(?:data|params?|payload|args|body|context)$/i.test(name)) return undefined
        // `request.all_data`: a field is sent where the method has a place for it, or stands in the address.
        if (/^all_/.test(name)) {
          // Names starting with `all_` are read as real input: the query for GET, a JSON body for
          // other methods. The flag records that the sources were merged.
          contract.hasMerged = true
          const input = contract.method === 'GET' ? contract.query : contract.bodyAs('application/json')
          return { is: 'input', input }
        }
        // For other matching names the fields cannot be told, so a gap is noted on the side where
        // the method would carry them.
        contract.gaps.add(contract.method === 'GET' ? 'query-unknown' : 'body-unknown')
        return unknown
      },
      data: plainBody,
      path: (_: Value, { contract }: Call['tracer']) => contract.addressSeen('whole'),
    }),
  },
}
