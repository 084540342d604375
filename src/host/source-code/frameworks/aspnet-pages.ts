import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import { allOf, membersOf, oneOf, outside, pathIn, plainTextOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import { methodOf } from './marks'

// `MapControllerRoute("login", "login", new { controller = "Customer", action = "Login" })` gives an action its address.

/** By their paths, with the areas that they are for. */
type Addresses = Map<string, Map<string, string>>

const found = (tracer: Tracing): Addresses => {
  const known = (tracer.found.get('aspnet pages') as Addresses | undefined) ?? new Map()
  tracer.found.set('aspnet pages', known)
  return known
}

const keyOf = (controller: string, action: string) => `${controller}/${action}`.toLowerCase()

const says = /\bMap(?:Area)?ControllerRoute\(/
/** Or a method of its own that does. */
const reaches = /\bMap(?:Area)?ControllerRoute\(|\b(?:Register|Map|Add)\w*Routes?\(/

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
          ({ type }) => type?.is === 'named' && /RouteBuilder$/.test(type.name),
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
export function pagesOf(tracer: Tracing, controller: string, action: string, area: string): string[] {
  if (!tracer.found.has('aspnet pages')) {
    found(tracer)
    readAll(tracer)
  }
  const own = [...(found(tracer).get(keyOf(controller, action)) ?? [])]
  return own.flatMap(([path, of]) => (!area || of === area ? [path] : []))
}

const map: Native = (call: Call) => {
  const { args, named, tracer } = call
  const rest = args.map(oneOf)
  const defaults = oneOf(named.get('defaults') ?? rest.find(({ is }) => is === 'object'))
  const [controller, action, own] = ['controller', 'action', 'area'].map((name) =>
    plainTextOf(membersOf(defaults).get(name)),
  )
  const texts = rest.filter(({ is }) => is === 'text')
  const pattern: Value | undefined = named.get('pattern') ?? texts.at(-1)
  if (!controller || !action || !pattern) return outside('aspnet.Pages')
  const known = found(tracer).get(keyOf(controller, action)) ?? new Map<string, string>()
  // `MapAreaControllerRoute("News", "Feeds", "news", …)`
  const area = own ?? (texts.length > 2 ? plainTextOf(texts[1]) : undefined) ?? ''
  for (const one of allOf(pattern)) known.set(`/${pathIn(one).replace(/^\/+|\/+$/g, '')}`, area)
  found(tracer).set(keyOf(controller, action), known)
  return outside('aspnet.Pages')
}

export const pages: Knowledge['calls'] = each('any.MapControllerRoute any.MapAreaControllerRoute', map)
