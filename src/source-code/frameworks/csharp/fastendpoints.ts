/*
 * Turns FastEndpoints classes into routes by tracing what their `Configure` says, and fills in a
 * route's contract by tracing its handler. While `Configure` runs, the entries in `calls` write to
 * one `Said` record held for the tracer; `read` starts a new record for each endpoint and then
 * adds a route for each pair of verb and path. The route keeps its record and hands it to
 * `readEndpoint`, where the `Send` entries write replies to the tracer's contract. Settings for
 * the whole program lie apart in `configOf`, and `read` takes them as they stand when it runs, so
 * they have to be noted before that.
 */
import { recordOf } from '../../../base/record'
import { named, type TypeCode } from '../../code'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  type Input,
  isTrue,
  type Located,
  type Module,
  type Outside,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  type Typed,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each } from '../../types/basics'
import { withoutNull } from '../../types/combined'
import { askedIn } from '../../types/given'
import { asNeeded } from '../../types/needed-fields'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { Marks, methodOf, selfOf } from '../marks'
import { braces } from '../path-styles'
import { joinPaths, type Reading, Routers } from '../routes'
import { statusOf } from '../status'
import { promised } from './aspnet-answers'
import { noteAsked } from './aspnet-asked'
import { noteSerializer, writeFor } from './aspnet-json'
import { verbs } from './aspnet-marks'
import { pathBase, usePathBase } from './aspnet-path-base'
import { hasWritten, responses } from './aspnet-responses'
import { bare, schemes } from './aspnet-schemes'
import { noteHandler, noteSignIn, signingIn } from './aspnet-sign-in'

const style = braces()

/** What `Configure` says of an endpoint. */
interface Said {
  /** Of the groups that it is in. */
  prefix: string
  /**
   * Crossed with `paths` in `read`: two verbs and two paths give four routes, and if either list
   * is empty there is none.
   */
  verbs: string[]
  paths: string[]
  isOpen: boolean
  /** It says who may ask, too: `if (isOff) AllowAnonymous(); else Roles("Admin")`. */
  isAsked?: boolean
  /** Instead of what stands before all others. */
  start?: string
  /**
   * Left out when the endpoint says none or says 0; then `usualVersion` counts.
   */
  version?: string
  tags: string[]
  summary?: string | undefined
  description?: string | undefined
  replies: { status: string; typed?: Typed }[]
}

/** What the program says for all endpoints. */
interface Config {
  /** `config.Endpoints.Configurator = endpoint => endpoint.AllowAnonymous()` */
  all?: Located<'function'>
  prefix?: string
  /**
   * What stands before the number, such as `v`. Without it no version gets into the path, even if
   * the endpoint has one.
   */
  version?: string
  /** Of endpoints that say none. */
  usualVersion?: string | undefined
  /**
   * Puts the version before the group's prefix instead of after the endpoint's own path.
   */
  isVersionFirst?: boolean
}
/**
 * The object is changed in place by the `fastendpoints.Config` entries at the end of `calls`.
 */
const configOf = once((): Config => ({}))
const definition = 'EndpointDefinition'

const configured = new Noted<Said>()
/**
 * Gives the record of the endpoint being configured, or starts an empty one. Callers change it in
 * place, so groups, callbacks and `Configure` itself all add to the same record.
 */
const current = ({ tracer }: Pick<Call, 'tracer'>): Said => {
  const known = configured.in(tracer)
  if (known) return known
  const made: Said = { prefix: '', verbs: [], paths: [], isOpen: false, tags: [], replies: [] }
  configured.set(tracer, made)
  return made
}

/**
 * Matches the whole name, so a program's own `CarEndpoint` is not taken for the library's class
 * but is looked into for its bases.
 */
const isEndpoint = /^Endpoint(?:WithoutRequest|WithMapper|WithMapping)?$/

