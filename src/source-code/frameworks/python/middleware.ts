import type { Guard } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { itemsOf, type Located, membersOf, oneOf, outside, type Value } from '../../program/values'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { each } from '../../types/basics'
import { showAddress } from '../addresses-seen'
import { allMethods, classOf } from '../marks'
import type { PathStyle } from '../path-styles'
import { type Reading, Routers } from '../routes'
import { guardOf, outcomeOf } from './anonymous/guards'
import type { Fact } from './anonymous/requests'

// Middleware stands before all requests. What it does with an anonymous one may depend on the address.

interface Middleware {
  /** A function, or a class that is made for the application. */
  of: Value
  /** The class that authenticates requests for it. */
  backend?: Value
}

const path = 'python.middleware'
const middlewareValue = (value: Value | undefined, named: ReadonlyMap<string, Value>): Value[] => {
  const one = oneOf(value)
  if (one.is === 'unknown') return []
  // `Middleware(Gate, backend=…)`
  const inner = membersOf(one).get('cls')
  if (inner) return middlewareValue(inner, membersOf(one))
  const backend = named.get('backend')
  return [outside(path, { data: { of: one, ...(backend && { backend }) } satisfies Middleware })]
}

export const middlewareIn = (guard: Value): Middleware | undefined =>
  guard.is === 'outside' && guard.path === path ? (guard.data as Middleware) : undefined

export const listedMiddleware = (values: Value | undefined): Value[] =>
  itemsOf(values).flatMap((one) => middlewareValue(one, new Map()))

/** Notes what it does with an anonymous request for this address. */
export function followMiddleware(reading: Reading, { of, backend }: Middleware): void {
  const { contract, tracer, path } = reading
  showAddress(reading, path)
  contract.guards.push(guardFor(tracer, of, backend))
}

function guardFor(tracer: Tracing, of: Value, backend: Value | undefined): Guard {
  if (backend) return guardFor(tracer, backend, undefined)
  const method = of.is === 'type' || of.is === 'object' ? answering(tracer, of) : undefined
  const one = of.is === 'function' ? of : method
  // A CSRF token protects a form, but doesn't identify the sender.
  const type = classOf(tracer, of)
  if (/[cx]srf/i.test(type?.code.name ?? one?.code.name ?? '')) return { does: 'passes' }
  // `def limited(app): return RateLimit(app, …)` makes it.
  if (!one || (of.is === 'function' && one.code.parameters[0]?.name === 'app'))
    return of.is === 'outside' ? foreignMiddleware(of.path) : { does: 'passes' }
  const [first] = one.code.parameters
  const given = first && [[first.name, first.name === 'scope' ? 'scope' : 'request'] as const]
  const facts = new Map<string, Fact>(given)
  // What authenticates requests for others gives them a user, or none.
  return one.code.name === 'authenticate'
    ? { ...outcomeOf(tracer, one, facts).guard }
    : guardOf(tracer, one, facts)
}

/** Those of the frameworks turn nobody away for who he is, and nor do those that count, note or add something. */
const servesAll =
  /^(?:django|starlette|fastapi|aiohttp|werkzeug)\b|apm\b|analytics|audit|census|cidr|context|correlation|csp\b|exception|current_?(?:request|site|user)|history|htmx|\botp|proxy|redirect|revision|silk|slow_?api|toolbar|track|trusted_?host|waffle|wagtail|white_?noise/i

/** Middleware of a package can't be read: it may refuse people, unless its name speaks of something else. */
export const foreignMiddleware = (path: string): Guard =>
  servesAll.test(path) ? { does: 'passes' } : foreignGuard(outside(path))

/** `class Gate(BaseHTTPMiddleware)`, one that is written for ASGI, or what authenticates requests for others. */
function answering(
  tracer: Tracing,
  of: Located<'type'> | Located<'object'>,
): Located<'function'> | undefined {
  const meaning = of.is === 'object' ? of.type && tracer.meanings.of(of.type) : undefined
  const type: Value | undefined =
    of.is === 'type'
      ? of
      : meaning?.is === 'defined'
        ? { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
        : undefined
  const methods = type ? allMethods(tracer, type) : []
  const found = ['dispatch', 'authenticate', '__call__'].flatMap(
    (name) => methods.find(({ code }) => code.name === name) ?? [],
  )[0]
  return found && { ...found, self: of.is === 'object' ? of : tracer.instance(typeOf(type!)) }
}

const typeOf = ({ code, module }: Located<'type'>) => ({
  type: { is: 'named' as const, name: code.name, of: [] },
  module,
})

const put = (call: Call, style: PathStyle, guards: Value[]): void => {
  if (guards.length > 0)
    Routers.of(call.tracer).behind(call.self, style).entries.unshift({ is: 'guards', guards })
}

/** `@app.middleware('http')`, `app.add_middleware(Gate)`, `app = App(middleware=[Middleware(Gate)])` */
export const middleware = (apps: readonly string[], style: PathStyle): Record<string, Native> => ({
  ...methodsOf(apps, {
    add_middleware: (call: Call) => {
      // `add_middleware(BaseHTTPMiddleware, dispatch=check)`
      put(call, style, middlewareValue(call.named.get('dispatch') ?? call.args[0], call.named))
      return undefined
    },
    middleware: (call: Call) => outside('python.middleware.of', { data: { call, style } }),
  }),
  'python.middleware.of': (call) => {
    const { call: first, style } = call.data as { call: Call; style: PathStyle }
    put(first, style, middlewareValue(call.args[0], new Map()))
    return call.args[0]
  },
  ...each('starlette.middleware.Middleware fastapi.middleware.Middleware', (({ args, named }) => ({
    is: 'object',
    members: new Map([...named, ...(args[0] ? [['cls', args[0]] as const] : [])]),
  })) as Native),
})
