/*
 * Follows the plugins of a Fastify program and reads its routes into contracts. Registering calls
 * a plugin at once with an instance whose router hangs in the one around it, so the nesting of
 * routers mirrors that of plugins. A route is added with a `read` function that runs later: it
 * notes types and schema first, then follows hooks and handler, and at last settles which replies
 * count. What plugins bring, which of them share their surroundings, which are being loaded and
 * where tokens are looked for is kept per tracer; the natives depend on it.
 */
import { isRecord, type JsonObject, recordOf } from '../../../base/record'
import type { FunctionCode } from '../../code'
import { tokenPlaces, tokenWays } from '../../libraries/token-places'
import { schemaIn } from '../../libraries/written-schemas'
import type { Contract, Reply, SignIn } from '../../program/contract'
import { folderOf } from '../../program/links/paths'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { checked } from '../../program/shape'
import {
  allOf,
  isFalse,
  isTrue,
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  sure,
  type Typed,
  text,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { notePassed, personAsked } from '../../sign-in/anonymous-requests'
import { binary, each, isAnything } from '../../types/basics'
import { isEmpty } from '../../types/left-open'
import type { Schemas } from '../../types/schemas'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import type { Framework } from '../framework'
import { handlersIn } from '../handler-code'
import { colons } from '../path-styles'
import { keepPromises, noteErrorHandler } from '../replies'
import { type Entry, joinPaths, type Reading, Router, Routers, routerValue, routerWith } from '../routes'
import { errorNames, statusesOf, statusNamed, statusOf } from '../status'
import { signIn } from '../ways-to-sign-in'
import { fastifyRequest } from './anonymous/fastify-request'
import { followScript } from './anonymous/who-may-call'
import { tellMembers, typesOf } from './express-types'
import { noteHeaders, sendsFile } from './response-headers'
import { contractCalls } from './ts-rest'

const style = colons()
const instance = 'fastify.FastifyInstance'
const routerOf = routerWith(style)

/** `app.get<{ Body: NewUser }>('/users', …)`; the type of the query is given back. */
function noteTypes({ contract, tracer, route }: Reading, types: readonly Typed[]): Typed | undefined {
  // The type of the query isn't put into the contract like the others. It is given back, because
  // `tellMembers` may use it only after the handler was followed.
  let query: Typed | undefined
  const [said] = types
  const meaning = said && tracer.meanings.of(said)
  const fields =
    meaning?.is === 'form' && meaning.type.is === 'object'
      ? meaning.type.fields
      : meaning?.is === 'defined'
        ? meaning.code.fields
        : []
  // Names within the fields must be looked up where the type is written: for a type defined
  // elsewhere in its own module, else in that of the type argument or the route.
  const module = meaning?.is === 'defined' ? meaning.module : (said?.module ?? route.module)
  for (const { name, type } of fields) {
    if (!type) continue
    const typed = { type, module }
    if (name === 'Body') contract.bodyAs('application/json').typed = typed
    else if (name === 'Querystring') query = typed
    else if (name === 'Params') contract.path.typed = typed
    else if (name === 'Headers') contract.header.typed = typed
    else if (name === 'Reply') contract.replies.push({ status: '200', mediaType: 'application/json', typed })
  }
  return query
}

/**
 * Schemas that were added under a name become components. One that a route has itself stands in each place that it is
 * used in, where the name would be there several times.
 */
function withShared(value: unknown, schemas: Schemas): unknown {
  if (Array.isArray(value)) return value.map((one) => withShared(one, schemas))
  // What isn't an object, or allows anything, has no references to replace and is given back as it
  // is.
  if (!isRecord(value) || isAnything(value)) return value
  if (typeof value.$ref === 'string') {
    // `book#` and `book#/` both name the schema `book`. If it was added by `addSchema`, the
    // reference becomes `#/components/schemas/book`; otherwise it stays as written.
    const name = value.$ref.replace(/#\/?$/, '')
    return schemas.components.has(name) ? { $ref: `#/components/schemas/${name}` } : value
  }
  // What a checker knows beside the schema itself stays with it.
  const { $id, ...said } = value
  // `said` is a fresh copy, so writing to it leaves the schema that was passed in unchanged.
  for (const [name, one] of Object.entries(said)) said[name] = withShared(one, schemas)
  // A text in `$id` names the schema and is dropped. Anything else there is taken for a property
  // that happens to be called `$id`, and stays with its own schema.
  return typeof $id === 'string' || $id === undefined ? said : { ...said, $id: withShared($id, schemas) }
}

/** `{ id: { type: 'string' } }`, which older versions take for the properties of an object. */
const isListOfProperties = (schema: JsonObject): boolean =>
  !isEmpty(schema) &&
  !['properties', 'items', '$ref', 'anyOf', 'oneOf', 'allOf', 'not', 'content'].some(
    (one) => one in schema,
  ) &&
  Object.values(schema).every((one) => one === undefined || isRecord(one))

function noteSchema({ contract, tracer }: Reading, schema: Value | undefined): void {
  const schemas = schemasOf(tracer)
  const said = membersOf(schema)
  // Answers are read without the wrapping that `read` adds, because their description must be
  // taken out before one can tell whether the rest is a list of properties.
  const readAnswer = (value: Value | undefined): JsonObject => recordOf(withShared(schemaIn(value), schemas))
  const read = (value: Value | undefined): JsonObject => {
    const found = readAnswer(value)
    // `{ page: { type: 'integer' } }` becomes an object with the property `page`; a full schema is
    // left alone.
    return isListOfProperties(found) ? { type: 'object', properties: found } : found
  }
  // `querystring` and `query` are two names for the same input.
  for (const [name, input] of [
    ['querystring', contract.query],
    ['query', contract.query],
    ['params', contract.path],
    ['headers', contract.header],
  ] as const) {
    if (said.has(name)) checked({ is: 'input', input }, read(said.get(name)))
  }
  // `body: { content: { 'application/json': { schema } } }`
  const media = [...membersOf(membersOf(said.get('body')).get('content'))]
  for (const [mediaType, one] of media) contract.bodyAs(mediaType).schema = read(membersOf(one).get('schema'))
  // A body without `content` has its schema directly below `body`, and that is for JSON.
  if (said.has('body') && media.length === 0)
    contract.bodyAs('application/json').schema = read(said.get('body'))
  contract.summary = plainTextOf(said.get('summary'))
  contract.description = plainTextOf(said.get('description'))
  contract.operationId = plainTextOf(said.get('operationId'))
  // Tags that aren't plain text are left out rather than kept as gaps.
  contract.tags = itemsOf(said.get('tags')).flatMap((one) => plainTextOf(one) ?? [])
  for (const [status, value] of membersOf(said.get('response'))) {
    // The description belongs to the reply. Left in, it would also keep an otherwise empty schema
    // from being seen as empty.
    const { description, ...told } = readAnswer(value)
    // Newer ones leave out nothing for it: the handler says what is answered.
    const answer = isListOfProperties(told) ? {} : told
    // `z.void()` is `{ not: {} }`. Where all goes well, `{}` allows anything: the handler says what it is.
    const isNothing = answer.type === 'null' || (isRecord(answer.not) && isEmpty(answer.not))
    // With an empty schema, 200 has a body and 204, 205 and 404 have none; a schema that says
    // something gives a body to any status, unless it stands for nothing.
    const hasBody = !isNothing && (!isEmpty(answer) || /^2(?!0[45])/.test(status))
    contract.replies.push({
      status: status.replace(/xx$/i, 'XX'),
      ...(typeof description === 'string' && { description }),
      ...(hasBody && { mediaType: 'application/json', schema: answer }),
    })
  }
}

/** What is sent has the properties that the route declares for its status, whatever its handler gives back. */
function keepDeclared({ replies }: Contract, declared: number): void {
  // The first `declared` replies come from types and schema, those behind them from the handler. A
  // declared status holds back the handler's reply only if it has a schema that says something; a
  // `Reply` type alone has none.
  const said = replies
    .slice(0, declared)
    .flatMap(({ status, schema }) => (isEmpty(schema ?? {}) ? [] : [status]))
  // Besides filtering, this takes the handler's replies out of the list, so that until the end
  // `replies` holds just the declared ones.
  const others = replies.splice(declared).filter(({ status }) => !said.includes(status))
  // `'4xx': problem` is for all that have no schema of their own.
  const ranges = new Map(replies.flatMap((one) => (said.includes(one.status) ? [[one.status, one]] : [])))
  const told = others.map((one): Reply => {
    // With `4XX` declared and a handler that answers 404, the reply for 404 takes over what the
    // range declares.
    const range = ranges.get(`${one.status[0]}XX`)
    return range ? { ...range, status: one.status } : one
  })
  // A range for success is dropped once the handler names a status of its own: `2XX` gives way to
  // 201, which has taken its schema. `4XX` stays for other errors.
  const hasOwn = told.some(({ status }) => /^2\d\d$/.test(status))
  const left = replies.filter(({ status }) => !(hasOwn && status === '2XX'))
  // Changed in place, as the list belongs to the contract; a new array would not reach it.
  replies.splice(0, Infinity, ...left, ...told)
}

/** What plugins have given to the program: `fastify.decorate('authenticate', …)`. */
const decorations = once((): Map<string, Value> => {
  const made = new Map<string, Value>()
  return made
})

/** Plugins may be loaded after the routes that use what they bring. */
function withDecorations(reading: Reading): Reading {
  // Runs when a route is read, not when it is added. Replacing the values at the call would miss a
  // decoration that comes later.
  const given = decorations(reading.tracer)
  const meant = (value: Value): Value => {
    // Of several possible guards, each is replaced by itself, so the choice between them remains.
    if (value.is === 'either') return { ...value, of: value.of.map(meant) }
    const one = oneOf(value)
    return (one.is === 'outside' && given.get(one.path)) || value
  }
  const { guards, route } = reading
  // A copy is given back, so guards and handlers in the original reading stay as they were.
  return {
    ...reading,
    guards: guards.map(meant),
    route: { ...route, handlers: route.handlers.map(meant) },
  }
}

const given = () => [
  outside('fastify.FastifyRequest'),
  outside('fastify.FastifyReply'),
  outside('fastify.Done'),
]

/**
 * Both ways to write a route end here: the short one passes the handler apart, while for the full
 * one it is found among the options.
 */
const add = (
  call: Pick<Call, 'tracer' | 'self' | 'module' | 'line' | 'types'>,
  method: string,
  path: string,
  options: Value | undefined,
  handler: Value | undefined,
) => {
  const said = membersOf(options)
  // This is the order in which Fastify runs these hooks, whatever order the options have them in.
  const hooks = ['onRequest', 'preValidation', 'preHandler'].flatMap((name) =>
    handlersIn(allOf(said.get(name))),
  )
  const answering = handler ?? said.get('handler')
  // Noted at the call, since `loading` no longer holds these routers by the time the route is
  // read. The route's own router comes first, then those being loaded from the innermost out.
  const homes = [routerOf(call), ...loading(call.tracer).toReversed()]
  const read = (reading: Reading) => {
    const { contract } = reading
    contract.passesInSilence = true
    // Looked up only now, because the package for tokens may be registered after the route. The
    // nearest router that has an entry wins.
    const ways = homes.map((one) => jwtWays(call.tracer).get(one)).find(Boolean)
    const own = answering ? typesOf(call.tracer, answering, 0, 'FastifyRequest') : []
    // Types written at the call win; otherwise those of the handler's `FastifyRequest` parameter
    // are used.
    const query = noteTypes(reading, call.types.length > 0 ? call.types : own)
    noteSchema(reading, said.get('schema'))
    const request = fastifyRequest(said.get('config'), ways)
    // Counted after types and schema have added their replies and before the handler adds more.
    // `keepDeclared` splits the list at this number, so nothing may move across this line.
    const { length: declared } = contract.replies
    // What a Fastify handler gives back is sent as the answer, hence `answerWith` beside the
    // request.
    keepPromises(contract, () => followScript(withDecorations(reading), given, request, answerWith(contract)))
    keepDeclared(contract, declared)
    // Last, because it fills only what the handler has left open about the members of the query.
    tellMembers(reading, contract.query, query)
  }
  routerOf(call).add({
    is: 'route',
    route: {
      method,
      path,
      module: call.module,
      line: call.line,
      handlers: [...hooks, ...(answering ? [answering] : [])],
      read,
    },
  })
}

const route =
  (method: string): Native =>
  (call) => {
    // The last argument is either the handler or an object that holds it: `get('/cars', { schema,
    // handler })`. With three arguments, the one in the middle has the options.
    const [path, ...rest] = call.args
    const handler = rest.at(-1)
    // A call with nothing behind the path adds no route.
    if (!handler) return call.self
    const isOptions = oneOf(handler).is === 'object'
    add(
      call,
      method,
      pathIn(path),
      rest.length > 1 || isOptions ? rest[0] : undefined,
      isOptions ? undefined : handler,
    )
    return call.self
  }

/** Plugins that add their routes to the instance that registers them, without a prefix. */
const shared = once((): Set<FunctionCode> => new Set<FunctionCode>())

/** Those around a plugin that is being loaded, the innermost last. */
const loading = once((): Router[] => [])

/** Where `request.jwtVerify()` looks for a token, by what the package was registered on. */
const jwtWays = once((): Map<Router, readonly SignIn[]> => new Map())

const registerJwt: Native = ({ tracer, args: [, options] }) => {
  // While a plugin is called, `register` has its surroundings and its own router as the last two
  // in `loading`. The second to last is where the package was registered, and tokens are looked
  // for by that one.
  const home = loading(tracer).at(-2)
  const own = tokenPlaces(tracer, membersOf(membersOf(options).get('verify')).get('extractToken'))
  // A function of the program's own that extracts the token goes before what the other options
  // say.
  if (home) jwtWays(tracer).set(home, own.length > 0 ? own : tokenWays(tracer, options, true))
  return unknown
}

/** `{ addHook: false }` leaves it to the routes to ask for a token. */
const registerBearers: Native = ({ tracer, args: [, options] }) => {
  // Unless the options say `false`, the guard goes to the front of the surrounding router, so that
  // it also stands before routes that were added earlier.
  const isHook = !isFalse(membersOf(options).get('addHook'))
  if (isHook)
    loading(tracer)
      .at(-2)
      ?.entries.unshift({ is: 'guards', guards: [signIn('bearerAuth')] })
  return unknown
}

/** `fastify.auth([withKey, withCookie])`: one of them is enough, unless the options want all. */
const anyOf: Native = ({ tracer, args, module }) => {
  const [guards, options] = args
  // A program may have a function of its own there, which makes a guard of something else.
  const own = decorations(tracer).get(`${instance}.auth`)
  // Such a function is called in place of the package's, and its result is used as it is.
  if (own) return tracer.call(own, args, module)
  if (guards?.is !== 'list') return undefined
  const said = membersOf(options)
  const isAll = plainTextOf(said.get('relation')) === 'and' || plainTextOf(said.get('run')) === 'all'
  const all = itemsOf(guards)
  // `auth([withKey, withCookie])` gives a list with one `either`; with `relation: 'and'` it gives
  // both as separate guards, which have to be passed one after the other. A single guard needs no
  // choice.
  return list(isAll || all.length < 2 ? all : [{ is: 'either', of: all }])
}

const register: Native = (call) => {
  const { tracer, args, module } = call
  const [plugin = unknown, settings] = args
  // `(parent) => ({ prefix: '/users' })`
  const options =
    settings?.is === 'function' ? tracer.call(settings, [call.self ?? unknown], module) : settings
  const said = membersOf(options)
  const one = oneOf(plugin)
  // A package that loads a folder isn't called as a plugin: its files are gone through here.
  if (one.is === 'outside' && /autoload/i.test(one.path)) {
    loadFolder(call, said)
    return call.self
  }
  // Marked by `fastify-plugin`, which has noted the code of the function and given the function
  // back unchanged.
  const isShared = one.is === 'function' && shared(tracer).has(one.code)
  const around = loading(tracer)
  const named = routerOf(call)
  // Plugins that a plugin registers are nested in it, even if it registers them on an outer instance.
  const home = around.includes(named) ? around.at(-1)! : named
  // A shared plugin works on the surrounding router itself, so its hooks hold there and its routes
  // get no prefix.
  const router = isShared ? home : Routers.of(tracer).make(style)
  // Added before the plugin is called, so that its routes keep the place that the registration has
  // among the entries around it.
  if (!isShared) home.add({ is: 'router', path: pathIn(said.get('prefix')), router })
  // A value that already carries a router, and so isn't a function to call, is hung in as a whole.
  if (one.is === 'outside' && one.data instanceof Router) {
    router.add({ is: 'router', path: '', router: one.data })
    return call.self
  }
  // A plugin given as a module, as from `import('./cars')`, is its default export.
  const own = oneOf(plugin).is === 'module' ? tracer.member(plugin, 'default', module) : plugin
  // Pushed as a pair even where both are the same router, since `registerJwt` and
  // `registerBearers` count on finding the surroundings at `-2`.
  around.push(home, router)
  try {
    tracer.call(own, [routerValue(instance, router), options ?? unknown], module)
  } finally {
    // Taken off again even if following the plugin fails; otherwise later plugins would be nested
    // in one that is already done.
    around.length -= 2
  }
  return call.self
}

/** The folders below `routes/` are the paths of what stands in them. */
function loadFolder({ tracer, self, module }: Call, said: ReadonlyMap<string, Value>): void {
  const prefix = pathIn(membersOf(said.get('options')).get('prefix'))
  const hasVariables = isTrue(said.get('routeParams'))
  const named = said.get('dirNameRoutePrefix')
  // Only a plain `false` turns the names of folders off; a value that isn't known leaves them on.
  const isFlat = named?.is === 'constant' && named.value === false
  // Paths of the program have no leading slash, so `/src/./routes` is compared as `src/routes`.
  const folder = textOf(said.get('dir'))
    ?.replace(/^\/+/, '')
    .replace(/\/\.\//g, '/')
  if (!folder) return
  const hooks = isTrue(said.get('autoHooks'))
    ? hooksBelow(folder, isTrue(said.get('cascadeHooks')), tracer)
    : undefined
  for (const path of tracer.program.paths) {
    // The slash keeps a neighbour such as `routes-old/` out. Files with hooks are skipped only if
    // the options ask for hooks; otherwise they count as plugins.
    if (!path.startsWith(`${folder}/`) || (hooks && isOfHooks.test(path))) continue
    const other = tracer.program.module(path)
    const plugin = other && tracer.names.exported(other, 'default', 'value')
    if (!other || !plugin) continue
    const router = Routers.of(tracer).make(style)
    // Settings of a file are its exports, or else properties of the plugin: `export const
    // autoPrefix` or `plugin.autoPrefix = …`.
    const given = (name: string) =>
      textOf(tracer.names.exported(other, name, 'value') ?? tracer.member(plugin, name, other))
    // The name of the file doesn't count: with `routeParams`, `routes/users/_id/index.ts` below
    // `routes` gives `users/:id`.
    const folders = path
      .slice(folder.length + 1)
      .split('/')
      .slice(0, -1)
      .map((name) => (hasVariables ? name.replace(/^_+/, ':') : name))
      .join('/')
    // `prefixOverride` replaces the whole path, including the common prefix, while `autoPrefix`
    // replaces just the part made of folders.
    routerOf({ tracer, self }).add({
      is: 'router',
      path: given('prefixOverride') ?? joinPaths(prefix, given('autoPrefix') ?? (isFlat ? '' : folders)),
      router,
    })
    // Hooks go in before the plugin is called and thus stand before its routes.
    for (const one of hooks?.(folderOf(path)) ?? []) router.add(one)
    tracer.call(plugin, [routerValue(instance, router), unknown], module)
  }
}

/**
 * Matches `autohooks.ts` as well as `_autohooks.js` and `.auto_hooks.mjs`, in any folder.
 */
const isOfHooks = /(?:^|\/)[_.]?auto_?hooks\.[cm]?[jt]s$/i

/** `autohooks.ts` stands before the routes in its folder, and before those further below if that is asked for. */
function hooksBelow(top: string, isForAllBelow: boolean, tracer: Tracing): (folder: string) => Entry[] {
  const known = new Map<string, Entry[]>()
  for (const path of tracer.program.paths) {
    const isHere = path.startsWith(`${top}/`) && isOfHooks.test(path)
    const module = isHere ? tracer.program.module(path) : undefined
    const plugin = module && tracer.names.exported(module, 'default', 'value')
    if (!plugin) continue
    // This router is hung in nowhere. It only collects what the plugin adds, and of that the
    // guards are kept.
    const router = Routers.of(tracer).make(style)
    tracer.call(plugin, [routerValue(instance, router), unknown], module)
    known.set(
      folderOf(path),
      router.entries.filter((one) => one.is === 'guards'),
    )
  }
  // With hooks for all below, those in `routes/a` also hold for `routes/a/b`, but not for
  // `routes/ab`, as the comparison includes the slash.
  return (folder) =>
    [...known].flatMap(([home, guards]) =>
      home === folder || (isForAllBelow && folder.startsWith(`${home}/`)) ? guards : [],
    )
}

const sentFile = {
  ...object(
    ['filename', 'fieldname', 'mimetype', 'encoding'].map((name) => [name, shaped({ type: 'string' })]),
  ),
  open: true,
} as Value

const made: Native = ({ tracer }) => routerValue(instance, Routers.of(tracer).make(style, true))

export const fastify: Framework = {
  style,
  uses: /['"](?:fastify|fastify-plugin|@fastify\/[\w-]+|@ts-rest\/fastify)['"]|\(fastify\b/,
  readAll: (tracer, modules) => {
    // Its own starter makes the server, and the program is the plugin that it loads.
    const routers = Routers.of(tracer)
    // A server made by the program's own code has its plugins followed from there; calling them
    // again here would give their routes twice.
    if (routers.apps.size > 0) return
    for (const module of modules) {
      const plugin = tracer.names.exported(module, 'default', 'value')
      const one = plugin && oneOf(plugin)
      // A plugin needs a parameter to take the instance, so other default exports are passed by.
      if (one?.is !== 'function' || one.code.parameters.length === 0) continue
      tracer.call(one, [routerValue(instance, routers.make(style, true)), unknown], module)
    }
  },
  calls: {
    ...contractCalls('fastify', style, given),
    ...each('fastify fastify.fastify fastify.default', made),
    // It only marks a plugin.
    ...each('fastify-plugin fastify-plugin.default fastify-plugin.fastifyPlugin', (({ tracer, args }) => {
      // The code is noted and not the value, because `register` looks up the code of whatever
      // function reaches it.
      const one = oneOf(args[0])
      if (one.is === 'function') shared(tracer).add(one.code)
      return args[0] ?? unknown
    }) as Native),
    ...each('@fastify/jwt @fastify/jwt.default @fastify/jwt.fastifyJwt fastify-jwt', registerJwt),
    ...each('@fastify/bearer-auth @fastify/bearer-auth.default', registerBearers),
    ...methodsOf([instance], {
      ...Object.fromEntries(
        'get post put patch delete head options'.split(' ').map((name) => [name, route(name.toUpperCase())]),
      ),
      all: route('*'),
      route: (call) => {
        const said = membersOf(call.args[0])
        const methods = said.get('method')
        const path = pathIn(said.get('url') ?? said.get('path'))
        // Each method of a list becomes a route of its own. Without `method` the loop runs once,
        // for `undefined`, which gives `GET`.
        for (const one of methods?.is === 'list' ? methods.items : [methods]) {
          add(call, plainTextOf(one)?.toUpperCase() ?? 'GET', path, call.args[0], undefined)
        }
        return call.self
      },
      register,
      auth: anyOf,
      addHook: (call) => {
        // Hooks with other names add no guards, and the call still gives the instance back.
        if (/^(?:onRequest|preValidation|preHandler)$/.test(textOf(call.args[0]) ?? '')) {
          // It runs before the routes that were there already, too.
          routerOf(call).entries.unshift({ is: 'guards', guards: call.args.slice(1) })
        }
        return call.self
      },
      decorate: ({ tracer, self, args }) => {
        const [name, value] = args
        // This is the path that `app.authenticate` has as an outside value, so `withDecorations`
        // can find what it stands for.
        const path = `${instance}.${textOf(name)}`
        if (value) decorations(tracer).set(path, value)
        // Guards call what others have brought.
        if (oneOf(value).is === 'function') tracer.added.set(path, oneOf(value))
        return self
      },
      ...each('after ready', ({ tracer, self, args, module }: Call) => {
        // The callback is followed at once, so routes that are added in it belong to the program
        // like the rest.
        if (args[0]) tracer.call(args[0], [], module)
        return self
      }),
      addSchema: ({ tracer, self, args }) => {
        const { $id, ...schema } = schemaIn(args[0]) ?? {}
        const schemas = schemasOf(tracer)
        // Without a text as `$id` nothing could refer to the schema, and it isn't kept. References
        // in it to schemas already added are turned into those to components.
        if (typeof $id === 'string') schemas.components.set($id, recordOf(withShared(schema, schemas)))
        return self
      },
      setErrorHandler: (call) => {
        noteErrorHandler(call, call.args[0] ?? unknown, ['fastify.FastifyRequest', 'fastify.FastifyReply'])
        return call.self
      },
      ...each(
        'withTypeProvider setValidatorCompiler setSerializerCompiler decorateRequest decorateReply setNotFoundHandler addContentTypeParser setSchemaErrorFormatter setReplySerializer',
        ({ self }: Call) => self,
      ),
    }),
    ...methodsOf(['fastify.FastifyReply'], {
      ...each('code status statusCode=', ({ tracer, self, args }: Call) => {
        const [first, ...others] = statusesOf(args[0])
        tracer.contract.answers(first, others)
        return self
      }),
      ...each('send', ({ tracer, args }: Call) => {
        // `send()` without a value is a reply without a body.
        tracer.contract.reply(args[0] ? { value: args[0] } : {})
        return unknown
      }),
      ...each('type', ({ tracer, self, args }: Call) => {
        // Parameters are cut off: `text/html; charset=utf-8` is kept as `text/html`.
        tracer.contract.mediaType = plainTextOf(args[0])?.split(';')[0]
        return self
      }),
      ...each('header headers', ({ tracer, self, args }: Call) => {
        noteHeaders(tracer.contract, args)
        return self
      }),
      ...each('setCookie clearCookie', ({ self }: Call) => self),
      redirect: ({ tracer, args }) => {
        // The status may come before or after the address, so the first argument that is one is
        // taken; without any it is 302.
        tracer.contract.reply({ status: args.map(statusOf).find(Boolean) ?? '302' })
        return unknown
      },
      ...Object.fromEntries(
        errorNames.map((name) => [
          name,
          (({ tracer }) => {
            // The `!` holds as long as `statusNamed` knows each name in `errorNames`, so a name
            // added there needs its status too.
            tracer.contract.reply({ status: statusNamed(name)! })
            return unknown
          }) as Native,
        ]),
      ),
      callNotFound: ({ tracer }) => {
        tracer.contract.reply({ status: '404' })
        return unknown
      },
      ...each('sendFile download', sendsFile),
      // `@fastify/view` and `@fastify/vite` render pages.
      ...each('view viewAsync html', ({ tracer }: Call) => {
        tracer.contract.reply({ schema: { type: 'string' }, mediaType: 'text/html' })
        return unknown
      }),
    }),
    // `@fastify/multipart`
    ...methodsOf(['fastify.FastifyRequest'], {
      ...each('file saveRequestFiles files', (({ tracer: { contract } }) => {
        // The name of the field isn't told by these calls, so the upload is noted as `file`.
        const input = contract.bodyAs('multipart/form-data').get('file')
        input.schema = binary
        return sentFile
      }) as Native),
      ...each('parts formData', (({ tracer: { contract } }) => {
        // Asking for the body is enough to make it a form; which fields it has isn't known from
        // this call.
        contract.bodyAs('multipart/form-data')
        return unknown
      }) as Native),
    }),
    // `app.assert(car, 404)`
    [`${instance}.assert`]: ({ tracer, args }) => {
      // The condition isn't looked at: the error is noted as one that may be thrown, with 500
      // where no status is given.
      tracer.thrown.push(object([['statusCode', args[1] ?? sure('500')]]))
      return unknown
    },
    'fastify.Done': ({ tracer, args }) => {
      // As in Express, an argument is an error, and a call without one lets the request through.
      if (args[0]) tracer.thrown.push(args[0])
      else notePassed(tracer)
      return unknown
    },
    // `createError('NO_BADGE', 'Who are you?', 401)` makes a class of errors.
    ...each('@fastify/error @fastify/error.createError @fastify/error.default', (({ args }) =>
      outside('fastify.Error', { data: args[2] })) as Native),
    'fastify.Error': ({ data }) => object([['statusCode', (data as Value | undefined) ?? unknown]]),
    'fastify.FastifyRequest.jwtVerify': ({ tracer }) => {
      tracer.contract.signedIn('bearerAuth')
      return unknown
    },
  },
  members: methodsOf(['fastify.FastifyRequest'], {
    // The JSON body is asked for when a handler reads `body`, so this must not be worked out
    // beforehand.
    body: (_: Value, { contract }: Call['tracer']) => ({
      is: 'input' as const,
      input: contract.bodyAs('application/json'),
    }),
    query: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.query }),
    params: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.path }),
    headers: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.header }),
    cookies: (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract.cookie }),
    method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
    '*': (_: Value, tracer: Call['tracer'], name: string) =>
      /(?:user|person|member|account|visitor|identity|claims)$/i.test(name) ? personAsked(tracer) : undefined,
    ...each(
      'url originalUrl',
      (_: Value, { contract }: Call['tracer']) => contract.addressSeen('whole') ?? text(''),
    ),
  }),
}
