/*
 * Finds routes that a program registers with a router class of its own. It first checks that such
 * a class really stores handlers, then goes through the files that make one and reads their calls
 * at the top level. Each call with a path and a function becomes a route on one shared router. The
 * caller supplies the style of the paths and what parameters of certain names stand for.
 */
import type { FunctionCode, Statement } from '../../code'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import { type Module, oneOf, outside, pathIn, unknown, type Value } from '../../program/values'
import { answerWith } from '../answered-value'
import { followHandlers } from '../follow-handlers'
import type { PathStyle } from '../path-styles'
import { type Reading, type Router, Routers } from '../routes'

// A program may look up itself what answers a request: a class of its own keeps the handlers by their addresses.

const names = ['Router', 'HttpRouter', 'ApiRouter', 'WebRouter']
/**
 * Both `del` and `delete` lead to DELETE. A call by a name outside this map is not a route.
 */
const methods = new Map(
  Object.entries({ get: 'GET', post: 'POST', put: 'PUT', patch: 'PATCH', delete: 'DELETE', del: 'DELETE' }),
)
/**
 * A cheap look at the text, so that only files which make a router and then add to it are loaded
 * and run.
 */
const adds = /\bnew (?:\w*\.)?(?:Http|Api|Web)?Router\([\s\S]*\.(?:get|post|put|patch|del|delete)\(\s*['"`]/

/** `get(path, handler)`, `post(path, handler)` and one more of that kind, none of which hands it to a framework. */
const keepsHandlers = (module: Module, { program }: Tracing): boolean =>
  names.some((name) => {
    const type = module.types.get(name)?.code
    // A `get(key)` with one parameter only looks something up, so it does not count.
    const own = type?.methods.filter((code) => methods.has(code.name) && code.parameters.length > 1) ?? []
    const texts = own.map(({ line, lastLine }) => program.excerpt(module.path, line, lastLine))
    // At least three such methods are needed, and each has to store something: `routes[path] =
    // handler` fits, while the comparison `routes[path] === handler` does not.
    return own.length > 2 && texts.every((text) => /\]\s*=[^=]|\.(?:push|set)\(/.test(text))
  })

const areRead = new Noted<true>()

export function readOwnRouters(tracer: Tracing, style: PathStyle, context: Record<string, string>): void {
  const { program } = tracer
  if (areRead.in(tracer)) return
  // Set before the search, so that a program without such a class is not searched again either.
  areRead.set(tracer, true)
  const makers = names.flatMap((name) => program.defining('javascript', name))
  if (!makers.some((module) => keepsHandlers(module, tracer))) return
  const router = Routers.of(tracer).make(style)
  const known = Routers.of(tracer).modules
  for (const path of program.paths) {
    if (!/\.[cm]?[jt]s$/.test(path) || !adds.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)))
      continue
    const module = program.module(path)
    if (!module || known.has(module)) continue
    // The module has to run first, since `addRoute` evaluates arguments by the names in its scope.
    tracer.run(module)
    for (const one of module.code.body) addRoute(tracer, module, router, one, context)
  }
}

/** `router.get('api/users/:id', async (path, ctx) => …)` */
function addRoute(
  tracer: Tracing,
  module: Module,
  router: Router,
  one: Statement,
  context: Record<string, string>,
): void {
  const call = one.is === 'do' && one.value.is === 'call' ? one.value : undefined
  const method = call?.to.is === 'member' ? methods.get(call.to.name) : undefined
  // Only calls on a plain name fit, such as `router.get(…)`; a chain like `router.get(…).post(…)`
  // does not.
  if (!call || !method || call.to.is !== 'member' || call.to.of.is !== 'name') return
  const [path, handler] = call.args.map(({ value }) => tracer.evaluate(value, module.scope))
  const answer = oneOf(handler)
  if (oneOf(path).is !== 'text' || answer.is !== 'function') return
  // Parameters are told apart by name, not by place. If `context` knows only `ctx`, then `(path,
  // ctx)` gets unknown first and the outside value second.
  const given = ({ parameters }: FunctionCode): Value[] =>
    parameters.map(({ name }) => (context[name] ? outside(context[name]) : unknown))
  const read = (reading: Reading) =>
    followHandlers(reading, () => given(answer.code), answerWith(reading.contract))
  router.add({
    is: 'route',
    route: { method, path: pathIn(path), module, line: call.line, handlers: [answer], read },
  })
}