/** What a base class of the program does is done for the one that builds on it. */
function methodNamed(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  names: RegExp,
): Located<'function'> | undefined {
  // The nearest method wins: a class's own one hides what its bases have.
  const own = type.methods.find(({ name }) => names.test(name))
  if (own) return methodOf(own, type, module)
  for (const base of type.bases) {
    if (base.is === 'named' && isEndpoint.test(base.name)) continue
    const of = tracer.meanings.of({ type: base, module })
    // A base that resolves to the type itself is not followed, which would otherwise recurse
    // without end.
    const found = of.is === 'defined' && of.code !== type && methodNamed(tracer, of.code, of.module, names)
    // The method is the base's, but `self` becomes the class that was asked about. This is done
    // again at each level on the way back, so with `A : B : C` and the method in `C`, it is `A`
    // that stands as `self` in the end.
    if (found) return { ...found, self: selfOf(type, module) }
  }
  return undefined
}

interface Types {
  request?: Typed
  response?: Typed
}

/** `Endpoint<Request, Response>`, and the shorter names of those without one of them. */
function typesOf(tracer: Tracing, type: TypeCode, module: Module, bound?: Typed['bound']): Types | undefined {
  // Goes up through the program's own bases until a library one is met. `undefined` means that
  // this is no endpoint, while `{}` means an endpoint that names no types, so callers must tell
  // the two apart.
  for (const base of type.bases) {
    if (base.is !== 'named') continue
    // `bound` carries what a generic base was given: for `GetCar : Base<Car>` and `Base<T> :
    // Endpoint<T>`, the request `T` is kept together with what it stands for.
    const [first, second] = base.of.map((one): Typed => ({ type: one, module, ...(bound && { bound }) }))
    if (isEndpoint.test(base.name)) {
      // Here the first type argument is the response, whereas in the other forms it is the
      // request.
      if (base.name === 'EndpointWithoutRequest') return first ? { response: first } : {}
      return { ...(first && { request: first }), ...(second && { response: second }) }
    }
    // `Ep.Req<Request>.Res<Response>`
    if (/^Ep\./.test(base.name)) return first ? { request: first } : {}
    const of = tracer.meanings.of({ type: base, module, ...(bound && { bound }) })
    const inherited =
      of.is === 'defined' && of.code !== type ? typesOf(tracer, of.code, of.module, of.bound) : undefined
    if (inherited) return inherited
  }
  return undefined
}

function read(tracer: Tracing, module: Module): void {
  for (const { code } of module.types.values()) {
    const types = typesOf(tracer, code, module)
    // An abstract class has no address of its own, but its methods and types still count for the
    // classes that build on it.
    if (!types || code.abstract) continue
    const configure = methodNamed(tracer, code, module, /^Configure$/)
    const marked = code.marks.filter(({ name }) => Object.hasOwn(verbs, name))
    if (!configure && marked.length === 0) continue
    // Lets go of the last endpoint's record, so that its verbs and paths don't reach this one. The
    // old object must not be emptied instead, as the routes made from it still hold it.
    configured.set(tracer, undefined)
    if (configure) tracer.call(configure, [], module)
    // Asked for only after `Configure` has run. If that said nothing, or there are only marks,
    // this makes the empty record that the marks then fill.
    const said = current({ tracer })
    // `[HttpPost("/ping"), AllowAnonymous]` says the same in short.
    const marks = new Marks(tracer, module, code)
    for (const mark of marked) {
      said.verbs.push(verbs[mark.name]!)
      said.paths.push(...marks.paths(mark))
    }
    if (marks.find(code, 'AllowAnonymous')) said.isOpen = true
    const { all } = configOf(tracer)
    // Runs after the endpoint's own `Configure` and writes to the same record, so a version given
    // here replaces the endpoint's.
    if (all) tracer.call(all, [outside(definition)], module)
    const handler: Value = methodNamed(tracer, code, module, /^(?:HandleAsync|ExecuteAsync)$/) ?? unknown
    const router = Routers.of(tracer).make(style, true)
    const { prefix = '', version = '', usualVersion, isVersionFirst } = configOf(tracer)
    // Only an absent `start` falls back to the common prefix: an override with an empty path still
    // counts and takes the prefix away.
    router.prefix = said.start ?? prefix
    const own = said.version ?? usualVersion
    // With the prefix `v` and version `2` this is `v2`. If one of them is missing it is empty and
    // adds nothing to the path.
    const mark = own && version ? `${version}${own}` : ''
    for (const method of said.verbs) {
      for (const path of said.paths) {
        // The parts are joined in order. A group `cars`, the path `{id}` and the mark `v2` give
        // cars, id, v2, or v2, cars, id if the version comes first. Just one of the two places for
        // the mark is filled, and the other counts as empty.
        router.add({
          is: 'route',
          route: {
            method,
            path: [isVersionFirst && mark, said.prefix, path, !isVersionFirst && mark].reduce<string>(
              (before, part) => joinPaths(before, part || ''),
              '',
            ),
            module,
            line: code.line,
            handlers: [handler],
            read: (reading) => readEndpoint(reading, said, types, code, module),
          },
        })
      }
    }
  }
}

