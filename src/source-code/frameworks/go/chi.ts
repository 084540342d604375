import { readInto } from '../../libraries/go'
import { type Call, methodsOf, type Native } from '../../program/natives'
import { allOf, oneOf, outside, pathIn, plainTextOf, unknown, type Value } from '../../program/values'
import { binary, each, string } from '../../types/basics'
import type { Framework } from '../framework'
import { handlersIn } from '../handler-code'
import { patterns } from '../path-styles'
import { type Reading, Routers, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { replyWith } from './answers'
import { partNamed } from './forms'
import { httpKnowledge } from './handlers'
import { mounts, readHandler, routerIn } from './served'

const style = patterns()
const routers = ['chi.Mux', 'chi.Router']
const routerOf = routerWith(style)

const route =
  (method: string): Native =>
  (call) => {
    const { args, module, line } = call
    if (mounts(call, routerOf(call), args[1])) return unknown
    routerOf(call).add({
      is: 'route',
      route: {
        method,
        path: pathIn(args[0]),
        module,
        line,
        handlers: [args[1] ?? unknown],
        read: readHandler,
      },
    })
    return unknown
  }

/** `r.Route("/users", func(r chi.Router) { … })` */
const nested: Native = (call) => {
  const fill = call.args.at(-1) ?? unknown
  const router = Routers.of(call.tracer).make(style)
  const path = call.args.length > 1 ? pathIn(call.args[0]) : ''
  routerOf(call).add({ is: 'router', path, router })
  const value = routerValue('chi.Router', router)
  call.tracer.call(fill, [value], call.module)
  return value
}

/** `r.Use(middleware.Heartbeat("/ping"))` answers there itself. */
function addHeartbeat(call: Call, one: Value): void {
  if (one.is !== 'outside' || one.path !== 'middleware.Heartbeat()') return
  const { module, line } = call
  const read = (reading: Reading) => {
    readHandler(reading)
    reading.contract.reply({ schema: { type: 'string' }, mediaType: 'text/plain' })
    reading.contract.isFollowed = true
  }
  const path = pathIn(one.args?.[0])
  routerOf(call).add({ is: 'route', route: { method: 'GET', path, module, line, handlers: [], read } })
}

export const chi: Framework = {
  style,
  uses: /"github\.com\/go-chi\/(?:chi|render|jwtauth)(?:\/v\d+)?"/,
  calls: {
    ...httpKnowledge.calls,
    ...each('chi.NewRouter chi.NewMux', ({ tracer }: Call) =>
      routerValue('chi.Mux', Routers.of(tracer).make(style, true)),
    ),
    ...methodsOf(routers, {
      ...Object.fromEntries(
        'Get Post Put Patch Delete Head Options'.split(' ').map((name) => [name, route(name.toUpperCase())]),
      ),
      ...each('HandleFunc Handle', route('*')),
      ...each('Method MethodFunc', ((call) =>
        route(plainTextOf(call.args[0])?.toUpperCase() ?? 'GET')({
          ...call,
          args: call.args.slice(1),
        })) as Native),
      ...each('Route Group', nested),
      Mount: (call) => {
        const router = routerIn(call.tracer, call.args[1])
        // Others see the whole address here, too.
        if (router?.style !== style) mounts(call, routerOf(call), call.args[1])
        else routerOf(call).add({ is: 'router', path: pathIn(call.args[0]), router })
        return unknown
      },
      Use: (call) => {
        for (const one of call.args) addHeartbeat(call, one)
        routerOf(call).add({ is: 'guards', guards: handlersIn(call.args) })
        return unknown
      },
      With: (call) => {
        const router = Routers.of(call.tracer).make(style)
        router.add({ is: 'guards', guards: handlersIn(call.args) })
        routerOf(call).add({ is: 'router', path: '', router })
        return routerValue('chi.Router', router)
      },
    }),
  },
  requests: {
    'chi.URLParam': partNamed('path', 1),
    ...each('render.PlainText render.HTML', (({ tracer }) => {
      tracer.contract.reply({ schema: string, mediaType: 'text/plain' })
      return unknown
    }) as Native),
    'render.Data': ({ tracer }) => {
      tracer.contract.reply({ schema: binary, mediaType: 'application/octet-stream' })
      return unknown
    },
    ...each('render.JSON render.XML render.Respond', (({ tracer, args }) => {
      replyWith(tracer.contract, undefined, args[2])
      return unknown
    }) as Native),
    'render.Status': ({ tracer, args }) => {
      tracer.contract.answers(statusOf(args[1]))
      return unknown
    },
    // `render.JSON(w, r.WithContext(context.WithValue(r.Context(), render.StatusCtxKey, 404)), problem)`
    'context.WithValue': ({ tracer, args }) => {
      const key = oneOf(args[1])
      if (key.is === 'outside' && key.path === 'render.StatusCtxKey')
        tracer.contract.answers(statusOf(args[2]))
      return outside('context.WithValue()', { args })
    },
    ...each('render.DecodeJSON render.Bind', (({ args, tracer }) => {
      const into = args[1]
      if (into) readInto({ is: 'input', input: tracer.contract.bodyAs('application/json') }, into)
      return unknown
    }) as Native),
    'render.Render': ({ tracer, args, module }) => {
      for (const value of allOf(args[2])) {
        // It may set its own status first.
        const prepare = tracer.member(value, 'Render', module)
        if (prepare.is === 'function') tracer.call(prepare, args.slice(0, 2), module)
        replyWith(tracer.contract, undefined, value)
      }
      return unknown
    },
    'render.RenderList': ({ tracer, args }) => {
      replyWith(tracer.contract, undefined, args[2])
      return unknown
    },
    'render.NoContent': ({ tracer }) => {
      tracer.contract.reply({ status: '204' })
      return unknown
    },
  },
  members: httpKnowledge.members!,
}
