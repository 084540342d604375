/*
 * Finds the routes of a Django project by walking the values of its `urlpatterns`, and tells for
 * each what it takes, what it answers and who may ask. `readAll` picks the lists to start from,
 * `addPaths` walks them, and `addView` and `addViewSets` add routes with a callback that fills in
 * the contract once it is handed a `Reading`. That callback settles the permissions before it
 * follows the code of the view. The calls and members at the end give the tracer its values for
 * the framework's own functions, and partly work through entries in `found`, such as the
 * serializer of the view that is being followed.
 */
import { type JsonObject, recordOf } from '../../../base/record'
import type { FunctionCode, Mark, TypeCode } from '../code'
import { contains } from '../program/builtins'
import type { Contract, SignIn } from '../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../program/natives'
import { Shape, shapeValue } from '../program/shape'
import {
  allOf,
  isTrue,
  itemsOf,
  type Located,
  list,
  type Module,
  membersOf,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  sure,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'
import type { Schemas } from '../types/schemas'
import { answerWith } from './answered-value'
import { classNamed, meetsStrangers, signInOfClass } from './django-authentication'
import { djangoData } from './django-data'
import { ninjaCalls, placeControllers } from './django-ninja'
import { answering, methodsOfForeign } from './django-packages'
import { chosenRules, letsStrangersIn, safeMethods } from './django-permissions'
import { settingNamed } from './django-settings'
import {
  included,
  type Listed,
  lostViewSets,
  style,
  urlCalls,
  type ViewSets,
  viewSetsOf,
} from './django-urls'
import type { Framework } from './framework'
import { allMethods } from './marks'
import { signInOf, signInOfMarks } from './python-guards'
import { type MadeResponse, responseIn } from './python-responses'
import { classRefuses, marksRefuse, mayRefuse } from './refusing'
import { joinPaths, type Reading, type Router, Routers, routerIn } from './routes'
import { demandsSomebody, followHandlers, replyToErrors } from './script-handlers'
import { signInWithCookie } from './sign-ins'
import { statusOf } from './status'

function readAll(tracer: Tracing, modules: readonly Module[]): void {
  placeControllers({ tracer })
  const router = Routers.of(tracer).make(style, true)
  // A module that some `include` has named is no start, or its paths would be read without what
  // stands before them. This needs the modules to have been run by now, because `include` fills
  // that set when it is traced.
  const lists = modules.flatMap((module) => {
    const paths = module.scope.names.get('urlpatterns')
    return paths && !included(tracer).has(module) ? [{ paths, all: partsOf(paths) }] : []
  })
  // Parts are compared by the identity of their `data`, and the other list has to be larger. Two
  // lists with the very same parts are thus both read, while an empty one counts as a part of any
  // that is not.
  for (const { paths, all } of lists) {
    // Whoever is a part of another is read there, whether that includes it or takes its paths: `[*users, *books]`.
    const isPart = lists.some(
      (other) => other.all.size > all.size && [...all].every((one) => other.all.has(one)),
    )
    if (!isPart) addPaths(tracer, router, '', paths, [])
  }
}

/** The things in a list; `format_suffix_patterns([…])` and its like leave them what they are. */
function listedIn(value: Value): Value[] {
  // Unpacks calls that were put around lists, however deep: `format_suffix_patterns([a, b])` gives
  // `a` and `b`, and its arguments that are no lists are dropped. A value that is neither a list
  // nor such a call comes back alone.
  if (value.is === 'list') return value.items.flatMap((one) => (isAround(one) ? listedIn(one) : [one]))
  return isAround(value) ? value.args!.flatMap((one) => (one.is === 'list' ? listedIn(one) : [])) : [value]
}

/**
 * What `path()` and `include()` make has `data`, so it is not taken for a call around a list,
 * whatever its arguments are.
 */
const isAround = (value: Value): value is Outside =>
  value.is === 'outside' && value.data === undefined && value.args?.some(({ is }) => is === 'list') === true

/** A thing of the program's own may put its decorators around all paths that it holds. */
const heldIn = (one: Value): Outside[] =>
  one.is === 'object'
    ? [...one.members.values()]
        .flatMap(allOf)
        .flatMap((part) => (part.is === 'list' ? part.items : [part]))
        .filter(
          (part): part is Outside => part.is === 'outside' && /^django\.(?:include|path)$/.test(part.path),
        )
    : []

/** All that a list of paths leads to. */
function partsOf(value: Value | undefined, found = new Set<unknown>()): Set<unknown> {
  // `found` is the result and the memory at once: a path that is in it already is not followed
  // again. An `include` adds nothing itself, only what it leads to, so that a list counts the same
  // whether it includes another or takes over its items.
  for (const one of allOf(value).flatMap(listedIn)) {
    for (const part of heldIn(one)) partsOf(part, found)
    if (one.is !== 'outside' || !one.data || found.has(one.data)) continue
    if (one.path !== 'django.include') found.add(one.data)
    if (one.path === 'django.include') partsOf(one.data as Value, found)
    if (one.path === 'django.path') partsOf((one.data as Listed).handler, found)
  }
  return found
}

function addPaths(
  tracer: Tracing,
  router: Router,
  before: string,
  paths: Value | undefined,
  within: readonly Value[],
): void {
  // `within` holds the lists on the way down to this one, so a list that leads back to itself ends
  // here. It is a new array for each branch, and the same list may therefore still be read twice
  // under two prefixes.
  if (!paths || within.includes(paths)) return
  for (const one of allOf(paths).flatMap(listedIn).flatMap(allOf)) {
    const held = heldIn(one)
    // An object that holds paths gets a router of its own, guarded by all its members and by the
    // items of those that are lists, since its decorators may be any of them. The prefix goes to
    // that router, so its paths start again from an empty one. The object itself is then passed
    // over below, as it is not `outside`.
    if (held.length > 0) {
      const inner = Routers.of(tracer).make(style)
      inner.guard([...membersOf(one).values()].flatMap((part) => [part, ...itemsOf(part)]))
      router.add({ is: 'router', path: before, router: inner })
      addPaths(tracer, inner, '', list(held), [...within, paths])
    }
    if (one.is !== 'outside') continue
    const registered = viewSetsOf(one)
    if (registered) addViewSets(tracer, router, before, registered)
    else if (one.path === 'django.include')
      addPaths(tracer, router, before, one.data as Value, [...within, paths])
    else if (one.path === 'django.path') {
      const { path, handler, extra, line, module } = one.data as Listed
      const whole = joinPaths(before, path)
      const own = [...membersOf(extra)].filter(([name]) => verbs.includes(name.toLowerCase()))
      // `path('users', dispatch, {'GET': get_users, 'POST': (add_user, {'anonymous'})})`
      if (own.length > 0) {
        for (const [method, said] of own) {
          const view = oneOf(itemsOf(said)[0] ?? said)
          addView(tracer, router, whole, view, line, module, method.toUpperCase())
        }
        continue
      }
      const inner = oneOf(handler)
      // `path('api/', api.urls)`, where others have put their routes.
      const placed = routerIn(inner.is === 'outside' && inner.path.endsWith('.urls') ? inner.self : inner)
      // Routes that others have put on a router are hung in whole below this path, and not read
      // one by one.
      if (placed) {
        router.add({ is: 'router', path: whole, router: placed })
        continue
      }
      if (viewSetsOf(inner) || inner.is === 'list') {
        addPaths(tracer, router, whole, inner, [...within, paths])
      } else addView(tracer, router, whole, inner, line, module)
    }
  }
}

const verbs = ['get', 'post', 'put', 'patch', 'delete']

const texts = (names: string): JsonObject => ({
  type: 'object',
  properties: Object.fromEntries(names.split(' ').map((name) => [name, { type: 'string' }])),
  required: names.split(' '),
})

/** The views of `rest_framework_simplejwt` and of the framework itself that hand out tokens. */
const signInViews: Record<string, (reading: Reading) => void> = Object.fromEntries(
  Object.entries({
    TokenObtainPairView: ['username password', 'access refresh'],
    TokenRefreshView: ['refresh', 'access'],
    TokenVerifyView: ['token', ''],
    obtain_auth_token: ['username password', 'token'],
    ObtainAuthToken: ['username password', 'token'],
    obtain_jwt_token: ['username password', 'token'],
    refresh_jwt_token: ['token', 'token'],
    verify_jwt_token: ['token', 'token'],
  }).map(([name, [asked = '', given]]) => [
    name,
    ({ contract }: Reading) => {
      // There is no code of the project to follow here, but the answer is known, so the contract
      // counts as followed.
      contract.isFollowed = true
      contract.bodyAs('application/json').schema = texts(asked)
      // `TokenVerifyView` has an empty text for what it gives, so its reply is a 200 without a
      // schema.
      contract.reply({ status: '200', ...(given && { schema: texts(given) }) })
    },
  ]),
)

/** What the ready-made views answer, and what they do with the things that they are about. */
const ready: Record<string, [method: string, action: string][]> = {
  ListAPIView: [['GET', 'list']],
  CreateAPIView: [['POST', 'create']],
  RetrieveAPIView: [['GET', 'retrieve']],
  UpdateAPIView: [
    ['PUT', 'update'],
    ['PATCH', 'partial_update'],
  ],
  DestroyAPIView: [['DELETE', 'destroy']],
  ListCreateAPIView: [
    ['GET', 'list'],
    ['POST', 'create'],
  ],
  RetrieveUpdateAPIView: [
    ['GET', 'retrieve'],
    ['PUT', 'update'],
    ['PATCH', 'partial_update'],
  ],
  RetrieveDestroyAPIView: [
    ['GET', 'retrieve'],
    ['DELETE', 'destroy'],
  ],
  RetrieveUpdateDestroyAPIView: [
    ['GET', 'retrieve'],
    ['PUT', 'update'],
    ['PATCH', 'partial_update'],
    ['DELETE', 'destroy'],
  ],
}

/** Pages of the framework's own making. */
const pageMethods: Record<string, string[]> = {
  TemplateView: ['GET'],
  RedirectView: ['GET'],
  ListView: ['GET'],
  DetailView: ['GET'],
  FormView: ['GET', 'POST'],
  CreateView: ['GET', 'POST'],
  UpdateView: ['GET', 'POST'],
  DeleteView: ['GET', 'POST'],
  AuthorizationView: ['GET', 'POST'],
}

/** Packages build on the ready-made views, and call theirs alike: `BulkModelViewSet` is a `ModelViewSet`. */
function usual<Known>(table: Record<string, Known>, name: string): Known | undefined {
  // The longest name wins: `BulkListCreateAPIView` ends with both `CreateAPIView` and
  // `ListCreateAPIView`, and only the second tells that it answers GET as well. Where nothing
  // fits, the empty key is looked up, which has to stay absent from the tables passed here.
  const like = Object.keys(table).filter((one) => name.endsWith(one))
  return table[like.sort((one, other) => other.length - one.length)[0] ?? '']
}

const allActions = ['list', 'create', 'retrieve', 'update', 'partial_update', 'destroy']
const actions: Record<string, string[]> = {
  ModelViewSet: allActions,
  // Of a package that sends notices to phones.
  DeviceViewSet: allActions,
  DeviceAuthorizedViewSet: allActions,
  ReadOnlyModelViewSet: ['list', 'retrieve'],
  ListModelMixin: ['list'],
  CreateModelMixin: ['create'],
  RetrieveModelMixin: ['retrieve'],
  UpdateModelMixin: ['update', 'partial_update'],
  DestroyModelMixin: ['destroy'],
}

/**
 * The flag says whether the address names one thing: `list` answers at `users`, `retrieve` at
 * `users/<id>`.
 */
const actionMethods: Record<string, [method: string, isDetail: boolean]> = {
  list: ['GET', false],
  create: ['POST', false],
  retrieve: ['GET', true],
  update: ['PUT', true],
  partial_update: ['PATCH', true],
  destroy: ['DELETE', true],
}

type View = Located<'type'>

/**
 * Climbs through the classes of the project until it meets foreign ones, and gives the last part
 * of their names: `rest_framework.viewsets.ModelViewSet` becomes `ModelViewSet`. The project's own
 * classes are not in the result. A class whose base resolves to itself gives nothing there, which
 * keeps this from running forever.
 */
const basesOf = (tracer: Tracing, { code, module }: { code: TypeCode; module: Module }): string[] =>
  code.bases.flatMap((type) => {
    const meaning = tracer.meanings.of({ type, module })
    if (meaning.is === 'defined') return meaning.code === code ? [] : basesOf(tracer, meaning)
    return meaning.is === 'foreign' ? [meaning.name.split('.').at(-1)!] : []
  })

const methodNamed = (tracer: Tracing, view: View, name: string): Located<'function'> | undefined =>
  allMethods(tracer, view).find((one) => one.code.name === name)

/** `@api_view(['GET'])`, `@require_POST`, `@require_http_methods(['GET', 'PUT'])`; others take all. */
function methodsOfFunction(tracer: Tracing, { code, scope }: Located<'function'>): string[] {
  for (const { name, args } of code.marks) {
    const only = /(?:^|\.)require_(GET|POST|safe)$/.exec(name)?.[1]
    if (only) return [only === 'safe' ? 'GET' : only]
    if (!/(?:^|\.)(?:api_view|require_http_methods)$/.test(name)) continue
    const said = args[0] && tracer.evaluate(args[0].value, scope.module.scope)
    const methods = itemsOf(said).flatMap((one) => plainTextOf(one) ?? [])
    return methods.length > 0 ? methods : ['GET']
  }
  return ['*']
}

/** The actions of a set of views by their methods: `UserViewSet.as_view({'get': 'list'})`. */
const chosen = 'django.chosen'

interface Opened {
  view: Value
  around: string[]
  actions?: Value | undefined
}

/** `login_required(UserView.as_view())`: the view, and the names of what was put around it. */
function opened(given: Value): Opened {
  // Looks for the view among the arguments and goes inwards until nothing more is wrapped. For
  // `login_required(UserView.as_view({'get': 'list'}))` it meets `login_required` first, then the
  // value marked `chosen`, then the class. The result is the class, `around` with the one
  // decorator, and the actions. Decorators stand in `around` from the outermost to the innermost.
  const inner =
    given.is === 'outside' ? given.args?.find(({ is }) => /^(?:type|function|outside)$/.test(is)) : undefined
  if (!inner || given.is !== 'outside') return { view: given, around: [] }
  const { view, around, actions } = opened(inner)
  if (given.path === chosen) return { view, around, actions: given.data as Value }
  return { view, around: [given.path.replace('()', ''), ...around], actions }
}

function addView(
  tracer: Tracing,
  router: Router,
  path: string,
  given: Value,
  line: number,
  module: Module,
  only?: string,
): void {
  const { view, around, actions } = opened(given)
  // All routes of this view go through here, so that `http_method_names` and the decorators around
  // it hold for each of them. A decorator known only by its name leaves a gap in the contract,
  // even if the view itself says who may ask.
  const add = (method: string, handler: Value, follow: (reading: Reading) => void) => {
    if (!isAllowed(tracer, view, method)) return
    const read = (reading: Reading) => {
      if (around.some((name) => demandsSomebody.test(name))) reading.contract.gaps.add('auth-unknown')
      follow(reading)
    }
    router.add({ is: 'route', route: { method, path, module, line, handlers: [handler], read } })
  }
  const addPages = (name: string) => {
    for (const method of usual(pageMethods, name) ?? []) {
      if (own.has(method)) continue
      add(method, view, (reading) => {
        readPermissions(reading, undefined, view.is === 'type' ? view : undefined)
        reading.contract.reply({ schema: { type: 'string' }, mediaType: 'text/html' })
      })
    }
  }
  // The methods that the class answers with code of its own. They are noted before its bases are
  // looked at, so that a ready-made answer does not add the same method twice. `addPages` reads
  // this set, so it has to be made before the first call of that.
  const own = new Set<string>()
  if (view.is === 'function') {
    for (const method of only ? [only] : methodsOfFunction(tracer, view)) {
      add(method, view, (reading) => {
        readPermissions(reading, view.code, undefined)
        followView(reading)
      })
    }
  }
  // Only the last part of the name counts, so these are found from whichever module they were
  // imported. They are added for POST alone.
  const foreign = view.is === 'outside' ? signInViews[view.path.split('.').at(-1)!] : undefined
  if (foreign) add('POST', view, foreign)
  else if (view.is === 'outside') {
    // Three cases in turn: a value that lists its own methods in `data`, a page of the framework,
    // and a view of some package. A value of the last kind that has other `data` gets no route.
    // Where there is no code to look into, who may ask stays a gap.
    const said = view.path === answering ? [view.data as string] : undefined
    // `TemplateView.as_view(template_name='about.html')`
    if (!said && usual(pageMethods, view.path)) addPages(view.path)
    else
      for (const method of said ?? (view.data === undefined ? methodsOfForeign(view.path) : []))
        add(method, view, ({ contract }) => contract.gaps.add('auth-unknown'))
  }
  if (view.is !== 'type') return
  // With `{'get': 'list', 'post': 'archive'}`, `list` is read as a usual action even if the class
  // overrides it, and `archive` as a plain method of the class. The chosen actions are all that
  // this address answers, hence the `return` before the class's own verbs.
  if (actions) {
    for (const [method, action] of membersOf(actions)) {
      const name = plainTextOf(action) ?? ''
      const own = methodNamed(tracer, view, name)
      const read = (reading: Reading) =>
        own && !Object.hasOwn(actionMethods, name)
          ? readOwn(reading, view, own)
          : readAction(reading, view, name, own)
      add(method.toUpperCase(), own ?? view, read)
    }
    return
  }
  for (const name of verbs) {
    const method = methodNamed(tracer, view, name)
    if (!method) continue
    own.add(name.toUpperCase())
    add(name.toUpperCase(), method, (reading) => readOwn(reading, view, method))
  }
  // A `ListCreateAPIView` with a `get` of its own gets only POST from the table, with the action
  // `create`.
  for (const base of basesOf(tracer, view)) {
    for (const [method, action] of usual(ready, base) ?? []) {
      if (!own.has(method)) add(method, view, (reading) => readAction(reading, view, action))
    }
    addPages(base)
  }
}

function readOwn(reading: Reading, view: View, method: Located<'function'>): void {
  readPermissions(reading, method.code, view)
  followView(reading, view)
}

/** `@action(detail=True)`, whatever this file calls it. */
function addsAction(tracer: Tracing, name: string, module: Module): boolean {
  const meant = tracer.names.find(module, name, 'value')
  return /(?:^|\.)(?:action|(?:detail|list)_route)$/.test(meant?.is === 'outside' ? meant.path : name)
}

function addViewSets(tracer: Tracing, router: Router, before: string, { entries, end }: ViewSets): void {
  for (const { prefix, views, line, module } of entries) {
    const view = oneOf(views)
    // A set of views that comes from a package has no code to read. It gets the usual routes that
    // its name promises, with `<id>` for the key, and a gap for who may ask.
    const foreign = view.is === 'outside' ? usual(actions, view.path) : undefined
    if (foreign) {
      const read = ({ contract }: Reading) => contract.gaps.add('auth-unknown')
      for (const [method, isDetail] of foreign.flatMap((name) => [actionMethods[name]!])) {
        const path = `${joinPaths(before, prefix)}${isDetail ? '/<id>' : ''}${end}`
        router.add({ is: 'route', route: { method, path, module, line, handlers: [view], read } })
      }
      continue
    }
    if (view.is !== 'type') {
      lostViewSets(tracer).set(module.path, line)
      continue
    }
    // The name in the address comes before the name of the field. Without either it is `pk`, which
    // the path shows as `<id>`; with `lookup_field = 'slug'` it is `<slug>`.
    const lookup =
      plainTextOf(attribute(tracer, view, 'lookup_url_kwarg') ?? attribute(tracer, view, 'lookup_field')) ??
      'pk'
    const start = joinPaths(before, prefix)
    const detail = `${start}/<${lookup === 'pk' ? 'id' : lookup}>`
    const add = (method: string, path: string, handler: Value, follow: (reading: Reading) => void) => {
      if (!isAllowed(tracer, view, method)) return
      router.add({
        is: 'route',
        route: { method, path: `${path}${end}`, module, line, handlers: [handler], read: follow },
      })
    }
    // What the bases bring along, put together: `ListModelMixin` and `CreateModelMixin` give
    // `list` and `create`. An action gets a route if it is among these or if the class defines it,
    // and then its own code is the handler.
    const inherited = new Set(basesOf(tracer, view).flatMap((base) => usual(actions, base) ?? []))
    for (const [name, [method, isDetail]] of Object.entries(actionMethods)) {
      const own = methodNamed(tracer, view, name)
      if (!own && !inherited.has(name)) continue
      add(method, isDetail ? detail : start, own ?? view, (reading) => readAction(reading, view, name, own))
    }
    for (const method of allMethods(tracer, view)) {
      const { code } = method
      const mark = code.marks.find(({ name }) => addsAction(tracer, name, method.scope.module))
      if (!mark) continue
      const said = new Map(mark.args.map((one) => [one.name, tracer.evaluate(one.value, view.module.scope)]))
      const methods = itemsOf(said.get('methods')).flatMap((one) => plainTextOf(one) ?? [])
      const name = plainTextOf(said.get('url_path')) ?? code.name
      const isDetail = isTrue(said.get('detail')) || mark.name.endsWith('detail_route')
      const path = `${isDetail ? detail : start}/${name}`
      for (const one of methods.length > 0 ? methods : ['get']) {
        add(one.toUpperCase(), path, method, (reading) => readOwn(reading, view, method))
      }
      // `@password.mapping.delete` adds a method to the action of that name.
      for (const other of allMethods(tracer, view)) {
        // The name has three parts, the action, `mapping` and the verb, and the first has to be
        // the action at hand. The method is added at the same path, with its own code and its own
        // permissions.
        for (const { name: said } of other.code.marks) {
          const [owner, , verb] = said.split('.')
          if (owner !== code.name || !said.startsWith(`${owner}.mapping.`) || !verb) continue
          add(verb.toUpperCase(), path, other, (reading) => readOwn(reading, view, other))
        }
      }
    }
  }
}

/**
 * Gives what `as_view` takes: an `archive` for POST becomes `{'post': 'archive'}`. The methods are
 * in lower case and the value is the name of the function. A function that is no action has no
 * mapping.
 */
function mappingOf(tracer: Tracing, { code, scope }: Located<'function'>): Value | undefined {
  const mark = code.marks.find(({ name }) => addsAction(tracer, name, scope.module))
  if (!mark) return undefined
  const said = mark.args.find(({ name }) => name === 'methods')?.value
  const methods = itemsOf(said && tracer.evaluate(said, scope)).flatMap((one) => plainTextOf(one) ?? [])
  return object((methods.length > 0 ? methods : ['get']).map((one) => [one.toLowerCase(), sure(code.name)]))
}

/** `http_method_names = ['get', 'head']` refuses all others. */
function isAllowed(tracer: Tracing, view: Value, method: string): boolean {
  // A list that is missing, empty or unreadable allows every method, and only a class can have
  // one. `*` stands for all methods and passes in any case.
  const said = view.is === 'type' ? itemsOf(attribute(tracer, view, 'http_method_names')) : []
  const names = said.flatMap((one) => plainTextOf(one) ?? [])
  return method === '*' || names.length === 0 || names.includes(method.toLowerCase())
}

/** What a view says of itself, or one that it builds on. */
function attribute(tracer: Tracing, view: View, name: string): Value | undefined {
  // A foreign value that still hangs on another through `self` counts as not set. The callers
  // depend on that: their `??` goes on to the settings or to a default only when this is
  // undefined.
  const value = tracer.member(view, name, view.module)
  return value.is === 'outside' && value.self ? undefined : value
}

/**
 * The entry has to be in `found` before any view is read, as the cast does not check it.
 */
const schemasOf = ({ tracer }: Pick<Reading, 'tracer'>) => tracer.found.get('schemas') as Schemas

function serializerOf(reading: Reading, view: View, action: string): JsonObject {
  const { tracer } = reading
  const marked = view.code.methods
    .find(({ name }) => name === action)
    ?.marks.find(({ name }) => name === 'action')
  const own = marked?.args.find(({ name }) => name === 'serializer_class')?.value
  // The closest statement wins: the `serializer_class` of the action's decorator, then what
  // `get_serializer_class` returns for this action, then that of the class. Without any of them
  // the schema is empty, which says nothing about the type.
  const said =
    (own && tracer.evaluate(own, view.module.scope)) ??
    chosenSerializer(reading, view, action) ??
    attribute(tracer, view, 'serializer_class')
  return said ? schemasOf(reading).ofValue(said) : {}
}

/** A view may choose by what is asked of it: `if self.action == 'list'`. */
function chosenSerializer({ tracer, contract }: Reading, view: View, action: string): Value | undefined {
  // The method is called with a `self` that knows its `action` and `request.method`, so a
  // condition on either of them can be decided. The object also carries the type of the view, for
  // whatever else the method asks of it.
  const method = methodNamed(tracer, view, 'get_serializer_class')
  return method && tracer.call({ ...method, self: viewAt(contract, view, action) }, [], view.module)
}

/** The view as it answers this. */
const viewAt = ({ method }: Contract, view: View, action: string): Located<'object'> => ({
  ...(object([
    ['action', sure(action)],
    ['request', object([['method', sure(method)]])],
  ]) as Located<'object'>),
  type: { type: { is: 'named', name: view.code.name, of: [] }, module: view.module },
})

/** So may its rules for who may ask; what nobody can tell is one of many. */
function rulesOf({ tracer, contract }: Reading, view: View, action: string): Value | undefined {
  const usual = attribute(tracer, view, 'permission_classes')
  const method = methodNamed(tracer, view, 'get_permissions')
  // `get_permissions` stands above the attribute. It returns instances, `[IsAdminUser()]`, which
  // are turned back into classes so that both ways look alike to `readPermissions`. If its choice
  // cannot be told, the attribute is used after all, along with a gap.
  if (!method) return usual
  const chosen = chosenRules(tracer, { ...method, self: viewAt(contract, view, action) })
  if (!chosen) contract.gaps.add('auth-unknown')
  return chosen ? list(itemsOf(chosen).map((rule) => typeOf(tracer, oneOf(rule)))) : usual
}

function readAction(reading: Reading, view: View, action: string, own?: Located<'function'>): void {
  const { contract } = reading
  readPermissions(reading, own?.code, view, action)
  const schema = serializerOf(reading, view, action)
  noteKey(reading, schemasOf(reading).resolved(schema))
  // The code of an overriding method is followed before the usual is filled in, so what it says
  // wins: `??=` below keeps a schema that the body has by then, and a reply found here stops the
  // usual one from being added.
  if (own) followView(reading, view)
  contract.isFollowed = true
  if (/^(?:create|update|partial_update)$/.test(action)) {
    // A PATCH may leave out fields, so it gets the partial form of the schema.
    contract.bodyAs('application/json').schema ??=
      action === 'partial_update' ? schemasOf(reading).partial(schema) : schema
  }
  // One reply of the 2xx kind is enough to leave the usual answer out. For a `list` with such code
  // this also skips the filters and the pages.
  if (contract.replies.some(({ status }) => status.startsWith('2'))) return
  if (action === 'destroy') contract.reply({ status: '204' })
  else if (action === 'list') {
    noteFilters(reading, view, schema)
    contract.reply({ status: '200', schema: paged(reading, view, { type: 'array', items: schema }) })
  } else contract.reply({ status: action === 'create' ? '201' : '200', schema })
}

/** `filterset_fields = ['status']`, and the words that search and order. */
function noteFilters({ tracer, contract }: Reading, view: View, schema: JsonObject): void {
  // The view's own backends replace those of the settings, they are not added to them.
  const said =
    attribute(tracer, view, 'filter_backends') ?? membersOf(settingsOf(tracer)).get('DEFAULT_FILTER_BACKENDS')
  const backends = namesIn(said).join()
  const schemas = tracer.found.get('schemas') as Schemas
  // The types of the filters come from the model behind `queryset` if that can be read, because a
  // filter may be on a field that the serializer does not show. Otherwise the schema of the
  // serializer has to do.
  const [thing] = itemsOf(attribute(tracer, view, 'queryset'))
  const { properties } = schemas.resolved(thing ? schemas.ofValue(thing) : schema)
  if (/DjangoFilterBackend/.test(backends)) {
    const fields = attribute(tracer, view, 'filterset_fields')
    // In `filterset_fields = {'price': ['lt', 'gt']}` the keys are the fields; the comparisons are
    // not read. In a list the items are.
    const names = fields?.is === 'object' ? [...fields.members.keys()] : namesIn(fields)
    for (const name of names) {
      // `readOnly` and `maxLength` describe the field as part of a thing and not a value to filter
      // by, so they are dropped. A field of unknown type is taken as text.
      const { readOnly: _, maxLength: __, ...known } = recordOf(recordOf(properties)[name])
      contract.query.get(name).schema = known.type === undefined ? { type: 'string' } : known
    }
  }
  if (/SearchFilter/.test(backends)) contract.query.get('search').schema = { type: 'string' }
  if (/OrderingFilter/.test(backends)) contract.query.get('ordering').schema = { type: 'string' }
}

/** The variable of the path is the key of the thing, of the type that it has there. */
function noteKey({ contract, route }: Reading, schema: JsonObject): void {
  // For `users/<int:id>` the name is `id`, and a `pk` is looked up as `id`, too. `readOnly` is
  // dropped, since here the caller sends the key. If the schema does not have the property, the
  // variable is left as it was.
  const name = /<(?:\w+:)?(\w+)>/.exec(route.path)?.[1]
  const { readOnly: _, ...key } = recordOf(recordOf(schema.properties)[name === 'pk' ? 'id' : (name ?? '')])
  if (name && Object.keys(key).length > 0) contract.path.get(name).schema = key
}

/** Long lists come in pages where the settings say so. */
function paged({ tracer, contract }: Reading, view: View, schema: JsonObject): JsonObject {
  const own = attribute(tracer, view, 'pagination_class')
  // A class of the project is judged by its first foreign base, any other value by its name. The
  // settings are asked only if the view has no `pagination_class`, so one that yields no name
  // means no pages.
  const how = own
    ? (own.is === 'type' ? basesOf(tracer, own) : namesIn(list([own]))).at(0)
    : plainTextOf(membersOf(settingsOf(tracer)).get('DEFAULT_PAGINATION_CLASS'))
  if (!how) return schema
  // Everything that is not counted by pages is taken to have `limit` and `offset`.
  const isPage = how.endsWith('PageNumberPagination')
  for (const name of isPage ? ['page'] : ['limit', 'offset'])
    contract.query.get(name).schema = { type: 'integer' }
  const link = { type: ['string', 'null'], format: 'uri' }
  return {
    type: 'object',
    properties: { count: { type: 'integer' }, next: link, previous: link, results: schema },
    required: ['count', 'results'],
  }
}

const settingsOf = (tracer: Tracing): Value | undefined => settingNamed(tracer, 'REST_FRAMEWORK')

/**
 * Gives one text for each item. An item that may be several things gets their names joined by `&`,
 * `IsAdmin&IsOwner`, by which `readPermissions` sees that the rule is not certain. An item without
 * a name gives an empty text, so the places still match those of the list.
 */
const namesIn = (value: Value | undefined): string[] =>
  itemsOf(value).map((one) => allOf(one).map(nameOf).join('&'))

/**
 * A foreign thing gives its whole path and a class of the project only its bare name, so tests on
 * these names have to allow for both.
 */
const nameOf = (one: Value): string =>
  one.is === 'outside' ? one.path : one.is === 'type' ? one.code.name : (textOf(one) ?? '')

/** Whether a decorator that stands around many views wants people to have signed in. */
const turnsAway = (tracer: Tracing, one: Value): boolean =>
  one.is === 'function'
    ? demandsSomebody.test(one.code.name) || signInOf(tracer, one) !== undefined
    : demandsSomebody.test(nameOf(one))

/** `MIDDLEWARE = ['….LoginRequiredMiddleware']` stands before all views. */
function isClosed({ found, program }: Tracing): boolean {
  // The answer is kept for the whole trace, and since `false` is an answer as well, the test is
  // for `undefined`.
  const known = found.get('django closed') as boolean | undefined
  if (known !== undefined) return known
  // Takes `settings.py` as well as files in a folder of that name, such as
  // `config/settings/base.py`. A line with a `#` before the name does not count.
  const paths = program.paths.filter((path) => /(?:^|\/)settings\b[\w./-]*\.py$/.test(path))
  const closes = paths.some((path) =>
    /^[^#\n]*LoginRequired\w*Middleware/m.test(program.excerpt(path, 1, 10_000)),
  )
  found.set('django closed', closes)
  return closes
}

/**
 * Settles who may ask. A decorator for pages comes first, then a way to sign in of the program's
 * own, and each of them ends the matter. After that the rules of the REST framework decide whether
 * somebody has to sign in, and the authentication classes decide how. What stays uncertain on the
 * way becomes the gap `auth-unknown`.
 */
function readPermissions(
  reading: Reading,
  code: FunctionCode | undefined,
  view: View | undefined,
  action = code?.name ?? '',
): void {
  const { contract, tracer, route, guards } = reading
  if (guards.some((one) => turnsAway(tracer, one))) contract.gaps.add('auth-unknown')
  // `@action(permission_classes=[IsAdminUser])` says it for one alone.
  const mark = code?.marks
    .flatMap(({ name, args }) =>
      name === 'permission_classes' ? args : args.filter((one) => one.name === 'permission_classes'),
    )
    .at(0)?.value
  const settings = membersOf(settingsOf(tracer))
  const handler = oneOf(route.handlers[0])
  // The names in a decorator mean what they mean where the view is written, so its module comes
  // before that of the list of paths.
  const module = view?.module ?? (handler.is === 'function' ? handler.scope.module : route.module)
  // A decorator on the function replaces the rules of the class, which are then not looked at.
  const said = mark ? tracer.evaluate(mark, module.scope) : view && rulesOf(reading, view, action)
  // What Django itself puts above a view, or above all of a class, asks for whoever has signed in on a page.
  const above = [...(code?.marks ?? []), ...(view ? marksAbove(tracer, view) : [])]
  if (
    above.some(({ name, args }) => asksOnPage.test(isForMethods.test(name) ? JSON.stringify(args) : name))
  ) {
    askForSession(contract)
    return
  }
  const own = signInOfView(tracer, module, code, view)
  if (own) {
    contract.signedInBy(own)
    return
  }
  // This does not end the matter: the rules below still count, but they may not be all that is
  // asked.
  if (looksFirst(tracer, module, code, view)) contract.gaps.add('auth-unknown')
  const isRest = isOfFramework(tracer, code, view)
  // Only views of the REST framework heed the default of the settings; a plain view of Django
  // without rules has none.
  const rules = said ?? (isRest ? settings.get('DEFAULT_PERMISSION_CLASSES') : undefined)
  const names = namesIn(rules)
  const permissions = names.join()
  // Without any rule the middleware may still want a sign-in, unless the function is marked as
  // exempt from it.
  if (!permissions && !code?.marks.some(({ name }) => name === 'login_not_required') && isClosed(tracer))
    contract.gaps.add('auth-unknown')
  if (view && basesOf(tracer, view).some((name) => /^(?:Access|UserPassesTest)Mixin$/.test(name)))
    contract.gaps.add('auth-unknown')
  // One of several rules that are joined is not all that is asked.
  const isJoined = permissions.includes('&') || (names.length > 0 && !permissions)
  // All of them have to let somebody in.
  const letting = itemsOf(rules).map((rule, index) => {
    const name = names[index]!
    // `IsAuthenticatedOrReadOnly` opens a GET but not a POST. A name is believed only if the rule
    // has no check of its own; otherwise `letsStrangersIn` looks at the rule and may find that it
    // lets in some.
    const opens =
      /AllowAny/.test(name) || (contract.method === 'GET' && /(?:Or(?:Anon)?|^)ReadOnly$/.test(name))
    if (opens && !asksItself(tracer, oneOf(rule))) return 'all'
    return letsStrangersIn(tracer, oneOf(rule), contract.method, route.path.includes('<'))
  })
  // A rule that lets in only some does not close the route here, but it leaves a gap in the next
  // line. `permissions` is also empty when no rule has a readable name; `isJoined` covers that
  // case.
  const isOpen = !permissions || letting.every(Boolean)
  if (isJoined || letting.includes('some')) contract.gaps.add('auth-unknown')
  // `permission_classes = []` says it, too.
  const isNobody = oneOf(said).is === 'list' && letting.length === 0
  const asking = authenticationOf(tracer, module, code, view)
  const ways = itemsOf(asking)
    .flatMap(allOf)
    .map((one) => classNamed(tracer, one, module))
  // An authentication class can turn away strangers by itself, before any rule is asked. Then even
  // `AllowAny` does not make the route open, and if this cannot be told for one of the classes, a
  // gap is noted.
  const meeting = isRest ? ways.map((one) => meetsStrangers(tracer, one)) : []
  const isRefused = meeting.includes('refuses')
  if (isOpen && !isRefused && (meeting.includes(undefined) || (isRest && asking && !isListed(asking))))
    contract.gaps.add('auth-unknown')
  // Open has to be said by somebody: by rules that all let strangers in, or by an empty list. A
  // view without any rules is not called open, though nothing is demanded for it either.
  contract.isOpen = isOpen && !isRefused && (letting.length > 0 || isNobody)
  // With rules that are joined or unreadable, no way of signing in is claimed; the gap from above
  // has to do.
  if ((isOpen && !isRefused) || isJoined) return
  const how = namesIn(asking).join()
  // The names of all classes are searched as one text and the first match decides, so a view with
  // both JWT and sessions is given as `bearerAuth` alone.
  if (/JWT|Bearer|OAuth2/.test(how)) contract.signedIn('bearerAuth')
  else if (/TokenAuthentication/.test(how)) {
    // This class expects the word `Token` before the key and not `Bearer`, so it is described as a
    // plain header.
    contract.security.set('tokenAuth', {
      scheme: { type: 'apiKey', in: 'header', name: 'Authorization' },
      scopes: [],
    })
  } else if (/Basic/.test(how)) contract.signedIn('basicAuth')
  else if (/Session/.test(how)) askForSession(contract)
  else {
    // None of the names is a known one, so the code of the classes is asked; the first that tells
    // how it signs people in is taken.
    const own = ways.flatMap((one) => signInOfClass(tracer, one) ?? [])[0]
    if (own) contract.signedInBy(own)
    else contract.gaps.add('auth-unknown')
  }
}

/** A rule of the program's own, whatever it is called, may ask for more than its name says. */
const asksItself = (tracer: Tracing, rule: Value): boolean =>
  rule.is === 'type' &&
  (methodNamed(tracer, rule, 'has_permission') !== undefined ||
    basesOf(tracer, rule).some((name) => /IsAuthenticated$|IsAdminUser$|ModelPermissions$/.test(name)))

const isListed = (value: Value) => allOf(value).every((one) => one.is === 'list')

/** The ways of signing in that a view knows: its own, or those of the settings. */
function authenticationOf(
  tracer: Tracing,
  module: Module,
  code: FunctionCode | undefined,
  view: View | undefined,
): Value | undefined {
  const said = code?.marks
    .flatMap(({ name, args }) =>
      name === 'authentication_classes' ? args : args.filter((one) => one.name === 'authentication_classes'),
    )
    .at(0)?.value
  // The nearest list stands alone: that of the function hides that of the class, and that one the
  // settings. Nothing is merged.
  return said
    ? tracer.evaluate(said, module.scope)
    : ((view && attribute(tracer, view, 'authentication_classes')) ??
        membersOf(settingsOf(tracer)).get('DEFAULT_AUTHENTICATION_CLASSES'))
}

/** What decorators of the program's own want, what stands above all of a class, or what that does first. */
function signInOfView(
  tracer: Tracing,
  module: Module,
  code: FunctionCode | undefined,
  view: View | undefined,
): SignIn | undefined {
  const cookie = 'sessionid'
  // `class Orders(LoginRequiredMixin, ListView)`
  if (view && basesOf(tracer, view).some((name) => /^(?:Login|Permission)RequiredMixin$/.test(name)))
    return signInWithCookie(cookie)
  // `dispatch` runs before the method for the verb, so a sign-in that it demands holds for all of
  // them. It is asked only if the decorators say nothing.
  const first = view && methodNamed(tracer, view, 'dispatch')
  return (
    signInOfMarks(tracer, code?.marks ?? [], module, cookie) ?? (first && signInOf(tracer, first, cookie))
  )
}

/** Views of Django itself know nothing of the rules for all others, and those that hand out tokens ask nobody. */
function isOfFramework(tracer: Tracing, code: FunctionCode | undefined, view: View | undefined): boolean {
  if (!view) return Boolean(code?.marks.some(({ name }) => /(?:^|\.)api_view$/.test(name)))
  const bases = basesOf(tracer, view)
  return !bases.some((name) => name === 'View' || Object.hasOwn(pageMethods, name) || handsOut.test(name))
}
const handsOut = /^Token(?:Obtain|Refresh|Verify|View)\w*$/

/** What a view does with a request before it reaches its method. */
const first =
  /^(?:dispatch|initial|initialize_request|check_permissions|perform_authentication|test_func|get_queryset|filter_queryset)$/

/** Whether the program looks at who asks in a way of its own, which may refuse people whatever else they may. */
function looksFirst(
  tracer: Tracing,
  module: Module,
  code: FunctionCode | undefined,
  view: View | undefined,
): boolean {
  // What `method_decorator` is handed is a value to be evaluated, other decorators are judged by
  // their names, so the two are kept apart. Those of the REST framework are left out, as their
  // rules are read elsewhere. Of the decorators above a class only `method_decorator` is looked
  // at.
  const ofMethods = view ? marksAbove(tracer, view).filter(({ name }) => isForMethods.test(name)) : []
  const named = (code?.marks ?? []).filter(({ name }) => !isForMethods.test(name) && !isOfRest.test(name))
  const put = [...ofMethods, ...(code?.marks ?? []).filter(({ name }) => isForMethods.test(name))]
  return (
    marksRefuse(tracer, named, module) ||
    put.some(({ args }) => args[0] && mayRefuse(tracer, tracer.evaluate(args[0].value, module.scope))) ||
    Boolean(view && classRefuses(tracer, view, first))
  )
}

/** Read for what they say: `@permission_classes([AllowAny])` */
const isOfRest = /(?:^|\.)(?:(?:permission|authentication)_classes|api_view|action|require_\w+)$/
const asksOnPage = /(?:^|[."])(?:(?:login|permission|staff_member)_required|user_passes_test)(?:$|")/
/** `@method_decorator(login_required, name='dispatch')` */
const isForMethods = /(?:^|\.)method_decorator$/

/** Those of a class, and of the classes of the project that it builds on. */
function marksAbove(tracer: Tracing, { code, module }: { code: TypeCode; module: Module }): readonly Mark[] {
  // A base that resolves to the class itself is skipped, or this would not end. Foreign bases have
  // no decorators that could be read.
  const inner = code.bases.flatMap((type) => {
    const meaning = tracer.meanings.of({ type, module })
    return meaning.is === 'defined' && meaning.code !== code ? marksAbove(tracer, meaning) : []
  })
  return [...code.marks, ...inner]
}

const askForSession = ({ security }: Contract): void => {
  security.set('cookieAuth', { scheme: { type: 'apiKey', in: 'cookie', name: 'sessionid' }, scopes: [] })
}

function followView(reading: Reading, view?: View): void {
  const { contract, route } = reading
  const handler = oneOf(route.handlers[0])
  const names = handler.is === 'function' ? handler.code.parameters.map(({ name }) => name) : []
  // A first parameter called `request` gets the request; the others are variables of the path by
  // their names. For `detail(request, pk)` the handler is called with the request and the `pk` of
  // the address.
  const start = names[0] === 'request' ? 1 : 0
  const answer = answerWith(contract)
  const action = handler.is === 'function' ? handler.code.name : ''
  // Has to be there before the handlers are followed, because `get_serializer` takes its schema
  // from this entry.
  if (view) reading.tracer.found.set('django view', serializerOf(reading, view, action))
  followHandlers(
    reading,
    () => [
      ...(start ? [outside('django.Request')] : []),
      ...names.slice(start).map((name): Value => ({ is: 'input', input: contract.path.get(name) })),
    ],
    (value) => {
      // A response that was made on purpose carries its own status and media type; any other value
      // that the view returns goes to the general answer.
      const response = responseIn(value)
      if (response) contract.reply(response)
      else answer(value)
    },
  )
  replyToErrors(reading)
}

const response =
  (usual?: string): Native =>
  ({ args, named }) => {
    const value = args[0] ?? named.get('data')
    const status = statusOf(named.get('status') ?? args[1]) ?? usual
    // `Response(status=204)`, a `None` and a call without data give a reply without a body, and so
    // without a media type. An unknown status is left out and not guessed.
    const isNothing = !value || (value.is === 'constant' && value.value === null) || status === '204'
    return outside('response', {
      data: {
        ...(!isNothing && { value, mediaType: 'application/json' }),
        ...(status && { status }),
      } satisfies MadeResponse,
    })
  }

/**
 * `HttpResponseForbidden('No')` gives 403 with its text as HTML. A `status` that is passed counts
 * more than the one that belongs to the name.
 */
const page =
  (usual: string): Native =>
  ({ args, named }) =>
    outside('response', {
      data: {
        ...(args[0] && { value: args[0], mediaType: 'text/html' }),
        status: statusOf(named.get('status')) ?? usual,
      } satisfies MadeResponse,
    })

/** `HttpResponseForbidden()` says its status by its name. */
const pages = {
  '': '200',
  BadRequest: '400',
  Forbidden: '403',
  NotFound: '404',
  Gone: '410',
  ServerError: '500',
}

/** All applications of a project, each as its `apps.py` describes it. */
const installed: Native = ({ tracer, module }) =>
  list(
    tracer.program.paths.flatMap((path) => {
      const home = path.endsWith('apps.py') ? tracer.program.module(path) : undefined
      if (home) tracer.run(home)
      // The file is run first, then each class in it that builds on `AppConfig` and sets a `name`
      // is called, which gives one object for each application.
      return [...(home?.types.values() ?? [])].flatMap((type) =>
        basesOf(tracer, type).includes('AppConfig') && type.code.fields.some(({ name }) => name === 'name')
          ? tracer.call(type, [], module)
          : [],
      )
    }),
  )

/** `UserView().as_view()` says no more than `UserView.as_view()`. */
function typeOf(tracer: Tracing, value: Value): Value {
  // Turns an object or an instance into the class that it was made from, with no statics yet. What
  // has no class in the project comes back unchanged.
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  return meaning?.is === 'defined'
    ? { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
    : value
}

const body = (_: Value, { contract }: { contract: Contract }): Value => ({
  is: 'input',
  input: contract.bodyAs('application/json'),
})
const part =
  (name: 'query' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract[name] })

/** `registry.register(…)`, `@register_view()` at the beginning of a line */
const registers = /^(?:registry\.register|@register_\w+)\(/m

/** All applications are loaded before any address is: what their files have put into lists is there by then. */
function loadRegistering(tracer: Tracing): void {
  const { program } = tracer
  for (const path of program.paths) {
    // Tests and migrations are left out, as they are no part of what answers requests.
    if (!path.endsWith('.py') || /(?:^|\/)(?:tests?|migrations)\//.test(path)) continue
    // The text is searched first, so that only files that register something at the beginning of a
    // line are loaded and run.
    const module = registers.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)) && program.module(path)
    if (module) tracer.run(module)
  }
}

/**
 * Where two of the tables that are spread here have the same key, the later one wins.
 */
export const djangoRest: Framework = {
  style,
  prepare: loadRegistering,
  uses: /\burlpatterns\b|^\s*(?:from|import)\s+(?:rest_framework|ninja|ninja_extra)\b/m,
  readAll,
  derived: djangoData.derived!,
  calls: {
    ...djangoData.calls,
    ...urlCalls,
    ...ninjaCalls,
    'any.as_view': ({ tracer, self, args, named }) => {
      // Without actions the class itself is the result, and other arguments are not kept. With
      // them it is wrapped, and `opened` takes the two apart again.
      const view = self && typeOf(tracer, self)
      const actions = args[0] ?? named.get('actions')
      return view && actions?.is === 'object'
        ? outside(chosen, { args: [view], data: actions })
        : (view ?? unknown)
    },
    'rest_framework.permissions.SAFE_METHODS.has': ({ args }) => contains(safeMethods, args[0]),
    ...each('rest_framework.response.Response', response()),
    ...each('django.http.JsonResponse', response()),
    ...Object.fromEntries(
      Object.entries(pages).map(([name, status]) => [`django.http.HttpResponse${name}`, page(status)]),
    ),
    'django.apps.apps.get_app_configs': installed,
    // What it is handed is a test, and no view.
    'django.contrib.auth.decorators.user_passes_test': ({ args }) =>
      outside('django.contrib.auth.decorators.user_passes_test()', { data: args }),
    ...each(
      'django.utils.translation.gettext_lazy django.utils.translation.gettext',
      (({ args }) => args[0]) as Native,
    ),
    'django.shortcuts.render': () =>
      outside('response', { data: { value: shaped({ type: 'string' }), mediaType: 'text/html' } }),
    'django.shortcuts.get_object_or_404': ({ tracer, args }) => {
      // The 404 is noted as soon as the call is met, whatever becomes of the result. A model as
      // first argument gives an instance of it, so its fields are known further on; anything else
      // is unknown.
      tracer.contract.replies.push({ status: '404' })
      const one = oneOf(args[0])
      return one.is === 'type'
        ? {
            is: 'instance',
            typed: { type: { is: 'named', name: one.code.name, of: [] }, module: one.module },
          }
        : unknown
    },
    // The one that the view names.
    get_serializer: ({ tracer, named }) => {
      // The schema is the one that `followView` left for the view. In
      // `get_serializer(data=request.data)` the input takes it on as well, which is how the body
      // gets its type. With `many=True` only the result becomes a list of it.
      const schema = recordOf(tracer.found.get('django view'))
      const data = oneOf(named.get('data'))
      if (data.is === 'input') data.input.schema = schema
      const whole = isTrue(named.get('many')) ? { type: 'array', items: schema } : schema
      return shapeValue('django.serializer', new Shape(whole))
    },
    ...each('django.serializer.is_valid django.serializer.save', ({ self }: Call) => self),
  },
  members: {
    ...djangoData.members,
    // Lists are put together: `router.urls + others.urls`.
    'django.router.urls': (self) => list([self]),
    // `CompanyViewSet.archive.mapping`: an action and its methods
    'function.mapping': (self, tracer) => (self.is === 'function' ? mappingOf(tracer, self) : undefined),
    'django.conf.settings.*': (_, tracer, name) => settingNamed(tracer, name),
    ...methodsOf(['django.Request', 'self.request'], {
      data: body,
      ...each('query_params GET', part('query')),
      headers: part('header'),
      // Django keeps headers here under names of another form, such as `HTTP_ACCEPT`, so this is
      // an input apart from `headers`.
      META: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.environment,
      }),
      COOKIES: part('cookie'),
      // Django fills `POST` from forms only, while `data` above stands for a JSON body.
      POST: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.bodyAs('application/x-www-form-urlencoded'),
      }),
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
    }),
    'django.serializer.data': (self) => Shape.in(self)?.value,
    'django.serializer.errors': () => ({ is: 'shaped', schema: { type: 'object' } }),
    'django.serializer.validated_data': (self) => Shape.in(self)?.value,
  },
}
