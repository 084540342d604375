/*
 * Turns the calls of a Django Ninja program into routes of a Router and reads their contracts with
 * the FastAPI reader. A constructor makes a router whose guards carry auth, a verb such as api.get
 * gives back a decorator value, and calling that value with the handler adds the routes. Contracts
 * come later, when a route's read runs: it settles sign-in, then rewrites parameters, response and
 * pagination into the form that reader takes. Class controllers wait in a map per tracer until
 * register_controllers or placeControllers puts them under an API.
 */
import type { Expression, Parameter } from '../../code'
import { modelSerializer } from '../../libraries/python-model-serializers'
import type { SignIn } from '../../program/contract'
import {
  type Call,
  type Derived,
  type Knowledge,
  methodsOf,
  type Native,
  type Tracing,
} from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  allOf,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  sure,
  unknown,
  type Value,
} from '../../program/values'
import { missing } from '../../sign-in/anonymous/things'
import { withoutDoubles } from '../../sign-in/guards'
import { signInBy, signInWithCookie } from '../../sign-in/sign-ins'
import { each, integer, string } from '../../types/basics'
import { allWritten } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { Marks, methodNamed, methodOf } from '../marks'
import { type Reading, type Router, Routers, routerIn, routerValue, routerWith } from '../routes'
import { type Outcome, outcomeOf } from './anonymous/guards'
import { attribute, foreignBases, nameOf, typeOf } from './django-classes'
import { wantPageToken } from './django-forgery'
import { letsAllIn } from './django-permissions'
import { sessionOf, settingNamed } from './django-settings'
import { style } from './django-urls'
import { read } from './fastapi-arguments'

// Routers of functions with types, which are placed among Django's paths.

const routers = ['ninja.NinjaAPI', 'ninja.Router']
const verbs = 'get post put patch delete'.split(' ')
const routerOf = routerWith(style)

type Named = ReadonlyMap<string, Value>

/** `/{int:id}` is `/<int:id>` elsewhere in Django. */
const placed = (value: Value | undefined) => pathIn(value).replace(/\{([^}]*)\}/g, '<$1>')

/** The guard that `auth=` puts before all routes within. */
const asking = 'ninja.auth'
/**
 * The auth value travels unread as the guard's data, and readTyped finds it again by the path.
 * auth=None is a value as well and makes a guard; without auth= there is none.
 */
const guardsIn = (named: Named) => {
  const auth = named.get('auth')
  return auth ? [outside(asking, { data: auth })] : []
}

const make: Native = ({ tracer, named }) => {
  const router = Routers.of(tracer).make(style)
  router.tags = itemsOf(named.get('tags')).flatMap((one) => plainTextOf(one) ?? [])
  router.add({ is: 'guards', guards: guardsIn(named) })
  // All three constructors give a value named ninja.Router, so a NinjaExtraAPI, which has no
  // methods of its own in ninjaCalls, shares those listed for that name.
  return routerValue(routers[1]!, router)
}

interface Added {
  router: Router
  methods: readonly string[]
  path: string
  named: Named
  module: Module
  line: number
}

/**
 * Each method gets a route of its own, so GET and POST on one function make two with the same
 * handler. Nothing is read yet: read keeps named until a contract is wanted.
 */
function addRoutes({ router, methods, path, named, module, line }: Added, handler: Value): void {
  for (const method of methods) {
    router.add({
      is: 'route',
      route: {
        method: method.toUpperCase(),
        path,
        module,
        line,
        handlers: [handler],
        read: (reading) => readTyped(reading, named),
      },
    })
  }
}

/** `filters: Query[Filters]` says in its type where it comes from. */
function withSource(parameter: Parameter): Parameter {
  const { type } = parameter
  if (type?.is !== 'named' || !/^(?:\w+\.)?(?:Query|Path|Header|Cookie|Body|Form|File)$/.test(type.name))
    return parameter
  const to: Expression = { is: 'name', name: type.name.split('.').at(-1)! }
  // For filters: Query[Filters] this makes up the call Query(), so the parameter reads as filters:
  // Filters = Query(). A default written in the code is kept instead, and a bare Query without
  // brackets leaves the parameter as it was.
  const value = parameter.value ?? ({ is: 'call', to, args: [], line: 1 } as const)
  return type.of[0] ? { ...parameter, type: type.of[0], value } : parameter
}

