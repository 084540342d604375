import type { Tracing } from '../../program/natives'
import {
  allOf,
  itemsOf,
  type Module,
  membersOf,
  oneOf,
  plainTextOf,
  shownBy,
  type Value,
} from '../../program/values'
import { angles } from '../path-styles'
import { type Router, Routers } from '../routes'
import { failsAt } from './arguments'
import { noteForgery } from './flask-forgery'
import { aboveAll, read } from './flask-handlers'
import { naming } from './route-names'
import { methodsIn } from './starlette'

// How routes of Flask are added, whether a function or a class answers them.

export const style = angles()

export const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']

type Named = ReadonlyMap<string, Value>

/** A decorator of a package hands over no arguments of its own. */
const isForeign = ({ is }: Value): boolean => is === 'outside'

/** `login_required(UserView.as_view('users'))`: the class, and what was put around it on some way or on all. */
function opened(handler: Value): { one: Value; around: Value[] } {
  const all = allOf(handler)
  const type = all.find(({ is }) => is === 'type')
  if (type) return { one: type, around: all.filter((other) => other !== type) }
  const one = oneOf(handler)
  const inner = one.is === 'outside' && one.args?.[0] ? opened(one.args[0]) : undefined
  return inner?.one.is === 'type' ? { ...inner, around: [one, ...inner.around] } : { one, around: [] }
}

export const addRoute = (
  tracer: Tracing,
  router: Router,
  path: string,
  named: Named,
  handler: Value,
  module: Module,
  line: number,
  method?: string,
) => {
  const { one, around } = opened(handler)
  // `class Users(View): methods = ['GET', 'POST']`
  const said = named.get('methods') ?? (one.is === 'type' ? tracer.member(one, 'methods', module) : undefined)
  const methods = itemsOf(said).flatMap((of) => plainTextOf(of)?.toUpperCase() ?? [])
  // A class without such methods is made into a view by code of the program.
  const own = one.is === 'type' ? methodsIn(tracer, one, verbs) : []
  // `class Show(View): def dispatch_request(self)` answers all methods with that.
  const [single] = one.is === 'type' && own.length === 0 ? methodsIn(tracer, one, ['dispatch_request']) : []
  const all: [string, Value][] =
    own.length > 0
      ? own.flatMap((of): [string, Value][] => {
          const name = of.code.name.toUpperCase()
          return methods.length === 0 || methods.includes(name) ? [[name, of]] : []
        })
      : (method ? [method] : methods.length > 0 ? methods : ['GET']).map((of) => [
          of.toUpperCase(),
          single ?? handler,
        ])
  // `!/admin/users`: a sign of programs whose blueprints let such a rule stand outside of their prefix.
  const isWhole = path.startsWith('!/')
  const home = isWhole ? Routers.of(tracer).make(style) : router
  if (isWhole) router.add({ is: 'router', path: '', router: home, isWhole })
  const defaults = membersOf(named.get('defaults'))
  const called = {
    name: endpointOf(named, one),
    get spaces() {
      return spacesOf(router)
    },
  }
  for (const [of, answering] of all) {
    const owner = one.is === 'type' ? one : undefined
    const add = () =>
      home.add({
        is: 'route',
        route: {
          method: of,
          path: isWhole ? path.slice(1) : path,
          module,
          line,
          handlers: [...around, answering],
          read: (reading) => {
            const isPlain = owner && !named.has('defaults') && aboveAll(reading, owner).every(isForeign)
            if (isPlain && answering.is === 'function' && failsAt(reading, answering, 0))
              reading.contract.alwaysFails = true
            else {
              const isInPath = (name: string) => path.includes(`${name}>`)
              read(reading, owner, (name) => (isInPath(name) ? undefined : defaults.get(name)))
              noteForgery(reading, router, answering, owner)
            }
          },
        },
      })
    naming(home, called, add)
  }
}

/** `add_url_rule('/cars', 'cars', show)`, and else what the function is called */
function endpointOf(named: Named, handler: Value): string | undefined {
  const said = plainTextOf(named.get('endpoint'))
  return said ?? (handler.is === 'function' ? shownBy(handler).code.name : undefined)
}

/** Blueprints have names, which stand before those of their functions. */
export const blueprintNames = new WeakMap<Router, string>()
/** What a blueprint, or an extension around one, was put into. */
export const homes = new WeakMap<Router, Router>()

function spacesOf(router: Router, depth = 0): string[] {
  const [home, own] = [homes.get(router), blueprintNames.get(router)]
  const outer = home && home !== router && depth < 10 ? spacesOf(home, depth + 1) : []
  return own === undefined ? outer : [...outer, own]
}
