import type { Mark, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import {
  hole,
  itemsOf,
  type Located,
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  type Value,
} from '../../program/values'
import { isHarmless } from '../../sign-in/names'
import { Marks, methodOf } from '../marks'

export const verbs: Record<string, string> = {
  HttpGet: 'GET',
  HttpPost: 'POST',
  HttpPut: 'PUT',
  HttpPatch: 'PATCH',
  HttpDelete: 'DELETE',
  HttpHead: 'HEAD',
  HttpOptions: 'OPTIONS',
}

/** What an attribute says of an address; one without methods stands before those that have some. */
export interface RouteMark {
  methods: string[]
  paths: string[]
}

export function routeMark(tracer: Tracing, marks: Marks, module: Module, mark: Mark): RouteMark | undefined {
  const paths = () => (mark.args.some(({ name }) => !name) ? marks.paths(mark, 'template') : [])
  const verb = verbs[mark.name]
  if (verb) return { methods: [verb], paths: paths() }
  if (mark.name === 'Route' || mark.name === 'RoutePrefix') return { methods: [], paths: paths() }
  if (mark.name === 'AcceptVerbs') {
    const said = mark.args.filter(({ name }) => !name).map((one) => tracer.evaluate(one.value, marks.scope))
    const route = marks.named(mark, 'Route')
    const methods = said.flatMap((one) => plainTextOf(one)?.toUpperCase() ?? [])
    return { methods, paths: route ? [pathIn(route)] : [] }
  }
  return ownMark(tracer, marks, module, mark)
}

/** `[MiniApi(Route = "/api/cars")]`: a package writes endpoints for the methods of such a class, all below that. */
export function groupOf(
  tracer: Tracing,
  marks: Marks,
  module: Module,
  all: readonly Mark[],
): string | undefined {
  const mark = all.find(
    ({ name, args }) => args.some((one) => one.name === 'Route') && !typeOf(tracer, module, name),
  )
  const route = marks.named(mark, 'Route')
  return route && pathIn(route)
}

/** The class of an attribute. */
export const typeOf = (tracer: Tracing, module: Module, name: string): Value | undefined =>
  tracer.names.find(module, `${name}Attribute`, 'type') ?? tracer.names.find(module, name, 'type')

/** What stands in brackets after `typeof` names the filter: `[TypeFilter(typeof(SignedInAttribute))]`. */
function filterNamed(tracer: Tracing, module: Module, { args: [given] }: Mark): Value | undefined {
  const { value } = given ?? {}
  return value?.is === 'type' && value.type.is === 'named'
    ? tracer.names.find(module, value.type.name, 'type')
    : undefined
}

/** `class MayAttribute(string right) : TypeFilterAttribute(typeof(RightFilter))` */
function filterBehind(tracer: Tracing, type: Located<'type'>): Value {
  if (!foreignBase(tracer, type, /^(?:Type|Service)Filter(?:Attribute)?$/)) return type
  const { code, module } = type
  const name =
    /\btypeof\((\w+)\)/.exec(tracer.program.excerpt(module.path, code.line, code.lastLine))?.[1] ?? ''
  const inner = code.inner.find((one) => one.name === name)
  if (inner) return { ...type, code: inner }
  return tracer.names.find(module, name, 'type') ?? type
}

/** `class StaffAttribute() : RoleAttribute(Role.Staff)`: the one of them that looks at requests. */
function filtering(tracer: Tracing, type: Value, depth = 0): Located<'type'> | undefined {
  if (type.is !== 'type') return undefined
  if (type.code.methods.some((one) => /^On\w+Execut|^OnAuthoriz/.test(one.name))) return type
  for (const base of depth < 10 ? type.code.bases : []) {
    const of = tracer.meanings.of({ type: base, module: type.module })
    const found =
      of.is === 'defined' &&
      filtering(tracer, { is: 'type', code: of.code, module: of.module, statics: new Map() }, depth + 1)
    if (found) return found
  }
  return undefined
}

const meantBy = (tracer: Tracing, module: Module, mark: Mark): Value | undefined =>
  /^(?:Type|Service)Filter$/.test(mark.name)
    ? filterNamed(tracer, module, mark)
    : typeOf(tracer, module, mark.name)

/** `class StreamFilter : AuthorizeFilter` with a method of its own, which leaves it to that one only at times. */
const asksAtTimes = (tracer: Tracing, type: Value): boolean =>
  type.is === 'type' &&
  foreignBase(tracer, type, /^AuthorizeFilter$/) !== '' &&
  type.code.methods.some(({ name }) => name.startsWith('OnAuthorization'))

/** A filter of the program's own. */
export interface Filter {
  /** It meets each request before the handler. */
  runs?: Located<'function'> | undefined
  /** It makes something else of what the handler gives back. */
  wraps?: Located<'function'> | undefined
  source: string
  /** It stands before all controllers. */
  isForAll?: true
  /** Settings decide whether it is there: `if (settings.Guests != null) options.Filters.Add(…)` */
  isOptional?: boolean
}

const changesResult =
  /\.(?:Result|Value)\s*=(?!=)[\s\S]*\.Value\b|\.Value\b[\s\S]*\.(?:Result|Value)\s*=(?!=)/

function filterIn(tracer: Tracing, said: Value | undefined): Filter | undefined {
  const type = said?.is === 'type' ? filtering(tracer, filterBehind(tracer, said)) : undefined
  if (!type || asksAtTimes(tracer, type)) return undefined
  const { code, module } = type
  const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
  const named = (names: RegExp) => {
    const method = code.methods.find(({ name }) => names.test(name))
    return method && methodOf(method, code, module)
  }
  const runs = named(/^OnAuthorization|^On(?:Action|Resource|PageHandler)Executi/)
  const after = named(/^OnResultExecuti|^OnActionExecuted|^OnActionExecutionAsync/)
  const text = after ? tracer.program.excerpt(module.path, after.code.line, after.code.lastLine) : ''
  const wraps = changesResult.test(text) ? after : undefined
  return runs || wraps ? { runs, wraps, source } : undefined
}

/** The one that an attribute stands for. */
export const filterOf = (tracer: Tracing, module: Module, mark: Mark): Filter | undefined =>
  filterIn(tracer, meantBy(tracer, module, mark))

/** That of a class: `options.Filters.Add<KeyFilter>()` */
export const filterBy = (tracer: Tracing, module: Module, name: string): Filter | undefined =>
  name ? filterIn(tracer, typeOf(tracer, module, name)) : undefined

const describing =
  /^(?:\w*(?:Api|Controller)|IgnoreAnti|With|Has|Is|Map|To|Accept|Produces|Consumes|Disable|Enable|Exclude|Cache|Report|Short|Add$|Finally|Http|Route|Api|Swagger|OpenApi|RemoteService|UnitOfWork|Endpoint|Request(?:Size|Form|Timeout)|Response|Output|Action|Non|Area|Tags|Display|Description|Obsolete|Suppress|Debugger|Unconditional|Type|Service|Format|Feature|Require(?:Cors|Feature|Host|RateLimiting|Https))/
const asks = /auth|permission|role|scope|sign|protect|token(?<!forgerytoken)|key|user|sso/i

/** Whether that only says more of an endpoint, and refuses no request: `.HasApiVersion(1)`, `[ResponseCache]`. */
export const describes = (name: string): boolean =>
  !asks.test(name) && (describing.test(name) || isHarmless(name))

/** An attribute of a package that isn't here, which may ask for a sign-in: `[RequireSso]`. */
export const isUnreadMark = (tracer: Tracing, module: Module, mark: Mark): boolean => {
  const type = meantBy(tracer, module, mark)
  return type?.is === 'type' ? asksAtTimes(tracer, type) : !describes(mark.name)
}

/** An attribute of the program's own that builds on one of the framework: that, and what it was made with. */
export function madeOf(
  tracer: Tracing,
  marks: Marks,
  module: Module,
  { name, args }: Mark,
  wanted: RegExp,
): { base: string; made: Value; above: Outside | undefined } | undefined {
  const type = typeOf(tracer, module, name)
  const base = type?.is === 'type' && foreignBase(tracer, type, wanted)
  if (!base) return undefined
  const given = args.filter((one) => !one.name).map((one) => tracer.evaluate(one.value, marks.scope))
  const made = tracer.call(type, given, module)
  const above = made.is === 'object' ? oneOf(made.members.get('super')) : undefined
  return { base, made, above: above?.is === 'outside' ? above : undefined }
}

/** `[VersionedRoute("cars")]` of a package that isn't here, which may put something before that. */
const packagedRoute = (template: Value | undefined): RouteMark | undefined =>
  oneOf(template).is === 'text'
    ? { methods: [], paths: [`${hole('basePath')}/${pathIn(template).replace(/^\//, '')}`] }
    : undefined

/** `[MqttRoute("cars/{id}")]` names no address that anybody could ask over HTTP. */
const isOfOtherProtocol = /^(?:Mqtt|Coap|Amqp|Nats|Kafka|WebSocket)\w*Route$/i

/** `class GetByIdAttribute : HttpGetAttribute`, or one that provides a `Template` and perhaps `HttpMethods`. */
function ownMark(tracer: Tracing, marks: Marks, module: Module, mark: Mark): RouteMark | undefined {
  if (isOfOtherProtocol.test(mark.name)) return undefined
  if (/\wRoute$/.test(mark.name) && !typeOf(tracer, module, mark.name))
    return packagedRoute(marks.value(mark))
  const own = madeOf(
    tracer,
    marks,
    module,
    mark,
    /^(?:Http\w+Attribute|\w*RouteAttribute|IRouteTemplateProvider)$/,
  )
  if (!own) return undefined
  const { base, made, above } = own
  if (/\wRouteAttribute$/.test(base)) return packagedRoute(above?.args?.[0] ?? marks.value(mark))
  const verb = verbs[base.replace(/Attribute$/, '')]
  const said = above?.path === routeMade ? routeIn(above) : tracer.member(made, 'Template', module)
  const listed = itemsOf(tracer.member(made, 'HttpMethods', module)).flatMap((one) => plainTextOf(one) ?? [])
  const path = oneOf(said).is === 'text' ? [pathIn(said)] : []
  return { methods: verb ? [verb] : listed, paths: path }
}

/**
 * Whether the marks of routes in a class mean something though it is no controller: a package makes endpoints of them,
 * or the program itself says what its controllers are.
 */
export const isMadeAnswering = (tracer: Tracing, code: TypeCode, module: Module): boolean =>
  groupOf(tracer, new Marks(tracer, module, code), module, code.marks) !== undefined ||
  foreignBase(tracer, { is: 'type', code, module, statics: new Map() }, /^(?!I[A-Z])./) !== '' ||
  tracer.program.building('csharp', 'ControllerFeatureProvider').length > 0

/** The first thing of the framework of such a name that a type builds on. */
export function foreignBase(
  tracer: Tracing,
  type: Value & { is: 'type' },
  wanted: RegExp,
  depth = 0,
): string {
  for (const base of type.code.bases) {
    const of = tracer.meanings.of({ type: base, module: type.module })
    const found =
      of.is === 'foreign'
        ? of.name
        : of.is === 'defined' && depth < 10
          ? foreignBase(
              tracer,
              { is: 'type', code: of.code, module: of.module, statics: new Map() },
              wanted,
              depth + 1,
            )
          : ''
    if (wanted.test(found)) return found
  }
  return ''
}

const routeMade = 'aspnet.route'

/** What `new RouteAttribute("users")` was made with. */
export const routeIn = (value: Value): Value | undefined =>
  value.is === 'outside' && value.path === routeMade ? (value.data as Value | undefined) : undefined

/** `: base("{id:int}")` in such an attribute. */
export const routeAttributes = Object.fromEntries(
  ['Route', ...Object.keys(verbs)].map((name) => [
    `${name}Attribute`,
    ({ args }: { args: Value[] }) => outside(routeMade, args[0] ? { data: args[0] } : {}),
  ]),
)
