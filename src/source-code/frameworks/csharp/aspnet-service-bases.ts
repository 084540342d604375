/*
 * Maps the methods of classes that build on `ServiceBase` as routes on the router that
 * `AddServices` makes. That call has to be traced first: it stores the router and the shared
 * options for the tracer, and without them no class is read and nothing is mapped. Routes then
 * come from the names of a class's methods, or from `MapGet` and its like called by the service,
 * and both ways end in `add`. For routes made from names, what a service says itself goes before
 * the shared options.
 */
import type { FunctionCode, TypeCode } from '../../code'
import type { Call, Knowledge, Native, Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  isTrue,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  text,
  type Value,
} from '../../program/values'
import { Marks, methodOf } from '../marks'
import { pluralOf } from '../plural'
import { joinPaths, type Router, Routers, routerValue } from '../routes'
import { style } from './aspnet-branches'
import { map } from './aspnet-endpoints'

// `class BookService : ServiceBase` maps its methods itself, and `builder.AddServices()` makes all such classes.

const base = 'ServiceBase'

interface Services {
  router: Router
  /** What `AddServices` was told for all of them. */
  options: ReadonlyMap<string, Value>
}

const servicesOf = new Noted<Services>()

const addServices: Native = (call) => {
  const { tracer, args, self, module } = call
  // The name is matched on whatever it is called on, so the call counts only where the
  // application's builder is the receiver or an argument. Otherwise the receiver goes back as it
  // came, and a chain of calls can go on.
  const isOfProgram = [self, ...args].some((one) => {
    const value = oneOf(one)
    return value.is === 'outside' && value.path === 'WebApplicationBuilder'
  })
  if (!isOfProgram) return self
  const options = object([])
  const change = args.find((one) => one.is === 'function')
  if (change) tracer.call(change, [options], module)
  const router = Routers.of(tracer).make(style, true)
  servicesOf.set(tracer, { router, options: options.members })
  return routerValue('WebApplication', router)
}

/**
 * A key is both the option that replaces its words and, without `Prefixes`, the verb.
 */
const usual = {
  GetPrefixes: ['Get', 'Select', 'Find'],
  PostPrefixes: ['Post', 'Add', 'Upsert', 'Create', 'Insert'],
  PutPrefixes: ['Put', 'Update', 'Modify'],
  DeletePrefixes: ['Delete', 'Remove'],
}

const listOf = (value: Value | undefined) => itemsOf(value).flatMap((one) => plainTextOf(one) ?? [])

/** A part of an address that comes with the request otherwise is none. */
const idIn = ({ parameters }: FunctionCode) =>
  parameters.find(
    ({ name, marks }) => /^id$/i.test(name) && !marks.some((one) => one.name.startsWith('From')),
  )

interface Service {
  name: string
  /** What all of them were told, and over that what this one says itself. */
  says(option: string): Value | undefined
}

function startOf({ name, says }: Service): string {
  const own = says('BaseUri')
  // This is a traced value and not a string, so even an empty `BaseUri` counts as said and leaves
  // out prefix, version and name.
  if (own) return pathIn(own)
  const plain = name.replace(/Service$/i, '')
  const isPlural = says('PluralizeServiceName') === undefined || isTrue(says('PluralizeServiceName'))
  const called = plainTextOf(says('ServiceName')) ?? (isPlural ? pluralOf(plain) : plain)
  const [prefix, version] = [says('Prefix') ?? text('api'), says('Version') ?? text('v1')]
  // With `PluralizeServiceName` false and nothing else said, `BookService` gives `api/v1/Book`.
  // Parts that come out empty are dropped.
  return [prefix, version].map(pathIn).concat(called).filter(Boolean).join('/')
}

/** `GetPhonesAsync(Guid id)` answers `GET phones/{id}`; what begins with no known word answers any method. */
function routeOf(service: Service, method: FunctionCode): { verbs: string[]; path: string } {
  const { says } = service
  const [kind, word = ''] =
    Object.entries(usual)
      .map(([kind, words]) => {
        // Words that are given replace the usual ones altogether; a list without readable text
        // leaves them in place.
        const given = listOf(says(kind))
        return [kind, (given.length > 0 ? given : words).find((one) => method.name.startsWith(one))] as const
      })
      .find(([, word]) => word) ?? []
  const unmatched = listOf(says('MapHttpMethodsForUnmatched'))
  const verbs = kind ? [kind.replace('Prefixes', '')] : unmatched.length > 0 ? unmatched : ['*']
  // `RemoveAsync(int id)` matches `Remove`, so 6 letters go and `Async` is left, which is then cut
  // too: `DELETE` on the start and `{id}`. Where no word matched, `word` is empty and the whole
  // name stays.
  const rest = method.name.slice(isTrue(says('DisableTrimMethodPrefix')) ? 0 : word.length)
  const id = idIn(method)
  return {
    verbs: verbs.map((one) => one.toUpperCase()),
    path: [startOf(service), rest.replace(/Async$/, ''), id && '{id}'].filter(Boolean).join('/'),
  }
}