/**
 * Notes what was declared first, then traces the handler, and falls back on the response type only
 * if no success has come out of either.
 */
function readEndpoint(
  reading: Reading,
  said: Said,
  { request, response }: Types,
  code: TypeCode,
  module: Module,
): void {
  const { contract, tracer, route } = reading
  contract.tags = said.tags
  writeFor(tracer, module, 'endpoints')
  contract.summary = said.summary ?? sentence(code.doc)
  contract.description = said.description
  contract.operationId = code.name.replace(/Endpoint$/, '')
  // Everything is closed unless an endpoint opens itself.
  noteSignIn(reading, { authorized: [bare], isOpen: said.isOpen && !said.isAsked })
  if (request) readRequest(reading, request)
  for (const reply of said.replies) contract.reply(reply)
  // This and `responseType` have to be set before the handler is traced, because `reply` reads
  // them. They are set for each endpoint, even to no response, so that nothing of the one before
  // remains.
  declared.set(tracer, new Set(said.replies.map(({ status }) => status)))
  responseType.set(tracer, response)
  const [handler = unknown] = route.handlers
  // What is left is the token that ends it.
  const taken = handler.is === 'function' ? handler.code.parameters : []
  // Only the first parameter can be the request. Others, and the first one of an endpoint without
  // a request, are made from their written type.
  const args = taken.map(({ type }, at) =>
    request && at === 0 ? tracer.instance(request) : type ? tracer.instance({ type, module }) : unknown,
  )
  const value = tracer.call(handler, args, module)
  contract.isFollowed = handler.is === 'function'
  if (handler.is === 'function') noteHandler(reading, handler)
  // Refusals alone don't count: a handler in which only a 404 was found still gets a success reply
  // below.
  const isAnswered = hasWritten(contract) || contract.replies.some(({ status }) => status.startsWith('2'))
  if (isAnswered) return
  // The declared type may itself tell several statuses. Each then becomes a reply of its own, and
  // the plain 200 below is not added.
  const all = promised(response?.type)
  for (const { status, type } of all)
    contract.reply({ status, ...(type && { typed: { ...response!, type } }) })
  if (all.length > 0) return
  // What `ExecuteAsync` returns is the answer, so its traced value can stand in when no response
  // type is declared. The value of `HandleAsync` is not used.
  const isExecuted = handler.is === 'function' && handler.code.name === 'ExecuteAsync'
  if (response) contract.reply({ status: '200', typed: response })
  else if (isExecuted) contract.reply({ status: '200', value })
  else contract.reply({ status: '200' })
}

