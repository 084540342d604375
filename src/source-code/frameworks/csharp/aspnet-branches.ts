import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import { Noted } from '../../program/once'
import { type Located, oneOf, outside, pathIn, unknown, type Value } from '../../program/values'
import { braces, type PathStyle } from '../path-styles'
import { Router, Routers, routerValue } from '../routes'
import { readHandler } from './aspnet-handlers'
import { writeFor } from './aspnet-json'
import { onlyWhere } from './aspnet-middleware'
import { noteSignIn } from './aspnet-sign-in'
import { withVersions } from './aspnet-versions'

// `app.Map("/admin", branch => …)`: all that a part of a program answers stands below a path.

const simple = braces()

/** `{name:regex(^[[a-z]]{{1,8}}$)}`: the brackets and braces of a rule stand there twice. */
const withPlainRules = (path: string) =>
  path.replace(
    /:regex\(((?:[^{}]|\{\{|\}\})*)\)(?=[:?}])/g,
    (_, rule: string) => `:${rule.replace(/([[\]{}])\1/g, '$1')}`,
  )

export const style: PathStyle = {
  forms: (path) => withVersions(withPlainRules(path), () => []).flatMap((one) => simple.forms(one)),
}
const builder = 'IApplicationBuilder'

/** What a call adds to, whatever was called on it before; without one, a program of its own. */
function builderOf({ tracer, self }: Call): Router {
  for (let one = oneOf(self); one.is === 'outside'; one = oneOf(one.self)) {
    if (one.data instanceof Router) return one.data
    if (!one.self) break
  }
  return Routers.of(tracer).make(style, true)
}

/** A handler is called with a request, this with something that can be put together. */
function isBranch({ tracer }: Call, { code, scope }: Located<'function'>): boolean {
  const [parameter, another] = code.parameters
  if (!parameter || another) return false
  if (parameter.type?.is === 'named') return parameter.type.name === builder
  const source = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  return new RegExp(`\\b${parameter.name}\\s*\\.\\s*(?:Use\\w*|Run|Map\\w*)\\(`).test(source)
}

/** All below a path, if that is what is put there. */
export function branch(call: Call): Value | undefined {
  const { tracer, args, module, self } = call
  const fill = oneOf(args.at(-1))
  if (fill.is !== 'function' || !isBranch(call, fill)) return undefined
  const router = Routers.of(tracer).make(style)
  builderOf(call).add({ is: 'router', path: pathIn(args[0]), router })
  tracer.call(fill, [routerValue(builder, router)], module)
  return self
}

/** `app.UseEndpoints(endpoints => …)`, as programs began before version 6. */
const useEndpoints: Native = (call) => {
  const { tracer, args, module } = call
  return tracer.call(args[0] ?? unknown, [routerValue('IEndpointRouteBuilder', builderOf(call))], module)
}

/** `branch.Run(async context => …)` answers whatever comes there. */
const run: Native = (call) => {
  const { self, args, module, line } = call
  const one = oneOf(self)
  const handler = oneOf(args[0])
  if (one.is === 'outside' && one.data instanceof Router && handler.is === 'function')
    one.data.add({
      is: 'route',
      route: {
        method: '*',
        path: '',
        module,
        line,
        handlers: [handler],
        read: (reading) => {
          writeFor(reading.tracer, module, 'endpoints')
          noteSignIn(reading, { authorized: [], isOpen: false, isFiltered: false })
          readHandler(reading, handler)
        },
      },
    })
  return unknown
}

/** `app.UseWhen(context => …, part => part.UseMiddleware<Keys>())` */
const branchWhere: Native = ({ tracer, args: [test, fill = unknown], module, self }) => {
  onlyWhere(tracer, test, () => tracer.call(fill, [self ?? unknown], module))
  return self
}

/** Where a program puts what it doesn't add itself: its controllers, and endpoints that stand in modules of their own. */
const placed = { controllers: new Noted<Router>(), modules: new Noted<Router>() }

/** `group.MapControllers()` puts all controllers there. */
const placing =
  (what: keyof typeof placed): Native =>
  ({ tracer, self }) => {
    const one = oneOf(self)
    const routers = Routers.of(tracer)
    if (one.is === 'outside' && one.data instanceof Router && !routers.apps.has(one.data))
      placed[what].set(tracer, one.data)
    return outside('aspnet.Controllers')
  }

/** A router for one of them, where all of its kind stand. */
export function routerFor(what: keyof typeof placed, { tracer }: Pick<Call, 'tracer'>): Router {
  const holder = placed[what].in(tracer)
  const router = Routers.of(tracer).make(style, !holder)
  holder?.add({ is: 'router', path: '', router })
  return router
}

export const branches: Knowledge['calls'] = {
  'any.UseEndpoints': useEndpoints,
  'any.MapControllers': placing('controllers'),
  'any.MapCarter': placing('modules'),
  'any.UseWhen': branchWhere,
  ...methodsOf([builder], {
    Map: (call) => branch(call) ?? call.self,
    Run: run,
    MapWhen: branchWhere,
  }),
}
