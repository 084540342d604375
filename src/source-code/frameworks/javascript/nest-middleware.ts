/*
 * Traces what a module's `configure` method says about middleware, and tells which middleware
 * classes stand before a given controller, path and method. readMiddleware calls `configure` with
 * a consumer value; `apply` opens a record, `exclude` and `forRoutes` add to that same record
 * through its `data`, and `forRoutes` files it in a list kept by tracer. middlewareFor reads that
 * list, so modules have to be read before it is asked.
 */
import type { TypeCode } from '../../code'
import type { Call, Knowledge, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, type Module, oneOf, outside, pathIn, type Value } from '../../program/values'
import { handlersIn } from '../handler-code'

// `consumer.apply(AuthMiddleware).exclude('health').forRoutes(UsersController)`: middleware before controllers.

interface Applied {
  guards: Located<'type'>[]
  free: string[]
  to: Value[]
}

const appliedIn = once((): Applied[] => [])

/** Modules say it in a method of this name. */
export function readMiddleware(tracer: Tracing, type: TypeCode, module: Module): void {
  const code = type.methods.find(({ name }) => name === 'configure')
  const self = { is: 'type' as const, code: type, module, statics: new Map() }
  if (code)
    tracer.call({ is: 'function', code, scope: module.scope, self }, [outside('nest.Consumer')], module)
}

const pathOf = (value: Value): string => {
  const one = oneOf(value)
  return pathIn(one.is === 'object' ? one.members.get('path') : one)
}

export const middlewareCalls: Knowledge['calls'] = {
  'nest.Consumer.apply': ({ args }) => {
    const types = handlersIn(args).map(oneOf)
    // Only classes are kept. A record left with none is never filed by `forRoutes`.
    const guards = types.filter((one): one is Located<'type'> => one.is === 'type')
    return outside('nest.Applied', { data: { guards, free: [], to: [] } satisfies Applied })
  },
  'nest.Applied.exclude': ({ self, args }) => {
    appliedBy(self)?.free.push(...handlersIn(args).map(pathOf))
    return self
  },
  'nest.Applied.forRoutes': ({ tracer, self, args }) => {
    const applied = appliedBy(self)
    applied?.to.push(...handlersIn(args))
    if (applied && applied.guards.length > 0) appliedIn(tracer).push(applied)
    // A new consumer value comes back instead of the record, so a further `.apply(…)` in the chain
    // starts a record of its own.
    return outside('nest.Consumer')
  },
}

const appliedBy = (self: Call['self']): Applied | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' ? (one.data as Applied | undefined) : undefined
}

/** `users/:id`, `users/*path`; a global prefix may stand before it. */
function stands(pattern: string, path: string): boolean {
  const source = pattern
    .replace(/^\/+|\/+$/g, '')
    .replace(/\{\/(\*\w*)\}$|\/?\(\.\*\)$|\/?\*\w*$/, '*')
    .split('/')
    .map((part) =>
      part.startsWith(':') ? '[^/]+' : part.replace(/[.+^${}()|[\]\\]/g, '\\$&').replace('*', '.*'),
    )
    .join('/')
  return new RegExp(`(?:^|/)${source}$`).test(path)
}

/** Middleware that may refuse requests before this controller answers here. */
export const middlewareFor = (
  tracer: Tracing,
  type: TypeCode,
  { path, method }: { path: string; method: string },
): Located<'type'>[] =>
  appliedIn(tracer).flatMap(({ guards, free, to }) => {
    const isFree = free.some((one) => path.includes(`/${one.replace(/^\/|\/?[(*{:].*$/g, '')}`))
    const isThere = to.some((value) => {
      const one = oneOf(value)
      if (one.is === 'type') return one.code === type
      // `{ path: 'articles/:slug', method: RequestMethod.DELETE }`
      const said = one.is === 'object' ? one.members.get('method') : undefined
      // An entry without a readable method counts as ALL, while `RequestMethod.DELETE` gives
      // `DELETE`, the last piece of its path.
      const asked = said?.is === 'outside' ? said.path.split('.').at(-1) : 'ALL'
      return (asked === 'ALL' || asked === method) && stands(pathOf(one), path)
    })
    // An exclusion frees the path from its own record only; other records can still add their
    // classes.
    return isThere && !isFree ? guards : []
  })
