import type { FrameworkId } from '../../codescan/model/frameworks'
import type { FunctionCode, Parameter } from '../code'
import { foldersAbove, within } from '../program/links/paths'
import type { Tracing } from '../program/natives'
import { type Module, object, oneOf, unknown, type Value } from '../program/values'
import { frameworks } from './frameworks'
import { type Router, Routers, routerValue } from './routes'

/** What is handed around in a program of each framework, and a word of those who answer its requests. */
const routers: Partial<Record<FrameworkId, { path: string; word: RegExp }>> = {
  fastify: { path: 'fastify.FastifyInstance', word: /\breply\b|\bfastify\b/ },
  koa: { path: '@koa/router', word: /\bctx\b/ },
  hono: { path: 'hono.Hono', word: /\bc\.(?:json|text|req)\b/ },
  express: { path: 'express.Router', word: /\bres\b/ },
  flask: { path: 'flask.Blueprint', word: /\bflask\b/ },
  fastapi: { path: 'fastapi.APIRouter', word: /\bfastapi\b/ },
}

const names = 'app application router server api route routes fastify blueprint bp'.split(' ')
const isRouterName = new RegExp(`^\\$?(?:${names.join('|')}|\\w+(?:Router|App))$`)
const adds = new RegExp(
  `\\b(?:${names.join('|')}|\\w+(?:Router|App))\\.(?:get|post|put|patch|delete|all|route|add_url_rule|add_api_route)\\(\\s*f?["'\`]/`,
)

/** Whether code may add routes to something that it is given. */
export const mayTakeRouter = (text: string): boolean => adds.test(text)

/** The framework that a file is written for, of those that a program uses. */
function frameworkOf({ program }: Tracing, { path, language }: Module, ids: readonly FrameworkId[]) {
  const own = ids.filter((id) => routers[id])
  const text = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  const folder = [...foldersAbove(path)].find((one) => program.settings.has(within(one, 'package.json')))
  const about = folder === undefined ? undefined : program.settings.get(within(folder, 'package.json'))
  // Pages have routers as well.
  if (language === 'javascript' && about && !/"(?:express|fastify|hono|koa|@koa\/router)"/.test(about))
    return undefined
  return own.find((id) => routers[id]!.word.test(text)) ?? own[0]
}

/**
 * `module.exports = (app) => app.get('/users', list)`: a package that goes through a folder calls this with a router,
 * or the program does in a way that can't be followed.
 */
export function followHanded(tracer: Tracing, module: Module, ids: readonly FrameworkId[]): void {
  const id = frameworkOf(tracer, module, ids)
  if (!id) return
  const { path } = routers[id]!
  const { style } = frameworks[id]
  tracer.run(module)
  const router = Routers.of(tracer).make(style)
  const value = routerValue(path, router)
  const named = object(names.map((name) => [name, value]))
  /** `(apiRouter: ApiRouter)`: a class of the program's own that builds on nothing is no part of the framework. */
  const isOther = ({ type }: Parameter) => {
    const meaning = type && tracer.meanings.of({ type, module })
    return meaning?.is === 'defined' && meaning.code.sort === 'class' && meaning.code.bases.length === 0
  }
  const given = ({ parameters }: FunctionCode) =>
    parameters.map((one) => (isRouterName.test(one.name) && !isOther(one) ? value : one.to ? named : unknown))
  const follow = (one: Value, code: FunctionCode) => {
    const text = tracer.program.excerpt(module.path, code.line, code.lastLine)
    if (adds.test(text)) tracer.limited(20_000, () => tracer.call(one, given(code), module))
  }
  for (const one of functionsOf(tracer, module)) follow(one, one.code)
  for (const type of module.types.values()) {
    const { methods } = type.code
    // `constructor(private app) {} register() { this.app.get('/users', list) }`
    const maker = methods.find(({ name }) => /^(?:constructor|__init__)$/.test(name))
    if (!adds.test(tracer.program.excerpt(module.path, type.code.line, type.code.lastLine))) continue
    const self = tracer.limited(20_000, () => tracer.call(type, maker ? given(maker) : [], module))
    for (const code of methods)
      if (code !== maker) follow({ is: 'function', code, scope: module.scope, self }, code)
  }
  if (!answers(router)) router.entries.length = 0
}

/** Clients and routers of pages are told addresses, too, but no function of the program that answers. */
const answers = (router: Router): boolean =>
  router.entries.some((entry) =>
    entry.is === 'route'
      ? entry.route.handlers.some((handler) => oneOf(handler).is === 'function')
      : entry.is === 'router' && answers(entry.router),
  )

type Callable = Extract<Value, { is: 'function' }> & { code: FunctionCode }

function functionsOf(tracer: Tracing, module: Module): Callable[] {
  const given = ['default', '*', ...(module.code.exports ?? []).map(({ as }) => as)].flatMap(
    (as) => tracer.names.exported(module, as ?? 'default', 'value') ?? [],
  )
  const all = [...module.scope.names.values(), ...given].flatMap((value) => {
    const one = oneOf(value)
    return one.is === 'object' ? [...one.members.values()].map(oneOf) : [one]
  })
  const functions = all.flatMap((one) => (one.is === 'function' ? [one] : []))
  return [...new Map(functions.map((one) => [one.code, one])).values()]
}
