import { named } from '../code'
import { Contract } from '../program/contract'
import type { Call, Native, Tracing } from '../program/natives'
import {
  hole,
  type Located,
  type Module,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  type Scope,
  shaped,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { boolean } from '../types/basics'
import { braces } from './path-styles'
import { Router, Routers } from './routes'

// In Go a router is a handler like any other: it may stand in that of another framework, behind functions that look at
// the request first, or in a type of the program's own that hands requests on.

export const writer = 'http.ResponseWriter'
export const request = 'http.Request'

/** A router, or one that functions are put around: `signedIn(log(mux))`. */
export function routerIn(tracer: Tracing, value: Value | undefined, depth = 0): Router | undefined {
  const one = oneOf(value)
  if (one.is === 'outside') return one.data instanceof Router ? one.data : undefined
  if (one.is === 'instance') return Routers.of(tracer).heldBy(one.typed)
  if (one.is === 'object') {
    const serve = one.type && tracer.member(one, 'ServeHTTP', one.type.module)
    const served = serve?.is === 'function' ? servedBy(tracer, serve) : undefined
    if (served) return served
    // A struct that has a router in it hands requests on to that.
    const held = [...one.members.values()].find(
      (member) => member.is === 'outside' && member.data instanceof Router,
    )
    return routerIn(tracer, held)
  }
  if (one.is !== 'function' || depth > 5) return undefined
  const { code } = one
  const source = tracer.program.excerpt(one.scope.module.path, code.line, code.lastLine)
  for (let scope: Scope | undefined = one.scope; scope?.parent; scope = scope.parent) {
    for (const [name, held] of scope.names) {
      const inner = source.includes(`${name}.ServeHTTP(`) && routerIn(tracer, held, depth + 1)
      if (!inner) continue
      const guarded = Routers.of(tracer).make(inner.style, true)
      guarded.add({ is: 'guards', guards: [one] }, { is: 'router', path: '', router: inner })
      return guarded
    }
  }
  // `func(w, r) { s.router.ServeHTTP(w, r) }`
  return /[).]\w*\.ServeHTTP\(/.test(source) ? servedBy(tracer, one) : undefined
}

interface Served {
  router: Router
  /** What the address was seen to begin with. */
  start: string
  /** What was taken off it by now. */
  taken: string
}

const servedNow = ({ found }: Tracing) => found.get('http served') as Served | undefined

/** The routers that a handler gives its requests to. */
function servedBy(tracer: Tracing, handler: Located<'function'>): Router | undefined {
  const before = servedNow(tracer)
  const { contract } = tracer
  const router = Routers.of(tracer).make(braces(true), true)
  tracer.found.set('http served', { router, start: '', taken: '' } satisfies Served)
  tracer.contract = new Contract('GET')
  tracer.contract.address = hole('address')
  try {
    tracer.limited(10_000, () =>
      tracer.call(handler, [outside(writer), outside(request)], handler.scope.module),
    )
  } finally {
    tracer.found.set('http served', before)
    tracer.contract = contract
  }
  return router.entries.length > 0 ? router : undefined
}

/** `router.ServeHTTP(w, r)` */
export const serveWith: Native = ({ tracer, self }) => {
  const served = servedNow(tracer)
  const router = served && routerIn(tracer, self)
  if (router) {
    served.router.add({ is: 'router', path: served.taken, router, isWhole: true })
    served.taken = ''
  }
  return unknown
}

/** `strings.HasPrefix(r.URL.Path, "/api")` */
export const beginsWith: Native = ({ tracer, args }) => {
  const served = servedNow(tracer)
  const start = plainTextOf(args[1])
  if (served && start?.startsWith('/') && textOf(args[0]) === hole('address')) served.start = start
  return shaped(boolean)
}

/** `r.URL.Path = …`: who writes another address leaves out what it begins with. */
export const readdressed: Native = ({ tracer }) => {
  const served = servedNow(tracer)
  if (served) served.taken = served.start
  return unknown
}

/** `http.StripPrefix("/api", users)` takes that off an address before others see it. */
export const stripped: Native = (call) => {
  const [path, handler] = call.args
  const router = routerIn(call.tracer, handler)
  if (!router) return itself(call)
  const outer = Routers.of(call.tracer).make(router.style, true)
  outer.add({ is: 'router', path: pathIn(path), router, isWhole: true })
  return outside('http.stripped', { data: outer })
}

/** What stands around the whole program is only known where it is served. */
export const serve =
  (at: number): Native =>
  ({ tracer, args }) => {
    const router = routerIn(tracer, args[at])
    if (router) Routers.of(tracer).apps.add(router)
    return unknown
  }

/** Types of the program's own that look at the address, and hand the request to one of several routers. */
export function readDistributors(tracer: Tracing, modules: readonly Module[]): void {
  for (const module of modules) {
    for (const [name, code] of module.methods) {
      if (!name.endsWith('.ServeHTTP')) continue
      const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
      if (!source.includes('StripPrefix(')) continue
      const self = tracer.instance({ type: named(name.split('.')[0]!), module })
      servedBy(tracer, { is: 'function', code, scope: module.scope, self })
    }
  }
}

/** `http.HandlerFunc(list)` is the function itself, and so is what a guard is put around. */
export const itself: Native = ({ args }) => args.find((one) => one.is === 'function') ?? args[0]

/** Whether a handler is a router: then that stands in this one, and sees whole addresses. */
export function mounts({ tracer }: Call, outer: Router, handler: Value | undefined): boolean {
  const router = routerIn(tracer, handler)
  if (router) outer.add({ is: 'router', path: '', router, isWhole: true })
  return router !== undefined
}