function readTyped(reading: Reading, named: Named): void {
  const { contract, route, guards } = reading
  // auth= on the route goes before the guards, and of the guards the last one counts. So a route
  // with auth=None is open though its router asks for a key.
  const own = named.get('auth') ?? guards.findLast((one) => one.is === 'outside' && one.path === asking)
  const auth = oneOf(own?.is === 'outside' && own.path === asking ? (own.data as Value) : own)
  if (auth.is === 'constant') contract.isOpen = true
  else if (own) noteWays(reading, auth.is === 'list' ? auth.items : [auth])
  const handler = oneOf(route.handlers[0])
  if (handler.is !== 'function') return
  // The request itself comes first.
  const [, ...parameters] = handler.code.parameters.map(withSource)
  const said = named.get('response')
  const others = oneOf(said).is === 'object' ? [...membersOf(said)] : []
  // With response={200: CarOut, 404: Problem}, the first code that begins with 2 gives status 200
  // and model CarOut, while both pairs stay in responses. A response that is no dictionary leaves
  // others empty and is itself the usual answer.
  const [status, model] = others.find(([code]) => /^2/.test(code)) ?? []
  const usual = pagedAs(reading, handler, others.length > 0 ? model : said)
  const responses = object(others.map(([code, model]) => [code, object([['model', model]])]))
  const all = new Map([
    ...named,
    ['responses', responses],
    ...(usual ? [['response_model', usual] as const] : []),
    ...(status ? [['status_code', sure(status)] as const] : []),
  ])
  // A copy is changed, because one handler can stand behind several routes and each reading drops
  // the request parameter anew.
  const typed: Value = { ...handler, code: { ...handler.code, parameters } }
  read({ ...reading, guards: [], route: { ...route, handlers: [typed] } }, all)
}

const ways: Record<string, string[]> = { LimitOffset: ['limit', 'offset'], PageNumber: ['page'] }

/** `@paginate(PageNumberPagination)` answers with a part of all, and with how many there are. */
function pagedAs(
  { tracer, contract }: Reading,
  { code, scope }: Located<'function'>,
  said: Value | undefined,
): Value | undefined {
  const mark = code.marks.find(({ name }) => /(?:^|\.)paginate$/.test(name))
  if (!mark) return said
  const own =
    mark.args[0] && !mark.args[0].name ? oneOf(tracer.evaluate(mark.args[0].value, scope)) : undefined
  const usual = plainTextOf(settingNamed(tracer, 'NINJA_PAGINATION_CLASS')) ?? 'LimitOffsetPagination'
  // What stands before Pagination picks the row in ways: PageNumberPagination gives PageNumber,
  // hence the query parameter page. A class in the mark goes before the setting.
  const how = own ? /(\w+)Pagination$/.exec(nameOf(own))?.[1] : /(\w+)Pagination$/.exec(usual)?.[1]
  const asked = ways[how ?? '']
  // A class of the program itself may ask for other parameters and wrap its answer differently, so
  // even a name that fits ways leaves a gap here.
  if (!asked || own?.is === 'type') {
    contract.gaps.add('query-unknown')
    return unknown
  }
  for (const name of asked) Object.assign(contract.query.get(name), { schema: integer, isDeclared: true })
  const items = schemasOf(tracer).ofValue(said)
  return shaped({ type: 'object', properties: { items, count: integer }, required: ['items', 'count'] })
}

/** `class CarOut(ModelSchema): class Meta: model = Car; fields = ['id', 'name']`, or in a `Config` as it used to be */
const modelSchema: Derived = (type, own, tracer) => {
  // modelSerializer gets the inner class under the name Meta, whichever of the two was written.
  // model_fields becomes fields, while model stays, having no underscore after it. Other inner
  // classes are dropped.
  const inner = type.code.inner.flatMap((one) =>
    /^(?:Meta|Config)$/.test(one.name)
      ? {
          ...one,
          name: 'Meta',
          fields: one.fields.map((field) => ({ ...field, name: field.name.replace('model_', '') })),
        }
      : [],
  )
  return allWritten(modelSerializer({ ...type, code: { ...type.code, inner } }, own, tracer))
}

