import { templateNames } from '../../../openapi/path-template'
import { behindPartial } from '../../libraries/python'
import { forgetBytes, plainBody, uploads } from '../../libraries/python-bodies'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { partlyKnown } from '../../program/partly-known'
import {
  allOf,
  eitherOf,
  Input,
  isKnown,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shownBy,
  sure,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { buildsOnStrict } from '../../sign-in/refusing'
import { binary, each } from '../../types/basics'
import { showAddress } from '../addresses-seen'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { allMethods } from '../marks'
import { angles } from '../path-styles'
import { replyToErrors } from '../replies'
import { type Reading, type Router, Routers, routerIn, routerValue } from '../routes'
import { statusOf } from '../status'
import { answererOf, guardOf, noteAround } from './anonymous/guards'
import { failsAt } from './arguments'
import { foreignBases } from './django-classes'
import { adds, errorHandling, marks } from './error-handlers'
import { answer, nameUsual } from './flask-answers'
import { builderCalls } from './flask-appbuilder'
import { classfulCalls } from './flask-classful'
import { configCalls, configMembers, prefixSet } from './flask-config'
import { describedBy } from './flask-connexion'
import { declaredCalls, fillDocumented, readDeclared } from './flask-declared'
import { forgeryCalls, noteForgery } from './flask-forgery'
import { formKnowledge } from './flask-forms'
import { httpAuthCalls } from './flask-httpauth'
import { readInvenio } from './flask-invenio'
import { jsonApiCalls } from './flask-jsonapi'
import { parserCalls } from './flask-parsers'
import { addedAround, session, sessionsOf } from './flask-sessions'
import { ofVisitor } from './foreign-decorators'
import { aroundAll, decoratorsOf, nameSession } from './guards'
import { type MadeResponse, responseIn, setLater } from './responses'
import { naming, showName } from './route-names'
import { methodsIn } from './starlette'
import { answeredAround, hollow, withDecorators } from './wrapped-handlers'

const style = angles()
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
const routers = [...apps, ...blueprints, ...apis, ...namespaces, 'flask.current_app']
/** What these give back is written as JSON, a text as well. */
const resources = /^flask_rest(?:ful|x|plus)\b.*\.Resource$/
const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']
/** The application that is being put together, by a name that all files know. */
const current = 'flask.current_app'
/** What files add to it that are read before it is made. */
const appNow = new Noted<Router>()
/** What was added before there was an application. */
const early = new Noted<Router>()

const routerOf = ({ tracer, self }: Pick<Call, 'tracer' | 'self'>): Router => {
  if (self?.is !== 'outside' || self.path !== current) return Routers.of(tracer).behind(self, style)
  const app = appNow.in(tracer) ?? early.in(tracer)
  if (app) return app
  const router = Routers.of(tracer).make(style)
  early.set(tracer, router)
  return router
}

type Named = ReadonlyMap<string, Value>

const around = 'flask.around'

/** What blueprints put before the requests of the whole application, and not only before their own. */
const everywhere = once((): Value[] => [])

/**
 * @param owner the class that the handler is a method of
 * @param inputOf what a parameter of the handler brings, if not a part of the path
 */
const read = (reading: Reading, owner?: Value, inputOf?: (name: string) => Value | undefined) => {
  const { contract, route, tracer } = reading
  noteGuards(reading, owner)
  const variables = [...route.path.matchAll(/<(?:(?:[\w()=", ]+|\w+\((?:"[^"]*"|'[^']*')\)):)?(\w+)>/g)].map(
    ([, name]) => name!,
  )
  const said = oneOf(route.handlers.at(-1))
  const handler = said.is === 'function' && owner?.is === 'type' ? methodOf(reading, owner, said) : said
  const names =
    handler.is === 'function' ? shownBy(handler).code.parameters.map(({ name }) => name) : variables
  // Without a converter, it is a text, also in the prefix of a blueprint.
  for (const name of templateNames(reading.path)) contract.path.get(name)
  const { given, written: declared, documented } = readDeclared(reading, handler)
  const isJson = owner?.is === 'type' && foreignBases(tracer, owner).some((name) => resources.test(name))
  const written = isJson ? { ...declared, isJson } : declared
  // What else it takes, a decorator puts there.
  const inPath = (name: string): Value =>
    contract.path.members.has(name) ? { is: 'input', input: contract.path.get(name) } : unknown
  const handed = new Map(
    names.map((name): [string, Value] => [name, given.get(name) ?? inputOf?.(name) ?? inPath(name)]),
  )
  const shown = handler.is === 'function' ? followAround(reading, handler, handed) : handler
  forgetBytes(contract)
  const before = [...contract.bodyTypes]
  contract.bodyTypes.clear()
  const answering = { ...reading, guards: [], route: { ...route, handlers: [shown] } }
  // A function that gives nothing back has refused the request by then.
  const endsInError = (value: Value) =>
    !owner && !written && value.is === 'constant' && value.value === null && tracer.thrown.length > 0
  followHandlers(
    answering,
    () => [...handed.values()],
    (value) => endsInError(value) || answer(reading, value, written),
  )
  nameUsual(contract)
  if (contract.hasMerged)
    for (const name of templateNames(reading.path))
      for (const { members } of [contract.query, contract.body]) members.delete(name)
  fillDocumented(reading, documented)
  const parts = [...contract.body.members]
  // What stands around many handlers may look into a body, which this one has no use for.
  const isHandedOn = names.some((name) => !variables.includes(name))
  const isAside =
    contract.body.schema === undefined &&
    // What was read there may be what the handler is given: then the address has a place for it, too.
    (!isHandedOn || parts.every(([name]) => contract.query.members.has(name))) &&
    !parts.some(([, { required }]) => required) &&
    (contract.method === 'GET' || (contract.bodyTypes.size === 0 && !contract.isBodyElsewhere))
  if (isAside) contract.bodyTypes.clear()
  else for (const type of before) contract.bodyTypes.add(type)
  // `request.args.get('case', type=int)`, or the same of the body
  for (const [name, part] of parts) part.schema ??= contract.query.members.get(name)?.schema
}

/** The method of an object that was made as its class makes it. */
function methodOf({ tracer }: Reading, owner: Located<'type'>, method: Located<'function'>) {
  const isMade = allMethods(tracer, owner).some(({ code }) => code.name === '__init__')
  const self = isMade ? oneOf(tracer.call(owner, [], owner.module)) : undefined
  return self?.is === 'object' ? { ...method, self } : method
}

/**
 * Follows the program's own decorators for what they read and refuse. Gives the handler, or all of it with them, where
 * they write its answer anew.
 */
function followAround(
  reading: Reading,
  handler: Located<'function'>,
  named: ReadonlyMap<string, Value>,
): Located<'function'> {
  const { tracer, route } = reading
  const around = withDecorators(tracer, hollow(handler))
  if (!around) return handler
  noteAround(tracer, around)
  tracer.thrown = []
  const { module, line } = route
  const value = tracer.invoke(around, { tracer, module, line, self: undefined, args: [], named, types: [] })
  replyToErrors(reading)
  const refusals = answeredAround(value)
  if (!refusals) return withDecorators(tracer, handler) ?? handler
  for (const one of refusals) if (isKnown(one)) answer(reading, one)
  return handler
}

/** What stands before a handler, around it, and what it does itself with an anonymous request. */
function noteGuards(reading: Reading, owner?: Value): void {
  const { tracer, contract, route } = reading
  const handler = oneOf(route.handlers.at(-1))
  showAddress(reading, reading.path)
  showName(contract, route)
  for (const guard of reading.guards) {
    const one = behindPartial(oneOf(guard))
    if (one.is === 'function') {
      contract.guards.push(...decoratorsOf(tracer, one), guardOf(tracer, one))
    } else if (one.is === 'outside' && one.path !== around) contract.guards.push(foreignGuard(one))
  }
  noteOwnGuards(reading, handler, owner)
  contract.seen = undefined
}

function noteOwnGuards(reading: Reading, handler: Value, owner: Value | undefined): void {
  const { tracer, contract, route } = reading
  if (handler.is !== 'function') {
    contract.guards.push({ does: handler.is === 'outside' ? 'answers' : 'unknown' })
    return
  }
  // `decorators = [login_required]` in a class, `login_required(view)`
  const ofAll = reading.guards.flatMap((one) =>
    one.is === 'outside' && one.path === around ? [one.data as Value] : [],
  )
  const all = [
    ...ofAll,
    ...(owner ? [...addedAround(tracer), ...aboveAll(reading, owner)] : []),
    ...route.handlers.slice(0, -1),
  ]
  for (const one of all) contract.guards.push(aroundAll(tracer, one, handler))
  contract.guards.push(...decoratorsOf(tracer, handler))
  const first =
    owner?.is === 'type' ? allMethods(tracer, owner).filter(({ code }) => before.test(code.name)) : []
  for (const one of first) contract.guards.push(guardOf(tracer, one))
  if (owner?.is === 'type' && buildsOnStrict(tracer, owner)) contract.guards.push({ does: 'unknown' })
  contract.guards.push(answererOf(tracer, handler))
  // Whoever showed a key before that is the user, too.
  for (const guard of contract.guards) guard.heedsEarlier ||= guard.by === ofVisitor
  nameSession(contract, ...sessionsOf(tracer))
  // A guard of a package may not say how users sign in.
  const isUntold = hasLogin.in(tracer) && contract.guards.every(({ by }) => !by)
  for (const guard of contract.guards) if (isUntold && guard.does === 'asks') guard.by = session
}

/** The program lets `flask_login` keep its users signed in. */
const hasLogin = new Noted<true>()

/** What a view does with a request before it reaches its method. */
const before = /^(?:dispatch_request|prepare|before_request)$/

/** `decorators = [login_required]` in a class, or in one above it, stands above all of its handlers. */
const aboveAll = ({ tracer, route }: Reading, owner: Value): Value[] =>
  ['decorators', 'method_decorators'].flatMap((name) => {
    const said = oneOf(tracer.member(owner, name, route.module))
    // `method_decorators = {'post': [login_required]}`
    const own = said.is === 'object' ? said.members.get(route.method.toLowerCase()) : said
    return itemsOf(own).map(oneOf)
  })

/** A decorator of a package hands over no arguments of its own. */
const isForeign = ({ is }: Value): boolean => is === 'outside'

/** `login_required(UserView.as_view('users'))`: the class, and what was put around it on some way or on all. */
function opened(handler: Value): { one: Value; around: Value[] } {
  const all = allOf(handler)
  const type = all.find(({ is }) => is === 'type')
  if (type) return { one: type, around: all.filter((other) => other !== type) }
  const one = oneOf(handler)
  const inner = one.is === 'outside' && one.args?.[0] ? opened(one.args[0]) : undefined
  return inner?.one.is === 'type' ? { ...inner, around: [one, ...inner.around] } : { one, around: [] }
}

const addRoute = (
  tracer: Tracing,
  router: Router,
  path: string,
  named: Named,
  handler: Value,
  module: Module,
  line: number,
  method?: string,
) => {
  const { one, around } = opened(handler)
  // `class Users(View): methods = ['GET', 'POST']`
  const said = named.get('methods') ?? (one.is === 'type' ? tracer.member(one, 'methods', module) : undefined)
  const methods = itemsOf(said).flatMap((of) => plainTextOf(of)?.toUpperCase() ?? [])
  // A class without such methods is made into a view by code of the program.
  const own = one.is === 'type' ? methodsIn(tracer, one, verbs) : []
  // `class Show(View): def dispatch_request(self)` answers all methods with that.
  const [single] = one.is === 'type' && own.length === 0 ? methodsIn(tracer, one, ['dispatch_request']) : []
  const all: [string, Value][] =
    own.length > 0
      ? own.flatMap((of): [string, Value][] => {
          const name = of.code.name.toUpperCase()
          return methods.length === 0 || methods.includes(name) ? [[name, of]] : []
        })
      : (method ? [method] : methods.length > 0 ? methods : ['GET']).map((of) => [
          of.toUpperCase(),
          single ?? handler,
        ])
  // `!/admin/users`: a sign of programs whose blueprints let such a rule stand outside of their prefix.
  const isWhole = path.startsWith('!/')
  const home = isWhole ? Routers.of(tracer).make(style) : router
  if (isWhole) router.add({ is: 'router', path: '', router: home, isWhole })
  const defaults = membersOf(named.get('defaults'))
  const called = {
    name: endpointOf(named, one),
    get spaces() {
      return spacesOf(router)
    },
  }
  for (const [of, answering] of all) {
    const owner = one.is === 'type' ? one : undefined
    const add = () =>
      home.add({
        is: 'route',
        route: {
          method: of,
          path: isWhole ? path.slice(1) : path,
          module,
          line,
          handlers: [...around, answering],
          read: (reading) => {
            const isPlain = owner && !named.has('defaults') && aboveAll(reading, owner).every(isForeign)
            if (isPlain && answering.is === 'function' && failsAt(reading, answering, 0))
              reading.contract.alwaysFails = true
            else {
              const isInPath = (name: string) => path.includes(`${name}>`)
              read(reading, owner, (name) => (isInPath(name) ? undefined : defaults.get(name)))
              noteForgery(reading, router, answering, owner)
            }
          },
        },
      })
    naming(home, called, add)
  }
}

/** `add_url_rule('/cars', 'cars', show)`, and else what the function is called */
function endpointOf(named: Named, handler: Value): string | undefined {
  const said = plainTextOf(named.get('endpoint'))
  return said ?? (handler.is === 'function' ? shownBy(handler).code.name : undefined)
}

/** Blueprints have names, which stand before those of their functions. */
const blueprintNames = new WeakMap<Router, string>()
/** What a blueprint, or an extension around one, was put into. */
const homes = new WeakMap<Router, Router>()

function spacesOf(router: Router, depth = 0): string[] {
  const [home, own] = [homes.get(router), blueprintNames.get(router)]
  const outer = home && home !== router && depth < 10 ? spacesOf(home, depth + 1) : []
  return own === undefined ? outer : [...outer, own]
}

/** `'/<org>' + rule if MANY_ORGS else rule`: what stands before an address on some ways alone is left out. */
function ruleIn(value: Value | undefined): string {
  const texts = allOf(value).flatMap((one) => (one.is === 'text' ? [one.text] : []))
  const [shortest = ''] = texts.toSorted((one, other) => one.length - other.length)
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
    if (isApp && !appNow.in(tracer)) {
      appNow.set(tracer, router)
      const waiting = early.in(tracer)
      if (waiting) router.add({ is: 'router', path: '', router: waiting })
    }
    router.prefix = pathIn(named.get('url_prefix') ?? named.get('prefix'))
    const name = isApp ? undefined : plainTextOf(args[0] ?? named.get('name'))
    if (name !== undefined) blueprintNames.set(router, name)
    router.add({ is: 'guards', guards: isApp ? everywhere(call.tracer) : guards })
    return routerValue(isApp ? 'flask.Flask' : 'flask.Blueprint', router)
  }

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
  const given = set ?? named.get('url_prefix') ?? named.get('path') ?? args[1]
  const said = given?.is === 'constant' ? undefined : given
  homes.set(router, outer)
  // A prefix that is given here takes the place of the blueprint's own.
  outer.add({ is: 'router', path: pathIn(said), router, isPlaced: said !== undefined })
  return unknown
}

/** `ProxyFix(app.wsgi_app)` is that application, whatever was put around it. */
function appIn(value: Value | undefined, depth = 0): Router | undefined {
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
    if (one?.is === 'type') return outside(`flask.${name}`, { args: [one, ...args], data: name })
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

const isEmptyText = (one: Value | undefined) => one?.is === 'text' && one.text === ''

const response: Native = (call) => {
  const made = responseTo(call)
  const given = allOf(call.named.get('response') ?? call.args[0])
  // What a handler gives on other ways can't be told; an answer that began as an empty text may be what was not reached.
  const isOpen =
    given.some((one) => partlyKnown(call.tracer).has(one)) ||
    (given.some(isEmptyText) && call.tracer.contract.isUnfinished)
  if (isOpen) partlyKnown(call.tracer).add(made)
  return made
}

function responseTo(call: Call): Value {
  const { tracer, args, named } = call
  // `make_response(show())`, where that gives `(page, 200, headers)`
  const parts = args.length === 1 && args[0]?.is === 'list' ? args[0].items : []
  if (parts.length > 1 && statusOf(parts[1])) return responseTo({ ...call, args: parts })
  const [given = named.get('response'), second] = args
  // `if found is None: found = ''`
  const telling = allOf(given).filter((one) => !isEmptyText(one))
  if (given?.is === 'either' && telling.length > 0)
    return eitherOf(telling.map((one) => responseTo({ ...call, args: [one, ...args.slice(1)] })))
  const isOpen = telling.length === 0 && allOf(given).some((one) => partlyKnown(tracer).has(one))
  const first = isOpen ? unknown : given
  const inner = first && responseIn(first)
  const status = statusOf(named.get('status') ?? second)
  const data: MadeResponse = {
    ...(inner ?? (first && { value: first })),
    ...(status && { status }),
    // `make_response(redirect('/'))` has no body.
    ...((!inner || inner.mediaType) && {
      mediaType:
        plainTextOf(named.get('mimetype') ?? named.get('content_type')) ??
        inner?.mediaType ??
        (first?.is === 'text' ? 'text/html' : 'application/json'),
    }),
  }
  return outside('response', { data })
}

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
      const path = pathIn(named.get('path') ?? args[2]) || `/${pathIn(args[0] ?? named.get('name'))}`
      const prefix: Value = { is: 'text', text: path.replace(/\/+$/, '') }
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
        routerOf(call).entries.unshift({ is: 'guards', guards: call.args })
        return call.args[0]
      }),
      ...each('before_app_request app_url_value_preprocessor', (call: Call) => {
        everywhere(call.tracer).push(...call.args)
        return call.args[0]
      }),
      add_url_rule: (call) => {
        const { args, named, module, line } = call
        const handler = named.get('view_func') ?? args[2] ?? unknown
        const rule = args[0] ?? named.get('rule')
        const router = routerOf(call)
        // `self.prefix + rule`, where there is no such prefix
        if (rule?.is !== 'constant') addRoute(call.tracer, router, ruleIn(rule), named, handler, module, line)
        return unknown
      },
      add_resource: (call) => {
        const [resource = unknown, ...paths] = call.args
        for (const path of paths)
          addRoute(call.tracer, routerOf(call), ruleIn(path), new Map(), resource, call.module, call.line)
        return unknown
      },
      ...each('register_blueprint add_namespace', register),
      namespace: (call) => {
        const router = Routers.of(call.tracer).make(style)
        const path = pathIn(call.named.get('path') ?? call.args[0])
        homes.set(router, routerOf(call))
        routerOf(call).add({ is: 'router', path, router })
        return routerValue('flask_restx.Namespace', router)
      },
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
      router.isOutermost ||= !Routers.of(call.tracer).isPlaced(router)
      return register(call)
    },
    // `app = cors(app)` is still that application.
    ...each('quart_cors.cors flask_cors.CORS flask_cors.cross_origin()', (({ args }) => args[0]) as Native),
    // `DispatcherMiddleware(app, {'/api': other})`
    'werkzeug.middleware.dispatcher.DispatcherMiddleware': ({ args }) => {
      const outer = appIn(args[0])
      for (const [path, app] of membersOf(args[1] ?? unknown)) {
        const router = appIn(app)
        // An application may stand below a path of its own, too.
        if (!router || router === outer) continue
        if (outer) outer.add({ is: 'router', path, router })
        // `DispatcherMiddleware(not_found, {app.config['APPLICATION_ROOT']: app.wsgi_app})`
        else router.prefix ||= path
      }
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
      const status = responseIn(oneOf(named.get('response')))?.status
      return object([['code', status ? sure(status) : unknown]])
    },
    ...each('flask.abort flask_restful.abort flask_restx.abort flask_smorest.abort apiflask.abort', (({
      tracer,
      args,
    }: Call) => {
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
      const router = routerIn(self)
      return router && { is: 'text', text: router.prefix }
    }),
    'flask.File.filename': () => ({ is: 'shaped', schema: { type: 'string' } }),
    ...methodsOf(['flask.request', 'quart.request'], {
      json: body('application/json'),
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
        if (!/^(?!view_args).*(?:data|params?|payload|args|body|context)$/i.test(name)) return undefined
        // `request.all_data`: a field is sent where the method has a place for it, or stands in the address.
        if (/^all_/.test(name)) {
          contract.hasMerged = true
          const input = contract.method === 'GET' ? contract.query : contract.bodyAs('application/json')
          return { is: 'input', input }
        }
        contract.gaps.add(contract.method === 'GET' ? 'query-unknown' : 'body-unknown')
        return unknown
      },
      data: plainBody,
      path: (_: Value, { contract }: Call['tracer']) => contract.addressSeen('whole'),
    }),
  },
}
