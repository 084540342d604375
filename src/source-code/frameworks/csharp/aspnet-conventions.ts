import type { Call, Knowledge, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  hole,
  isTrue,
  type Located,
  membersOf,
  oneOf,
  outside,
  pathIn,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { dashed } from '../dashed'
import { joinPaths } from '../routes'
import { noteJson } from './aspnet-json'
import { routeIn } from './aspnet-marks'
import { noteOptions } from './aspnet-settings'
import { noteUnread } from './aspnet-sign-in'

// What a program says once for the addresses of all its controllers.

interface Conventions {
  /** Stands before those that do not begin with a slash. */
  prefix: string
  /** What stands in brackets besides `[controller]` and its like. */
  tokens: Map<string, string>
  /** How the name of a controller is written in an address. */
  written: (name: string) => string
}

export const conventionsOf = once(
  (): Conventions => ({ prefix: '', tokens: new Map(), written: (name) => name }),
)

/** `new RoutePrefixConvention(new RouteAttribute("api/v1"))`, or one that is given the text alone. */
function prefixSaid(tracer: Tracing, value: Value, depth = 0): string | undefined {
  const one = oneOf(value)
  const said = textOf(routeIn(one))
  if (said !== undefined || depth > 3) return said
  const parts = one.is === 'object' ? [...one.members.values()] : one.is === 'outside' ? (one.args ?? []) : []
  for (const part of parts) {
    const found = prefixSaid(tracer, part, depth + 1)
    if (found !== undefined) return found
  }
  return isAboutRoutes(tracer, one) ? parts.map(textOf).find((part) => part !== undefined) : undefined
}

/** The text of the class that a thing is made of. */
function sourceOf(tracer: Tracing, one: Value): string {
  const meaning = one.is === 'object' && one.type ? tracer.meanings.of(one.type) : undefined
  if (meaning?.is !== 'defined') return ''
  const { line, lastLine } = meaning.code
  return tracer.program.excerpt(meaning.module.path, line, lastLine)
}

const isAboutRoutes = (tracer: Tracing, one: Value): boolean =>
  one.is === 'outside'
    ? /RoutePrefix|AttributeRouteModel/.test(one.path)
    : sourceOf(tracer, one).includes('AttributeRouteModel')

/** `new RouteAttribute($"v{version}")`, where the namespace of a controller says that: `Shop.V2.Controllers` */
const versionOfSpace = hole('version')

/** What stands before the addresses of a controller of this namespace. */
export const prefixIn = ({ prefix }: Conventions, space: string): string =>
  prefix.replace(versionOfSpace, (whole) => /\.V(\d+)(?=\.|$)/.exec(space)?.[1] ?? whole)

/** What it only makes while it looks at a controller: `CombineAttributeRouteModel(new(new RouteAttribute("api")), …)`. */
function prefixMade(tracer: Tracing, one: Value): string | undefined {
  const source = sourceOf(tracer, one)
  const [, given] = /\bnew\s+RouteAttribute\(\s*([^()]+)\)/.exec(source) ?? []
  if (!given || !source.includes('CombineAttributeRouteModel')) return undefined
  const [, before, after] = /^\$"([^"{}]*)\{\w+\}([^"{}]*)"\s*$/.exec(given) ?? []
  if (before !== undefined && /\bControllerType\b[^;]*\bNamespace\b/.test(source))
    return `${before}${versionOfSpace}${after}`
  const isForAll = !/\bif\s*\([^;{]*\bController(?:Type|Name)\b/.test(source)
  return (isForAll && /^"([^"]*)"\s*$/.exec(given)?.[1]) || hole('basePath')
}

/** `new TokenConvention("office", "/admin")`, which puts one for the other in all addresses. */
function isAboutTokens(tracer: Tracing, one: Value): boolean {
  return (
    membersOf(one).size === 2 && /ReplaceTokens|\.Template\s*=[^;]*\.Replace\(/.test(sourceOf(tracer, one))
  )
}

const options =
  (path: string) =>
  ({ tracer, args, module, self }: Call): Value | undefined => {
    const change = args.find((one): one is Located<'function'> => one.is === 'function')
    if (change) tracer.call(change, [outside(path)], module)
    return self
  }

/** `new AuthorizeControllersConvention("staff")` closes those that it means. */
const isAboutAccess = (tracer: Tracing, one: Value) =>
  /Authori[sz]/.test(one.is === 'outside' ? one.path : sourceOf(tracer, one))

const add = (call: Call): Value => {
  const { tracer, args } = call
  const one = oneOf(args.at(-1))
  if (isAboutAccess(tracer, one)) noteUnread(call)
  const conventions = conventionsOf(tracer)
  if (one.is === 'outside' && /RouteTokenTransformer/.test(one.path)) conventions.written = dashed
  if (isAboutTokens(tracer, one)) {
    const [name, value] = [...membersOf(one).values()]
    conventionsOf(tracer).tokens.set(textOf(name) ?? '', pathIn(value))
    return unknown
  }
  const prefix = prefixSaid(tracer, one) ?? prefixMade(tracer, one)
  if (prefix) conventions.prefix = joinPaths(conventions.prefix, prefix)
  return unknown
}

export const conventions: Knowledge['calls'] = {
  ...each(
    'any.AddControllers any.AddControllersWithViews any.AddMvc any.AddMvcCore any.AddMvcOptions',
    options('MvcOptions'),
  ),
  ...each('MvcOptions.Conventions.Add MvcOptions.Conventions.Insert', add),
  'any.AddRouting': options('RouteOptions'),
  // `services.Configure<RouteOptions>(options => …)`
  'any.Configure': (call) => {
    noteOptions(call)
    const type = call.types[0]?.type
    if (type?.is === 'named' && /Json(?:\w*Options|Settings)$/.test(type.name)) noteJson(call)
    return type?.is === 'named' ? options(type.name)(call) : call.self
  },
  'RouteOptions.LowercaseUrls=': ({ tracer, args }) => {
    if (isTrue(args[0])) conventionsOf(tracer).written = (name) => name.toLowerCase()
    return unknown
  },
}