export const ninjaData: Required<Pick<Knowledge, 'derived' | 'members'>> = {
  derived: each('ninja.ModelSchema ninja.orm.ModelSchema', modelSchema),
  members: {
    ...each('ninja.UploadedFile.name ninja.UploadedFile.content_type', () => shaped(string)),
    'ninja.UploadedFile.size': () => shaped(integer),
  },
}

/** A request has to pass one of these ways to sign in. */
function noteWays(reading: Reading, ways: readonly Value[]): void {
  const { tracer, contract } = reading
  const found = ways.map((way) => wayOf(tracer, oneOf(way)))
  const known = found.flatMap((one) => (typeof one === 'object' ? one : []))
  // One open way opens the route, whatever the others are. One unreadable way makes a gap, and
  // then the known ones aren't noted either, since a partial list would pass for the whole.
  if (found.includes('open')) contract.isOpen = true
  else if (found.includes(undefined)) contract.gaps.add('auth-unknown')
  else for (const one of withoutDoubles(known)) contract.signedInBy(one)
  if (known.some(({ scheme }) => scheme.in === 'cookie')) wantPageToken(reading, known.length === 1)
}

const refuses = ({ guard, gives }: Outcome): boolean =>
  guard.does === 'asks' ||
  gives === missing ||
  (typeof gives === 'object' && gives.is === 'plain' && !gives.value)

/** The way to sign in that this checks; or that it lets all requests in. */
function wayOf(tracer: Tracing, value: Value): SignIn | 'open' | undefined {
  if (value.is === 'function') {
    if (letsAllIn(tracer, value)) return 'open'
    const outcome = outcomeOf(tracer, value)
    return refuses(outcome) ? outcome.guard.by : undefined
  }
  const type = typeOf(tracer, value)
  const names = type.is === 'type' ? foreignBases(tracer, type) : [value.is === 'outside' ? value.path : '']
  // The first name with ninja in it counts, be it a base of the program's class or the path of a
  // library value. A closing () is cut off, so that HttpBearer() matches like HttpBearer.
  const name = names.find((one) => /ninja\w*\./.test(one))?.replace(/\(\)$/, '') ?? ''
  const own = type.is === 'type' ? type : undefined
  // A class that changes how it is asked may let others in.
  if (own && methodNamed(tracer, own, '__call__')) return undefined
  if (/Bearer$|JWT\w*Auth$/.test(name)) return signInBy('bearerAuth')
  if (/HttpBasicAuth$/.test(name)) return signInBy('basicAuth')
  if (/\.django_auth\w*$|\.SessionAuth\w*$/.test(name)) return sessionOf(tracer)
  const place = /\.APIKey(Header|Query|Cookie)$/.exec(name)?.[1]?.toLowerCase()
  // These are asked about a key that is missing, too.
  const asked = own && methodNamed(tracer, own, 'authenticate')
  const shown = asked?.code.parameters[1]
  if (!place || !own || !asked || !shown) return undefined
  // authenticate is tried with its second parameter bound to a missing key. If that isn't refused,
  // requests without a key may get in, and the way stays unknown.
  if (!refuses(outcomeOf(tracer, asked, new Map([[shown.name, missing]])))) return undefined
  const key = plainTextOf(attribute(tracer, own, 'param_name'))
  // Without a readable param_name, a cookie is taken for the session's, and a header or query
  // parameter is called key.
  if (place === 'cookie') return key ? signInWithCookie(key) : sessionOf(tracer)
  return { name: 'apiKey', scheme: { type: 'apiKey', in: place, name: key ?? 'key' } }
}

const decorator =
  (method?: string): Native =>
  (call) => {
    const { args, named, module, line } = call
    const path = placed((method ? args[0] : args[1]) ?? named.get('path'))
    const methods = method ? [method] : itemsOf(args[0]).flatMap((one) => plainTextOf(one) ?? [])
    // The handler isn't known yet, so all that was said is carried as data until ninja.decorator
    // is called with the function.
    return outside('ninja.decorator', {
      data: { router: routerOf(call), methods, path, named, module, line } satisfies Added,
    })
  }

