import { type Call, methodsOf, type Native } from '../../program/natives'
import { itemsOf, membersOf, oneOf, outside, type Value } from '../../program/values'
import type { PathStyle } from '../path-styles'
import { Routers } from '../routes'

/** Middleware that authenticates requests in a way that only the running program knows. */
export const gate = 'auth-gate'

const refuses = /\b40[13]\b|unauthori[sz]ed|forbidden/i

/** Middleware stands before all requests. Here is what may refuse some; what only prepares them is no guard. */
export function refusing({ tracer }: Pick<Call, 'tracer'>, value: Value | undefined): Value[] {
  const one = oneOf(value)
  // `Middleware(Gate, backend=…)`
  const inner = membersOf(one).get('cls')
  if (inner) return refusing({ tracer }, inner)
  if (one.is === 'outside') return /auth|jwt|token/i.test(one.path) ? [outside(gate)] : []
  if (one.is !== 'function' && one.is !== 'type') return []
  const { path } = one.is === 'type' ? one.module : one.scope.module
  const source = tracer.program.excerpt(path, one.code.line, one.code.lastLine)
  return refuses.test(source) ? [outside(gate)] : []
}

const put = (call: Call, style: PathStyle, guards: Value[]): void => {
  if (guards.length > 0)
    Routers.of(call.tracer).behind(call.self, style).entries.unshift({ is: 'guards', guards })
}

/** `@app.middleware('http')`, `app.add_middleware(Gate)`, `app = App(middleware=[Middleware(Gate)])` */
export const middleware = (apps: readonly string[], style: PathStyle): Record<string, Native> => ({
  ...methodsOf(apps, {
    add_middleware: (call: Call) => {
      put(
        call,
        style,
        [call.args[0], call.named.get('dispatch')].flatMap((one) => refusing(call, one)),
      )
      return undefined
    },
    middleware: (call: Call) => outside('python.middleware', { data: { call, style } }),
  }),
  'python.middleware': (call) => {
    const { call: first, style } = call.data as { call: Call; style: PathStyle }
    put(first, style, refusing(call, call.args[0]))
    return call.args[0]
  },
  'starlette.middleware.Middleware': ({ args, named }) => ({
    is: 'object',
    members: new Map([...named, ...(args[0] ? [['cls', args[0]] as const] : [])]),
  }),
})

export const middlewareIn = (call: Call): Value[] =>
  itemsOf(call.named.get('middleware')).flatMap((one) => refusing(call, one))