/** Whether a class is such a service; then its methods are added. */
export function readServiceBase(tracer: Tracing, code: TypeCode, module: Module): boolean {
  const services = servicesOf.in(tracer)
  if (!services || !buildsOnBase(tracer, code, module)) return false
  // Making the service runs what its constructor does, so the settings made there are among the
  // members read next.
  const made = tracer.call({ is: 'type', code, module, statics: new Map() }, [], module)
  const own = membersOf(made)
  const above = oneOf(own.get('super'))
  const given = above.is === 'outside' ? above.args?.[0] : undefined
  // A `BaseUri` has one more source than other options: the first argument to the base
  // constructor, after the service's own member and before the shared options.
  const says = (option: string) =>
    own.get(option) ?? (option === 'BaseUri' ? given : undefined) ?? services.options.get(option)
  const service = { name: code.name, says }
  // It is such a service all the same, so the answer stays true though no method is mapped by its
  // name.
  if (isTrue(says('DisableAutoMapRoute'))) return true
  const marks = new Marks(tracer, module, code)
  for (const method of code.methods) {
    const isOwn = method.exported && !method.fixed && method.name !== 'constructor'
    if (!isOwn || marks.find(method, 'IgnoreRoute')) continue
    const pattern = marks.find(method, 'RoutePattern')
    const said = marks.text(pattern, 'Pattern', 'pattern')
    const verb = plainTextOf(marks.named(pattern, 'HttpMethod'))
    const { verbs, path } = routeOf(service, method)
    const isBelow = isTrue(marks.named(pattern, 'StartWithBaseUri'))
    // A pattern stands as the whole path, without prefix or version, unless `StartWithBaseUri`
    // puts it below the service's start.
    const whole = said === undefined ? path : isBelow ? joinPaths(startOf(service), said) : said
    for (const one of verb ? [verb.toUpperCase()] : verbs)
      add({ tracer, module, line: method.line }, one, whole, methodOf(method, code, module), own)
  }
  return true
}

type Place = Pick<Call, 'tracer' | 'module' | 'line'>

function add(
  { tracer, module, line }: Place,
  verb: string,
  path: string,
  handler: Located<'function'>,
  own: ReadonlyMap<string, Value>,
): Value | undefined {
  // Both callers stop early where no services are stored, which the `!` relies on.
  const { router } = servicesOf.in(tracer)!
  const self = routerValue('WebApplication', router)
  const args = [text(path), handler]
  const endpoint = map(verb)({ tracer, module, line, self, args, named: new Map(), types: [] })
  // `RouteHandlerBuilder = builder => builder.RequireAuthorization()` holds for all of a service.
  const change = own.get('RouteHandlerBuilder')
  if (change && endpoint) tracer.call(change, [endpoint], module)
  return endpoint
}

function buildsOnBase(tracer: Tracing, type: TypeCode, module: Module, depth = 0): boolean {
  return type.bases.some((one) => {
    const of = tracer.meanings.of({ type: one, module })
    if (of.is === 'foreign') return of.name === base
    // Up to five classes of the program may stand between a service and the base; the limit also
    // ends bases that go round in a circle.
    return of.is === 'defined' && depth < 5 && buildsOnBase(tracer, of.code, of.module, depth + 1)
  })
}

/** `MapGet(AllAsync)` and `MapGet(AllAsync, "all")`, in what makes a service */
const mapOwn =
  (verb: string): Native =>
  (call) => {
    const { tracer, self, args } = call
    const own = membersOf(self)
    const handler = oneOf(args[0])
    const above = oneOf(own.get('super'))
    if (!servicesOf.in(tracer) || handler.is !== 'function' || above.is !== 'outside') return undefined
    const start = pathIn(own.get('BaseUri') ?? above.args?.[0])
    // Unlike in `routeOf`, no verb is cut from the name: `GetAllAsync` gives `GetAll`.
    const path = args[1] ? pathIn(args[1]) : handler.code.name.replace(/Async$/, '')
    return add(call, verb, joinPaths(start, path), handler, own)
  }

/** `RouteOptions.Version = "v2"` is said of one service alone. */
const setOwn =
  (option: string): Native =>
  ({ self, args: [value] }) => {
    // The options object points back to its service through `self`. The value is put among that
    // service's members, where `says` looks first.
    const service = self?.is === 'outside' ? oneOf(self.self) : undefined
    if (service?.is === 'object' && value) service.members.set(option, value)
    return undefined
  }

const ownOptions = [
  'Prefix',
  'Version',
  'PluralizeServiceName',
  'DisableAutoMapRoute',
  'DisableTrimMethodPrefix',
]

export const serviceBases: Knowledge['calls'] = {
  'any.AddServices': addServices,
  // The arguments are kept because the first is read later as the base address.
  [base]: ({ args }) => outside(base, { args }),
  ...Object.fromEntries(
    ['Get', 'Post', 'Put', 'Patch', 'Delete'].map((name) => [`Map${name}`, mapOwn(name.toUpperCase())]),
  ),
  ...Object.fromEntries(ownOptions.map((one) => [`RouteOptions.${one}=`, setOwn(one)])),
}

/** `App.MapGet("/cars", AllAsync)`: each service has the program at hand. */
export const serviceMembers: Knowledge['members'] = {
  [`${base}.App`]: (_, tracer) => {
    const services = servicesOf.in(tracer)
    return services && routerValue('WebApplication', services.router)
  },
}
