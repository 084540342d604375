import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import { membersOf, oneOf, outside, pathIn, plainTextOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import { methodOf } from './marks'

// `MapControllerRoute("login", "login", new { controller = "Customer", action = "Login" })` gives an action its address.

type Addresses = Map<string, Set<string>>

const found = (tracer: Tracing): Addresses => {
  const known = (tracer.found.get('aspnet pages') as Addresses | undefined) ?? new Map()
  tracer.found.set('aspnet pages', known)
  return known
}

const keyOf = (controller: string, action: string) => `${controller}/${action}`.toLowerCase()

const says = /\bMap(?:Area)?ControllerRoute\(/

/** Program files that say where pages stand, though only the framework calls them. */
function readAll(tracer: Tracing): void {
  const { program } = tracer
  for (const path of program.paths) {
    if (!/(?:Program|Startup|Endpoint|Rout)\w*\.cs$/.test(path)) continue
    if (!says.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))) continue
    const module = program.module(path)
    for (const { code } of module?.types.values() ?? []) {
      for (const method of code.methods) {
        const takesRoutes = method.parameters.some(
          ({ type }) => type?.is === 'named' && /RouteBuilder$/.test(type.name),
        )
        if (!takesRoutes || !says.test(program.excerpt(path, method.line, method.lastLine))) continue
        const args = method.parameters.map(({ type }) =>
          type ? tracer.instance({ type, module: module! }) : unknown,
        )
        tracer.limited(20_000, () => tracer.call(methodOf(method, code, module!), args, module!))
      }
    }
  }
}

/** The addresses that a program names for an action. */
export function pagesOf(tracer: Tracing, controller: string, action: string): string[] {
  if (!tracer.found.has('aspnet pages')) {
    found(tracer)
    readAll(tracer)
  }
  return [...(found(tracer).get(keyOf(controller, action)) ?? [])]
}

const map: Native = (call: Call) => {
  const { args, named, tracer } = call
  const rest = args.map(oneOf)
  const defaults = oneOf(named.get('defaults') ?? rest.find(({ is }) => is === 'object'))
  const [controller, action] = ['controller', 'action'].map((name) =>
    plainTextOf(membersOf(defaults).get(name)),
  )
  const texts = rest.filter(({ is }) => is === 'text')
  const pattern: Value | undefined = named.get('pattern') ?? texts.at(-1)
  if (!controller || !action || !pattern) return outside('aspnet.Pages')
  const path = `/${pathIn(pattern).replace(/^\/+|\/+$/g, '')}`
  const known = found(tracer).get(keyOf(controller, action)) ?? new Set()
  found(tracer).set(keyOf(controller, action), known.add(path))
  return outside('aspnet.Pages')
}

export const pages: Knowledge['calls'] = each('any.MapControllerRoute any.MapAreaControllerRoute', map)
