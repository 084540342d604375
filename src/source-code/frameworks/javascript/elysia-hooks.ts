import type { FunctionCode } from '../../code'
import type { Call, Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { itemsOf, membersOf, oneOf, plainTextOf, type Value } from '../../program/values'
import { Router } from '../routes'

// What Elysia runs before a handler: hooks of the same instance, those that a plugin hands on to whoever uses it, and
// macros that a route turns on by their names.

interface Hook {
  value: Value
  /** `scoped` ones also stand before the routes of the next instance around, `global` ones before all. */
  reach: string
}

const hooks = once((): Map<Router, Hook[]> => new Map())
const macros = once((): Map<string, Value> => new Map())

/** `derive` and `resolve` add what they give back to the context; other hooks answer with it. */
const deriving = new WeakSet<FunctionCode>()
export const isDeriving = (code: FunctionCode): boolean => deriving.has(code)

const routerOf = ({ self }: Call): Router | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' && one.data instanceof Router ? one.data : undefined
}

function stand(call: Call, value: Value, reach: string): void {
  const router = routerOf(call)
  router?.add({ is: 'guards', guards: [value] })
  if (!router || reach === 'local') return
  const known = hooks(call.tracer)
  known.set(router, [...(known.get(router) ?? []), { value, reach }])
}

const before = (value: Value | undefined, isAdding = false): Value[] => {
  const all = value ? (itemsOf(value).length > 0 ? itemsOf(value) : [value]) : []
  const found = all.filter((one) => oneOf(one).is === 'function')
  if (isAdding) for (const one of found.map(oneOf)) if (one.is === 'function') deriving.add(one.code)
  return found
}

/** `.derive(…)`, `.onBeforeHandle({ as: 'scoped' }, …)` */
export const hook =
  (isAdding: boolean): Native =>
  (call) => {
    const reach = plainTextOf(membersOf(call.args[0]).get('as')) ?? 'local'
    for (const one of call.args.flatMap((arg) => before(arg, isAdding))) stand(call, one, reach)
    return call.self
  }

/** `.as('scoped')` hands on all hooks that stand there so far. */
export const handOn: Native = (call) => {
  const router = routerOf(call)
  const said = plainTextOf(call.args[0] && (membersOf(call.args[0]).get('as') ?? call.args[0]))
  const all = router?.entries.flatMap((one) => (one.is === 'guards' ? one.guards : [])) ?? []
  const reach = said === 'global' ? 'global' : 'scoped'
  if (router)
    hooks(call.tracer).set(
      router,
      all.map((value) => ({ value, reach })),
    )
  return call.self
}

/** A plugin brings its hooks along, but for those that are its own. */
export function takeHooks(call: Call, from: Router): void {
  for (const { value, reach } of hooks(call.tracer).get(from) ?? [])
    stand(call, value, reach === 'global' ? reach : 'local')
}

/** `.macro('auth', { resolve })`, `.macro({ auth: { resolve }, roles: (roles) => ({ beforeHandle }) })` */
export const macro: Native = ({ tracer, args, self, module }) => {
  const [first, second] = args
  const name = plainTextOf(first)
  const said = first?.is === 'function' ? tracer.call(first, [], module) : first
  if (name && second) macros(tracer).set(name, second)
  else for (const [key, value] of membersOf(said)) macros(tracer).set(key, value)
  return self
}

/** The functions that options of a route or a group put before its handler. */
export function hooksIn(tracer: Tracing, options: Value | undefined, module: Call['module']): Value[] {
  return [...membersOf(options)].flatMap(([name, value]) => {
    if (/^(?:beforeHandle|transform)$/.test(name)) return before(value)
    if (/^(?:derive|resolve)$/.test(name)) return before(value, true)
    const known = macros(tracer).get(name)
    if (!known || (value.is === 'constant' && value.value === false)) return []
    const made = oneOf(known)
    return hooksIn(tracer, made.is === 'function' ? tracer.call(made, [value], module) : made, module)
  })
}
