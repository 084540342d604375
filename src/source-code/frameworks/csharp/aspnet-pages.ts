import type { Call, Knowledge, Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { methodOf } from '../marks'

// `MapControllerRoute("login", "login", new { controller = "Customer", action = "Login" })` gives an action its address.

interface Page {
  path: string
  area: string
  /** Where the program says which one it answers. */
  verb?: string
}

type Addresses = Map<string, Page[]>

const found = once((): Addresses => new Map())
const areRead = once((tracer: Tracing) => readAll(tracer))

/** `MapRoute("Json", "json/{action}", new { controller = "Json" })` */
const anyAction = '*'

const keyOf = (controller: string, action: string) => `${controller}/${action}`.toLowerCase()

const says = /\bMap(?:(?:Area)?Controller)?Route\(/
/** Or a method of its own that does. */
const reaches = /\bMap(?:(?:Area)?Controller)?Route\(|\b(?:Register|Map|Add)\w*Routes?\(/

/** Program files that say where pages stand, though only the framework calls them. */
function readAll(tracer: Tracing): void {
  const { program } = tracer
  for (const path of program.paths) {
    if (!/(?:Program|Startup|Endpoint|Rout)\w*\.cs$/.test(path)) continue
    const whole = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    if (!says.test(whole)) continue
    const module = program.module(path)
    for (const { code } of module?.types.values() ?? []) {
      for (const method of code.methods) {
        const takesRoutes = method.parameters.some(
          ({ type }) => type?.is === 'named' && /RouteBuilder$|^RouteCollection$/.test(type.name),
        )
        const source = program.excerpt(path, method.line, method.lastLine)
        // What others of its type hand something to is followed from there.
        const isPart = whole.split(new RegExp(`\\b${method.name}\\(`)).length > 2
        if (!takesRoutes || isPart || !reaches.test(source)) continue
        const args = method.parameters.map(({ type }) =>
          type ? tracer.instance({ type, module: module! }) : unknown,
        )
        tracer.limited(20_000, () => tracer.call(methodOf(method, code, module!), args, module!))
      }
    }
  }
}

/** The addresses that a program names for an action; one in an area has none of those that are for others. */
export function pagesOf(tracer: Tracing, controller: string, action: string, area: string): Page[] {
  if (found(tracer).size === 0) areRead(tracer)
  const pages = found(tracer)
  const own = pages.get(keyOf(controller, action)) ?? pages.get(keyOf(controller, anyAction)) ?? []
  return own.filter((one) => !area || one.area === area)
}

const map: Native = (call: Call) => {
  const { args, named, tracer } = call
  const rest = args.map(oneOf)
  const defaults = oneOf(named.get('defaults') ?? rest.find(({ is }) => is === 'object'))
  const [controller, said, own] = ['controller', 'action', 'area'].map((name) =>
    plainTextOf(membersOf(defaults).get(name)),
  )
  const texts = rest.filter(({ is }) => is === 'text')
  const pattern: Value | undefined = named.get('pattern') ?? texts.at(-1)
  const has = (variable: string) => allOf(pattern).some((one) => pathIn(one).includes(`{${variable}`))
  const action = has('action') ? anyAction : said
  // `{controller}/{action}/{id?}` holds for all, whatever it begins with: `usualRoute` reads it.
  if (!controller || !action || !pattern || has('controller')) return outside('aspnet.Pages')
  // `MapAreaControllerRoute("News", "Feeds", "news", …)`
  const area = own ?? (texts.length > 2 ? plainTextOf(texts[1]) : undefined) ?? ''
  const verb = verbIn([...named.values(), ...rest])
  const pages = new Map(
    found(tracer)
      .get(keyOf(controller, action))
      ?.map((one) => [one.path, one]),
  )
  for (const one of allOf(pattern)) {
    const path = `/${pathIn(one).replace(/^\/+|\/+$/g, '')}`
    pages.set(path, { path, area, ...(verb && { verb }) })
  }
  found(tracer).set(keyOf(controller, action), [...pages.values()])
  return outside('aspnet.Pages')
}

/** `constraints: new { httpMethod = new HttpMethodRouteConstraint("PUT") }` */
function verbIn(values: readonly Value[]): string | undefined {
  const limits = values.flatMap((one) => [...membersOf(one).values()]).map(oneOf)
  const found = limits.find((one) => one.is === 'outside' && one.path === limited)
  return found?.is === 'outside' ? plainTextOf(found.args?.[0])?.toUpperCase() : undefined
}
const limited = 'aspnet.Methods'

export const pages: Knowledge['calls'] = {
  ...each('any.MapControllerRoute any.MapAreaControllerRoute any.MapRoute', map),
  ...each('HttpMethodRouteConstraint HttpMethodConstraint', ({ args }) => outside(limited, { args })),
}
