/*
 * Reads routes of the axum framework for Rust by giving meaning to the calls that build a router.
 * Calls such as `get(show).post(create)` build up a list of `Answers`, which `route` turns into
 * one route per method; `nest`, `merge` and `layer` combine routers. Each route shares the
 * callback `read`, which first looks for sign-in among the guards and then leaves the handler to
 * `readHandler`.
 */
import { type Call, methodsOf, type Native } from '../program/natives'
import {
  type Located,
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'
import type { Framework } from './framework'
import { braces, colons, type PathStyle } from './path-styles'
import { type Reading, Router, Routers, routerValue } from './routes'
import { readHandler, rustReplies } from './rust-handlers'

/** `/users/{id}`; before version 0.8 `/users/:id`. */
const [curly, colon] = [braces(), colons()]
/**
 * Chooses the style by whether the path has a brace, and writes a catch-all `{*rest}` as `{rest}`
 * first.
 */
const style: PathStyle = {
  forms: (path) => (path.includes('{') ? curly : colon).forms(path.replace(/\{\*(\w+)\}/g, '{$1}')),
}
const router = 'axum.Router'
const routerOf = ({ tracer, self }: Pick<Call, 'tracer' | 'self'>) => Routers.of(tracer).behind(self, style)
const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']

/** `get(show).post(create)`: what each method of one path is answered by. */
interface Answers {
  method: string
  handler: Value
  line: number
  module: Module
}

const answers =
  (method: string): Native =>
  ({ self, args, line, module }) => {
    // The first call has no method router before it and starts a new list. Later ones copy the
    // list, so a value used in two places is not changed behind its back.
    const one = oneOf(self) as Outside
    const before = one?.path === 'axum.MethodRouter' ? (one.data as Answers[]) : []
    return outside('axum.MethodRouter', {
      data: [...before, { method, handler: args[0] ?? unknown, line, module }],
    })
  }

const read = (reading: Reading) => {
  const handler = oneOf(reading.route.handlers[0])
  noteGuards(reading)
  if (handler.is === 'function') readHandler(reading, handler as Located<'function'>)
}

/** A layer that is made from a function of the project runs before what it lies around. */
function noteGuards({ guards, contract, tracer }: Reading): void {
  for (const guard of guards) {
    const one = oneOf(guard)
    // Only functions whose name hints at sign-in count, so a logging layer leaves the contract
    // alone.
    if (one.is !== 'function' || !/auth|jwt|token|session|login/i.test(one.code.name)) continue
    // The kind of sign-in is judged from the function's source: a mention of bearer or JWT settles
    // it, otherwise a gap is noted.
    const source = tracer.program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine)
    if (/bearer|jwt/i.test(source)) contract.signedIn('bearerAuth')
    else contract.gaps.add('auth-unknown')
  }
}

const layered: Native = (call) => {
  // What lies around a router lies around what it has so far.
  const outer = Routers.of(call.tracer).make(style, Routers.of(call.tracer).apps.has(routerOf(call)))
  outer.add({ is: 'guards', guards: call.args }, { is: 'router', path: '', router: routerOf(call) })
  return routerValue(router, outer)
}

export const axum: Framework = {
  style,
  uses: /\baxum(?:::|\b)/,
  calls: {
    ...rustReplies.calls,
    [`${router}.new`]: ({ tracer }) => routerValue(router, Routers.of(tracer).make(style, true)),
    ...methodsOf([router], {
      route: (call) => {
        const one = oneOf(call.args[1])
        // Anything but a method router gives an empty list, and so adds no route.
        const all = one.is === 'outside' && one.path === 'axum.MethodRouter' ? (one.data as Answers[]) : []
        for (const { method, handler, line, module } of all) {
          routerOf(call).add({
            is: 'route',
            route: { method, path: pathIn(call.args[0]), module, line, handlers: [handler], read },
          })
        }
        return call.self
      },
      nest: (call) => {
        const one = oneOf(call.args[1])
        // A value without a known router is passed over, and the chain goes on with the outer
        // router.
        if (one.is === 'outside' && one.data instanceof Router)
          routerOf(call).add({ is: 'router', path: pathIn(call.args[0]), router: one.data })
        return call.self
      },
      merge: (call) => {
        const one = oneOf(call.args[0])
        // Unlike `nest`, this adds the other router without a prefix.
        if (one.is === 'outside' && one.data instanceof Router)
          routerOf(call).add({ is: 'router', path: '', router: one.data })
        return call.self
      },
      ...each('layer route_layer', layered),
      ...each('with_state fallback nest_service route_service into_make_service', ({ self }: Call) => self),
    }),
    ...methodsOf(['axum.routing', 'axum.MethodRouter'], {
      ...Object.fromEntries(verbs.map((name) => [name, answers(name.toUpperCase())])),
      any: answers('*'),
    }),
    'axum.MethodRouter.merge': ({ self, args }) => {
      // Joins the answers in order, those of the router itself first.
      const all = [self, ...args].flatMap((one) => (one?.is === 'outside' ? (one.data as Answers[]) : []))
      return outside('axum.MethodRouter', { data: all })
    },
    ...each(
      'axum.MethodRouter.layer axum.MethodRouter.route_layer axum.MethodRouter.with_state',
      ({ self }: Call) => self,
    ),
    ...each('axum.middleware.from_fn', (({ args }) => args[0] ?? unknown) as Native),
    'axum.middleware.from_fn_with_state': ({ args }) => args[1] ?? unknown,
  },
}
