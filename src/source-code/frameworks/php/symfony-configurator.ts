/*
 * Runs the PHP files and kernel methods that configure routes, and follows the calls they make on
 * the configurator. `readConfigured` hands each of them a value with a router behind it; the calls
 * in `configuratorCalls` find that router again and add routes or inner routers to it. Chained
 * calls such as `controller`, `methods` and `prefix` change what `add` or `import` has already
 * registered, so these objects must stay shared and not be copied. Imports that aren't PHP files
 * are only put on a list, with the routers around them.
 */
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import type { Program } from '../../program/program'
import {
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import type { PathStyle } from '../path-styles'
import { type Reading, type Route, type Router, Routers, routerValue } from '../routes'
import { methodIn } from './laravel-controllers'
import { listOfTexts } from './laravel-rules'
import { entityRouter } from './symfony-api-platform'
import { type Imported, importsOf } from './symfony-imports'

// Routes may stand in functions of their own: `return function (RoutingConfigurator $routes) { $routes->add(…); }`

const configurator = 'RoutingConfigurator'
const added = 'symfony.AddedRoute'
const imported = 'symfony.ImportedRoutes'

/** The files that the program itself begins with; they name the others. */
const isFirst = /(?:^|\/)config\/routes(?:\/[\w-]+)?\.php$/
/**
 * Kernels below a `test` or `tests` folder are left out, since their routes aren't those of the
 * program.
 */
const isKernel = /^(?!.*(?:^|\/)tests?\/).*Kernel\.php$/i

/** Before anything else is read: they also say what stands before controllers and other files. */
export function readConfigured(tracer: Tracing, style: PathStyle): void {
  // Files below `config/routes` are run as a whole, while a kernel is entered through one method.
  // Each gets a router of its own.
  for (const path of tracer.program.paths) {
    const module = isFirst.test(path) ? tracer.program.module(path) : undefined
    if (module) fill(tracer, module, Routers.of(tracer).make(style, true))
    else if (isKernel.test(path)) fromKernel(tracer, path, style)
  }
}

/** `protected function configureRoutes(RoutingConfigurator $routes)` names or adds more. */
function fromKernel(tracer: Tracing, path: string, style: PathStyle): void {
  // The text is searched before the module is loaded, so kernels without such a method cost
  // little. The class may be written with its namespace in front.
  const asks = /function configureRoutes\(\s*\\?(?:\w+\\)*RoutingConfigurator\b/
  const isMeant = asks.test(tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY))
  const module = isMeant ? tracer.program.module(path) : undefined
  for (const type of module?.types.values() ?? []) {
    const method = methodIn({ tracer, module: module! }, type, 'configureRoutes')
    tracer.call(method, [routerValue(configurator, Routers.of(tracer).make(style, true))], module!)
  }
}

function fill(tracer: Tracing, module: Module, router: Router): void {
  // The file has to run first, because only that yields the function it returns. A file that
  // returns nothing leaves the router empty.
  tracer.run(module)
  if (module.result) tracer.call(module.result, [routerValue(configurator, router)], module)
}

/** `@ShopBundle/Resources/config/routing.php` stands in the folder of that bundle. */
function fileNamed(program: Program, name: string, from: Module): Module | undefined {
  const [, bundle = '', rest = ''] = /^@(\w+)\/(.+)$/.exec(name) ?? []
  // What the path must end with: the part after the bundle, or the name without its leading `./`
  // and `../`. So `../shop/routes.php` is looked for as `shop/routes.php`, wherever that stands.
  const end = rest || name.replace(/^(?:\.\.?\/)+/, '')
  const path = program.paths.find((one) => {
    // The folder just above that end. For `src/ShopBundle/Resources/config/routing.php` and the
    // end `Resources/config/routing.php` it is `ShopBundle`, which fits the bundle `ShopBundle`.
    const folder = one
      .slice(0, -end.length - 1)
      .split('/')
      .at(-1)!
    // The importing file itself is left out, or a file that imports one of the same name elsewhere
    // could load itself again and again.
    return (
      one !== from.path && one.endsWith(`/${end}`) && (!bundle || bundle.endsWith(folder) || folder === 'src')
    )
  })
  return path === undefined ? undefined : program.module(path)
}

/** The routers that one stands in, the innermost first. */
const around = new WeakMap<Router, readonly Router[]>()

/**
 * Puts a router into another and remembers the whole chain. The chain is copied from `outer` at
 * this moment, so `outer` must have been placed before.
 */
function place(router: Router, outer: Router): void {
  outer.add({ is: 'router', path: '', router })
  around.set(router, [outer, ...(around.get(outer) ?? [])])
}

/**
 * What one `add` made. The list holds the same route objects as the router, so a change to them
 * here shows there.
 */
interface Added {
  router: Router
  routes: Route[]
}
const addedBy = ({ self }: Call) => {
  const one = oneOf(self)
  return one.is === 'outside' ? (one.data as Added | undefined) : undefined
}

/** @param read notes what a handler says */
export const configuratorCalls = (
  read: (reading: Reading, handler: Located<'function'>) => void,
  style: PathStyle,
): Record<string, Native> => ({
  [`${configurator}.add`]: ({ tracer, self, args, module, line }) => {
    const router = Routers.of(tracer).behind(self, style)
    const said = oneOf(args[1])
    // `['en' => '/about', 'nl' => '/over-ons']`
    const paths = said.is === 'object' ? [...said.members.values()].map(pathIn) : [pathIn(args[1])]
    // One route for each language's path. They start with any method and no handler, and the calls
    // chained to `add` fill that in later.
    const routes = paths.map(
      (path): Route => ({ method: '*', path, module, line, handlers: [], read: () => {} }),
    )
    router.add(...routes.map((route) => ({ is: 'route' as const, route })))
    return outside(added, { data: { router, routes } satisfies Added })
  },
  // `$routes->collection('blog_')->prefix('/blog')`
  [`${configurator}.collection`]: ({ tracer, self }) => {
    // A router of its own keeps a later `prefix` to this collection and away from its neighbours.
    const router = Routers.of(tracer).make(style)
    place(router, Routers.of(tracer).behind(self, style))
    return routerValue(configurator, router)
  },
  [`${configurator}.prefix`]: ({ tracer, self, args }) => {
    Routers.of(tracer).behind(self, style).prefix = pathIn(args[0])
    return self
  },
  [`${configurator}.import`]: ({ tracer, self, args, module }) => {
    // `$routes->import('.', 'api_platform')->prefix('/api')`
    if (plainTextOf(args[1]) === 'api_platform') {
      // A router is wrapped around that of the entities, so `prefix` on the import changes the
      // wrapper and not what `entityRouter` gave.
      const router = Routers.of(tracer).make(style)
      router.add({ is: 'router', path: '', router: entityRouter(tracer, style) })
      Routers.of(tracer).behind(self, style).add({ is: 'router', path: '', router })
      return outside(imported, { data: router })
    }
    const outer = Routers.of(tracer).behind(self, style)
    // `['path' => '../src/Controller/', 'namespace' => 'App\\Controller']`
    const resource = plainTextOf(membersOf(args[0]).get('path') ?? args[0])
    // Without a readable name there is no data either, and a chained `prefix` then changes
    // nothing.
    if (resource === undefined) return outside(imported)
    const file = /\.php$/.test(resource) ? fileNamed(tracer.program, resource, module) : undefined
    // A folder, a file of another kind, or a PHP file that isn't found is noted for whoever reads
    // `importsOf`. The routers around it go along, innermost first, because their prefixes count
    // as well.
    if (!file) {
      const type = plainTextOf(args[1])
      const within = [outer, ...(around.get(outer) ?? [])]
      const data: Imported = { from: module.path, resource, type, within, prefixes: [] }
      importsOf(tracer).push(data)
      return outside(imported, { data })
    }
    const router = Routers.of(tracer).make(style)
    // Must come before `fill`: the imports within that file ask `around` for this chain.
    place(router, outer)
    fill(tracer, file, router)
    return outside(imported, { data: router })
  },
  [`${imported}.prefix`]: ({ self, args }) => {
    const one = oneOf(self)
    const data = one.is === 'outside' ? (one.data as Router | Imported | undefined) : undefined
    const said = oneOf(args[0])
    // The data is either a noted import, which can hold a prefix for each language, or a router.
    // Only the former has `prefixes`, and that tells them apart.
    if (data && 'prefixes' in data)
      data.prefixes = said.is === 'object' ? [...said.members.values()].map(pathIn) : [pathIn(args[0])]
    else if (data) data.prefix = pathIn(args[0])
    return self
  },
  ...methodsOf([added], {
    controller: (call: Call) => {
      const one = oneOf(call.args[0])
      // `[PageController::class, 'show']` names class and method; a class alone is called through
      // `__invoke`.
      const [type, name]: (Value | undefined)[] = one.is === 'list' ? one.items : [one]
      const handler = methodIn(call, type, plainTextOf(name) ?? '__invoke')
      // Every route of the `add` gets the same handler, whatever its language. `read` is set only
      // where a function was found; otherwise the one that notes nothing stays.
      for (const route of addedBy(call)?.routes ?? []) {
        route.handlers = [handler]
        if (handler.is === 'function') route.read = (reading) => read(reading, handler)
      }
      return call.self
    },
    methods: (call: Call) => {
      const said = addedBy(call)
      const [first, ...more] = call.args[0] ? listOfTexts(call.args[0]) : []
      if (!said || !first) return call.self
      // Loops over a copy, because the body pushes to `said.routes` and would otherwise meet its
      // own additions without end. With `['GET', 'POST']` and two paths, the two routes become GET
      // and two more are added for POST.
      for (const route of [...said.routes]) {
        route.method = first.toUpperCase()
        for (const method of more) {
          const other = { ...route, method: method.toUpperCase() }
          // Kept in the list too, so that a `controller` called after `methods` reaches the
          // copies. One called before has already been copied along with the route.
          said.routes.push(other)
          said.router.add({ is: 'route', route: other })
        }
      }
      return call.self
    },
  }),
  ...Object.fromEntries(
    ['options', 'requirements', 'defaults', 'host', 'schemes', 'condition', 'namePrefix'].flatMap((name) =>
      [added, imported, configurator].map((owner) => [
        `${owner}.${name}`,
        ({ self }: Call) => self ?? unknown,
      ]),
    ),
  ),
})