const addRouter: Native = (call) => {
  const { tracer, args, named, module } = call
  const said = args[1] ?? named.get('router')
  // `'news.api.router'` is loaded when it is needed.
  const [, home = '', name = ''] = /^(.+)\.(\w+)$/.exec(plainTextOf(said) ?? '') ?? []
  const other = home ? tracer.names.moduleAt(home, module) : undefined
  const router = routerIn(other ? tracer.names.exported(other, name, 'value') : said)
  if (!router) return unknown
  // This placing gets a wrapper of its own, so auth= given here guards what is within and leaves
  // the router itself unchanged for other places.
  const around = Routers.of(tracer).make(style)
  around.add({ is: 'guards', guards: guardsIn(named) }, { is: 'router', path: '', router })
  routerOf(call).add({ is: 'router', path: placed(args[0] ?? named.get('prefix')), router: around })
  return unknown
}

/** All classes of routes, for programs that let them be found. */
const controllers = once((): Map<unknown, Router> => new Map())
/** The API that takes all of them. */
const finderOf = new Noted<Router>()

/** `@api_controller('/users')` stands above a class whose methods say what they answer: `@http_get('/{id}')`. */
const controller: Native = (call) => {
  const { tracer, args, data } = call
  const { args: given, named } = data as Call
  const type = oneOf(args[0])
  if (type.is !== 'type') return unknown
  const router = Routers.of(tracer).make(style)
  router.prefix = placed(given[0] ?? named.get('prefix_or_class'))
  router.add({ is: 'guards', guards: guardsIn(named) })
  const marks = new Marks(tracer, type.module)
  for (const method of type.code.methods) {
    for (const mark of method.marks) {
      const verb = /(?:^|\.)(?:http_|route\.)(get|post|put|patch|delete)$/.exec(mark.name)?.[1]
      if (!verb) continue
      const values = mark.args.flatMap(({ name, value }) =>
        name ? [[name, tracer.evaluate(value, marks.scope)] as const] : [],
      )
      const added = {
        router,
        methods: [verb],
        path: placed(marks.value(mark, 'path')),
        named: new Map(values),
        module: type.module,
        line: mark.line,
      }
      addRoutes(added, methodOf(method, type.code, type.module))
    }
  }
  // The key is the code of the class, which register_controllers looks up again. Until then the
  // router hangs under no API.
  controllers(call.tracer).set(type.code, router)
  return type
}

export const ninjaCalls: Record<string, Native> = {
  ...each('ninja.NinjaAPI ninja_extra.NinjaExtraAPI ninja.Router', make),
  ...methodsOf(routers, {
    ...Object.fromEntries(verbs.map((name) => [name, decorator(name)])),
    api_operation: decorator(),
    add_router: addRouter,
    register_controllers: (call) => {
      for (const one of call.args.flatMap(allOf)) {
        const router = one.is === 'type' ? controllers(call.tracer).get(one.code) : undefined
        if (router) routerOf(call).add({ is: 'router', path: '', router })
      }
    },
    auto_discover_controllers: (call) => {
      // Just the API is noted, because controllers evaluated after this call have to be found as
      // well.
      finderOf.set(call.tracer, routerOf(call))
    },
  }),
  'ninja.decorator': ({ args, data }) => {
    addRoutes(data as Added, args[0] ?? unknown)
    // The function comes back as it was, so decorators can be stacked and its name still means the
    // handler.
    return args[0]
  },
  'ninja_extra.api_controller': (call) => outside('ninja.controller', { data: call }),
  'ninja.controller': controller,
}

/** `api.auto_discover_controllers()` takes all that are there in the end. */
export function placeControllers(call: Pick<Call, 'tracer'>): void {
  const finder = finderOf.in(call.tracer)
  if (!finder) return
  for (const router of controllers(call.tracer).values()) finder.add({ is: 'router', path: '', router })
}