/** Where each part of the request comes from: `[FromHeader("X-Lang")]`, `[QueryParam]`, or what the address names. */
function readRequest({ contract, tracer, route }: Reading, typed: Typed): void {
  const schemas = schemasOf(tracer)
  noteAsked(tracer, typed, false)
  const schema = schemas.resolved(asNeeded(schemas, schemas.ofType(typed), typed, contract.needed))
  // `Endpoint<List<int>>` takes the list itself.
  if (schema.type === 'array' && contract.method !== 'GET') contract.bodyAs('application/json').typed = typed
  const properties = recordOf(schema.properties)
  // Maps the lower-case name to the one in the path, so a property `Id` meets `{id}` and is noted
  // as `id`. Constraints and stars are cut off: `{id:int}` gives `id`, `{**rest}` gives `rest`.
  const inPath = new Map(
    [...route.path.matchAll(/\{\**(\w+)/g)].map(([, name]) => [name!.toLowerCase(), name!]),
  )
  const places = placesIn(tracer, typed)
  const asked = new Set(askedIn(schema))
  const rest: string[] = []
  // For these methods a part with no mark goes to the query; for others it is gathered in `rest`
  // for the body.
  const hasNoBody = /^(?:GET|DELETE|HEAD)$/.test(contract.method)
  for (const [name, property] of Object.entries(properties)) {
    const variable = inPath.get(name.toLowerCase())
    const { place, called = name, isNeeded = false } = places.get(name.toLowerCase()) ?? {}
    // A claim is taken from who is signed in, so the caller doesn't send it as a part of the
    // request.
    if (place === 'FromClaim') continue
    // Only ever sets `required` to true. An input that is needed for another reason stays so.
    const note = (input: Input) => {
      input.schema = recordOf(property)
      if (isNeeded) input.required = true
    }
    // A mark goes before the path: a property named like a path variable but marked `FromHeader`
    // is noted as a header.
    if (variable && !place) note(contract.path.get(variable))
    else if (place === 'FromHeader') note(contract.header.get(called))
    // The whole body is this part.
    else if (place === 'FromBody')
      contract.bodyAs('application/json').schema = withoutNull(recordOf(property))
    else if (place === 'QueryParam' || place === 'FromQuery' || hasNoBody) note(contract.query.get(called))
    else rest.push(name)
  }
  // A part marked `FromBody` has already given the body its schema, and the remaining parts must
  // not be mixed into that.
  if (rest.length === 0 || contract.body.schema) return
  // Searches the schema as text, so a file anywhere in it, also within a list, makes the whole
  // body a form.
  const isForm = JSON.stringify(schema).includes(`"format":"${binary.format}"`)
  const input = contract.bodyAs(isForm ? 'multipart/form-data' : 'application/json')
  // What the path brings is not asked for again.
  if (rest.length === Object.keys(properties).length) input.typed = typed
  else {
    // For `PUT /cars/{id}` with `Id`, `Name` and `Colour`, two of three properties are left, so
    // they are listed one by one. If all three were left, the type itself would be the body.
    for (const name of rest) {
      const member = input.get(name)
      member.schema = recordOf(properties[name])
      if (asked.has(name)) member.required = true
    }
  }
}

interface Placed {
  place: string
  /**
   * Missing when the mark gives no name; `readRequest` then uses the property's name from the
   * schema.
   */
  called?: string
  isNeeded: boolean
}

/** The places that the parts of a request are marked with, and the names that they have there. */
function placesIn(tracer: Tracing, typed: Typed): ReadonlyMap<string, Placed> {
  const meaning = tracer.meanings.of(typed)
  // A type that the program doesn't define has no fields to look at, so no part of it counts as
  // marked.
  if (meaning.is !== 'defined') return new Map()
  const marks = new Marks(tracer, meaning.module)
  return new Map(
    meaning.code.fields.flatMap((field) => {
      const mark = marks.find(field, 'FromHeader', 'FromBody', 'FromClaim', 'QueryParam', 'FromQuery')
      // A header without a name of its own takes the field's name as it is written in the code,
      // not as JSON would spell it.
      const called = mark && (marks.text(mark) ?? (mark.name === 'FromHeader' ? field.name : undefined))
      if (!mark) return []
      // Headers have to come, unless that is said: `[FromHeader("X-Lang", IsRequired = false)]`, `[FromHeader("X-Lang", false)]`
      const [, second] = mark.args.filter((one) => !one.name)
      const said = marks.named(mark, 'IsRequired') ?? (second && tracer.evaluate(second.value, marks.scope))
      // What is said wins over the default. `[FromHeader("X-Lang", false)]` is not needed,
      // `[FromHeader]` is, and `[QueryParam]` is not unless it says so.
      const isNeeded = said ? isTrue(said) : mark.name === 'FromHeader'
      return [[field.name.toLowerCase(), { place: mark.name, isNeeded, ...(called && { called }) }]]
    }),
  )
}

/** `Group<Parcels>()`: the groups of that group come first. */
const join: Native = (call) => {
  const meaning = call.types[0] && call.tracer.meanings.of(call.types[0])
  if (meaning?.is !== 'defined') return unknown
  const { code, module } = meaning
  const outer = code.bases.flatMap((one) => (one.is === 'named' ? one.of : []))
  // The outer group goes first because each `Configure` appends to the prefix. For `Labels :
  // SubGroup<Parcels>` this gives parcels and then labels; the other order would turn the address
  // round.
  if (outer[0]) join({ ...call, types: [{ type: outer[0], module }] })
  // Making the group runs its constructor, and the `Configure` call in there lands in the record
  // of the endpoint that is joining.
  call.tracer.call({ is: 'type', code, module, statics: new Map() }, [], module)
  return unknown
}

const sentence = (doc: string | undefined) => doc?.split('\n')[0]

/**
 * One call adds one verb but any number of paths: `Get("/cars", "/autos")` gives two routes.
 */
const verb =
  (method: string): Native =>
  (call) => {
    const said = current(call)
    said.verbs.push(method)
    said.paths.push(...call.args.map(pathIn))
    return unknown
  }

/** `typeof(Car)` */
const typesIn = (value: Value): readonly Typed[] =>
  value.is === 'type'
    ? [{ type: named(value.code.name), module: value.module }]
    : (value.is === 'outside' && value.types) || []

const responseType = new Noted<Typed>()
/** The statuses that an endpoint says it answers with. */
const declared = new Noted<ReadonlySet<string>>()

/**
 * Makes the entry for a `Send` method from its usual status. `hasBody` says that the first
 * argument is what is sent, so a status is looked for only after it: `SendAsync(car, 201)` answers
 * 201, `SendAsync(car)` the usual 200.
 */
const reply =
  (status: string, hasBody = false): Native =>
  ({ tracer, args, named }) => {
    const typed = responseType.in(tracer)
    const own = args
      .slice(hasBody ? 1 : 0)
      .map(statusOf)
      .find(Boolean)
    // `Send(result, statusOf(result))` of a helper may answer with anything: the endpoint says with what it does.
    const said = declared.in(tracer)
    // A declared status keeps the reply that was noted from `Configure`. A status found in the
    // arguments is also passed over if the endpoint declares some and the tracer is not certain at
    // this point.
    const isSaid =
      said !== undefined && (said.has(own ?? status) || (own && said.size > 0 && !tracer.isCertain))
    if (isSaid) return unknown
    // `SendOkAsync(cancellation)`
    const isToken = oneOf(args[0]).is === 'outside' && (args[0] as Outside).path === 'CancellationToken'
    const value = named.get('response') ?? (isToken ? undefined : args[0])
    // What is sent is written by its own type, which may have more than the one that is declared.
    const isWhole = /^(?:object|instance|list)$/.test(oneOf(value).is)
    // With `Car` declared, a traced object is described by its own value, while something of which
    // nothing is known is described as `Car`. With nothing declared, the value is taken whatever
    // it is.
    const body = value && (isWhole || !typed) ? { value } : typed ? { typed } : {}
    tracer.contract.reply({ status: own ?? status, ...(hasBody && body) })
    return unknown
  }

const part =
  (place: 'path' | 'query'): Native =>
  ({ tracer, args, types: [typed] }) => {
    const name = plainTextOf(args[0])
    // A name that is only known at run time can't be noted as an input, so what is read stays
    // unknown.
    if (name === undefined) return unknown
    const input = tracer.contract[place].get(name)
    if (typed) input.schema = schemasOf(tracer).ofType(typed)
    return { is: 'input', input }
  }

/** `Send.CreatedAtAsync<GetCar>(new { car.Id }, car)`: what the new address holds stands before the answer. */
const replyCreated: Native = (call) => {
  const { args } = call
  // With a route name first, as in `("GetCar", new { car.Id }, car)`, two arguments are dropped,
  // otherwise only the route values. `reply` then finds the body in first place.
  const at = oneOf(args[0]).is === 'text' ? 2 : 1
  return reply('201', true)({ ...call, args: args.slice(at) })
}

const versionOf: Native = (call) => {
  const version = textOf(call.args[0])
  // FastEndpoints takes 0 for no version, and storing it would hide the usual version in `read`.
  if (version && version !== '0') current(call).version = version
  return unknown
}

const open: Native = (call) => {
  current(call).isOpen = true
  return unknown
}
const asks: Native = (call) => {
  // Kept apart from `isOpen` rather than clearing it, so the result doesn't depend on which of the
  // two calls comes first.
  current(call).isAsked = true
  return unknown
}

const configure: Native = (call) => {
  const { tracer, args, module } = call
  noteSerializer(call)
  // The callback gets a named marker, so assignments within it end at the `fastendpoints.Config`
  // entries below.
  tracer.call(args[0] ?? unknown, [outside('fastendpoints.Config')], module)
  return unknown
}

/**
 * Each name here is entered twice in `calls`, as `SendOkAsync` and as `Send.OkAsync`. Entries made
 * without `true` note a status and no body.
 */
const sends: Record<string, Native> = {
  ...each('Ok', reply('200', true)),
  CreatedAt: replyCreated,
  NoContent: reply('204'),
  NotFound: reply('404'),
  Unauthorized: reply('401'),
  Forbidden: reply('403'),
  Errors: reply('400'),
  Redirect: reply('302'),
  ...each('String', (({ tracer }) => {
    tracer.contract.reply({ schema: { type: 'string' }, mediaType: 'text/plain' })
    return unknown
  }) as Native),
  ...each('Bytes File Stream', (({ tracer }) => {
    tracer.contract.reply({ schema: binary, mediaType: 'application/octet-stream' })
    return unknown
  }) as Native),
}

export const fastendpoints: Framework = {
  style,
  uses: /\busing\s+FastEndpoints\b|:\s*(?:\w*Endpoint(?:WithoutRequest)?\b|Ep\.)|\boverride\s+void\s+Configure\(\)/,
  read,
  standsAt: pathBase,
  members: schemes.members!,
  calls: {
    ...Object.fromEntries(
      ['Get', 'Post', 'Put', 'Patch', 'Delete', 'Head'].map((name) => [name, verb(name.toUpperCase())]),
    ),
    Verbs: (call) => {
      // `Http.PUT` gives its last part, a text such as `"put"` is put in capitals, and what can't
      // be read counts as GET.
      current(call).verbs.push(
        ...call.args.map((one) =>
          (one.is === 'outside' ? one.path.split('.').at(-1)! : (plainTextOf(one) ?? 'GET')).toUpperCase(),
        ),
      )
      return unknown
    },
    Routes: (call) => {
      current(call).paths.push(...call.args.map(pathIn))
      return unknown
    },
    Version: versionOf,
    RoutePrefixOverride: (call) => {
      current(call).start = pathIn(call.args[0])
      return unknown
    },
    Group: join,
    // What a group says of itself when it is made.
    Configure: (call) => {
      const said = current(call)
      // Appends to what outer groups have said, so the prefix grows with each group that is
      // joined.
      said.prefix = joinPaths(said.prefix, pathIn(call.args[0]))
      // `Configure("cars", endpoint => endpoint.AllowAnonymous())`
      const [, all] = call.args
      // The marker sends calls within the callback to the `EndpointDefinition` entries, so what a
      // group allows or asks holds for the endpoint that joins it.
      if (all) call.tracer.call(all, [outside(definition)], call.module)
      return unknown
    },
    AllowAnonymous: open,
    ...each(
      'Roles Policies Policy Permissions PermissionsAll Claims ClaimsAll Scopes AuthSchemes AccessControl',
      asks,
    ),
    ...each('Tags', ((call) => {
      // Replaces earlier tags rather than adding to them, so the last call counts. Arguments that
      // aren't plain text are left out.
      current(call).tags = call.args.flatMap((one) => plainTextOf(one) ?? [])
      return unknown
    }) as Native),
    Summary: (call) => {
      // An empty object takes what the callback assigns, and is read afterwards. A text that was
      // not set, or is not plain, leaves that field undefined.
      const about = object([])
      call.tracer.call(call.args[0] ?? unknown, [about], call.module)
      current(call).summary = plainTextOf(about.members.get('Summary'))
      current(call).description = plainTextOf(about.members.get('Description'))
      return unknown
    },
    Description: ({ tracer, args, module }) => {
      tracer.call(args[0] ?? unknown, [outside('fastendpoints.About')], module)
      return unknown
    },
    'fastendpoints.About.Produces': (call) => {
      // `Produces<Car>()`, `Produces(200, typeof(Car))`
      const [typed] = [...call.types, ...call.args.flatMap(typesIn)]
      // `Produces<Car>(201)` notes 201 with `Car`. The type argument goes before a `typeof`, and
      // without a status it is 200.
      current(call).replies.push({
        status: call.args.map(statusOf).find(Boolean) ?? '200',
        ...(typed && { typed }),
      })
      return call.self
    },
    'fastendpoints.About.WithTags': (call) => {
      current(call).tags = call.args.flatMap((one) => plainTextOf(one) ?? [])
      return call.self
    },
    SendAsync: reply('200', true),
    ...Object.fromEntries(
      Object.entries(sends).flatMap(([name, native]) => [
        [`Send${name}Async`, native],
        [`Send.${name}Async`, native],
      ]),
    ),
    ...each('Send.ResponseAsync', reply('200', true)),
    ThrowError: reply('400'),
    // `Route<int>("id")`
    Route: part('path'),
    Query: part('query'),
    ...signingIn,
    ...responses,
    'any.UsePathBase': usePathBase,
    'any.MapFastEndpoints': configure,
    // `app.UseFastEndpoints(c => c.Endpoints.RoutePrefix = "api")`
    'any.UseFastEndpoints': configure,
    'fastendpoints.Config.Endpoints.Configurator=': ({ tracer, args: [change] }) => {
      // Anything but a function is passed over, since `read` calls what is kept here once for each
      // endpoint.
      if (change?.is === 'function') configOf(tracer).all = change
      return unknown
    },
    [`${definition}.AllowAnonymous`]: open,
    [`${definition}.EndpointVersion`]: versionOf,
    ...methodsOf([definition], each('Roles Policies Permissions', asks)),
    'fastendpoints.Config.Endpoints.RoutePrefix=': ({ tracer, args }) => {
      configOf(tracer).prefix = pathIn(args[0])
      return unknown
    },
    'fastendpoints.Config.Versioning.Prefix=': ({ tracer, args }) => {
      configOf(tracer).version = pathIn(args[0])
      return unknown
    },
    'fastendpoints.Config.Versioning.DefaultVersion=': ({ tracer, args }) => {
      configOf(tracer).usualVersion = textOf(args[0])
      return unknown
    },
    'fastendpoints.Config.Versioning.PrependToRoute=': ({ tracer, args }) => {
      configOf(tracer).isVersionFirst = isTrue(args[0])
      return unknown
    },
  },
}
