import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  allOf,
  itemsOf,
  type Located,
  list,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { allMethods } from '../marks'
import { braces } from '../path-styles'
import { type Reading, type Router, Routers, routerIn, routerValue } from '../routes'
import { listedMiddleware, middleware } from './middleware'
import { noteGuards } from './request-handlers'
import { responseIn, starletteResponses } from './responses'
import { starletteRequests } from './starlette-requests'

const style = braces(true)
const app = 'starlette.applications.Starlette'
const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']

const read = (reading: Reading) => {
  const { contract } = reading
  noteGuards(reading)
  const answer = answerWith(contract)
  followHandlers(
    { ...reading, guards: [] },
    () => [outside('starlette.requests.Request')],
    (value) => {
      const response = responseIn(value)
      if (response) contract.reply(response)
      else answer(value)
    },
  )
}

interface Listed {
  add(router: Router): void
}

/** `Route('/users', endpoint=users, methods=['GET'])` is put into a list first. */
const route: Native = ({ args, named, module, line, tracer }) => {
  const endpoint = oneOf(named.get('endpoint') ?? args[1])
  const methods = itemsOf(named.get('methods') ?? args[2]).flatMap((one) => plainTextOf(one) ?? [])
  const handlers: [string, Value][] =
    endpoint.is === 'type'
      ? methodsIn(tracer, endpoint, verbs).map((one) => [one.code.name.toUpperCase(), one])
      : (methods.length > 0 ? methods : ['GET']).map((method) => [method.toUpperCase(), endpoint])
  const path = pathIn(args[0] ?? named.get('path'))
  Routers.of(tracer)
  return outside('starlette.listed', {
    data: {
      add: (router) => {
        for (const [method, handler] of handlers) {
          router.add({ is: 'route', route: { method, path, module, line, handlers: [handler], read } })
        }
      },
    } satisfies Listed,
  })
}

/** The methods of a class that answer requests of the same name. */
export const methodsIn = (
  tracer: Tracing,
  type: Located<'type'>,
  names: readonly string[],
): Located<'function'>[] => allMethods(tracer, type).filter(({ code }) => names.includes(code.name))

const mount: Native = ({ args, named, tracer }) => {
  const path = pathIn(args[0] ?? named.get('path'))
  const router = routerIn(named.get('app') ?? args[1]) ?? Routers.of(tracer).make(style)
  fill(router, named.get('routes'))
  return outside('starlette.listed', {
    data: { add: (outer) => outer.add({ is: 'router', path, router }) } satisfies Listed,
  })
}

function fill(router: Router, routes: Value | undefined): void {
  for (const one of allOf(routes).flatMap(itemsOf)) {
    if (one.is === 'outside' && one.path === 'starlette.listed') (one.data as Listed).add(router)
  }
}

export const starlette: Framework = {
  style,
  uses: /^[ \t]*(?:from|import)\s+starlette\b/m,
  calls: {
    ...starletteResponses.calls,
    [app]: (call) => {
      const { tracer, named } = call
      const router = Routers.of(tracer).make(style, true)
      router.add({ is: 'guards', guards: listedMiddleware(named.get('middleware')) })
      fill(router, named.get('routes'))
      return routerValue(app, router)
    },
    ...middleware([app], style),
    'starlette.routing.Router': ({ tracer, args, named }) => {
      const router = Routers.of(tracer).make(style)
      fill(router, named.get('routes') ?? args[0])
      return routerValue('starlette.routing.Router', router)
    },
    'starlette.routing.Route': route,
    // `app.routes.append(Route(…))`
    ...each('starlette.routes.append starlette.routes.extend starlette.routes.insert', (({ self, args }) => {
      const router = self?.is === 'outside' ? (self.data as Router) : undefined
      if (router) fill(router, list(args.flatMap((one) => (one.is === 'list' ? one.items : [one]))))
      return unknown
    }) as Native),
    'starlette.routing.Mount': mount,
    ...methodsOf([app, 'starlette.routing.Router'], {
      ...each('add_route', ((call) => {
        const listed = route(call)
        const router = Routers.of(call.tracer).behind(call.self, style)
        if (listed?.is === 'outside') (listed.data as Listed).add(router)
        return unknown
      }) as Native),
      mount: (call) => {
        const listed = mount(call)
        if (listed?.is === 'outside')
          (listed.data as Listed).add(Routers.of(call.tracer).behind(call.self, style))
        return unknown
      },
      // `@app.route('/')`, which is how it used to be written.
      route: (call) => outside('starlette.decorator', { data: call }),
    }),
    'starlette.decorator': ({ args, data }) => {
      const call = data as Call
      const listed = route({ ...call, args: [call.args[0] ?? unknown, args[0] ?? unknown] })
      if (listed?.is === 'outside')
        (listed.data as Listed).add(Routers.of(call.tracer).behind(call.self, style))
      return args[0]
    },
    ...starletteRequests.calls,
    'starlette.exceptions.HTTPException': ({ args, named }) => ({
      is: 'object',
      members: new Map([['status_code', named.get('status_code') ?? args[0] ?? unknown]]),
    }),
  },
  members: {
    ...each(`${app}.router`, (self: Value) => self),
    ...each(`${app}.routes starlette.routing.Router.routes`, (self: Value) =>
      outside('starlette.routes', { data: routerIn(self) }),
    ),
    ...starletteRequests.members,
  },
}
