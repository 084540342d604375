import { type Call, methodsOf, type Native } from '../../program/natives'
import {
  allOf,
  type Located,
  list,
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  typedIn,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import type { Framework } from '../framework'
import { braces, colons, type PathStyle } from '../path-styles'
import { joinPaths, type Reading, Router, Routers, routerValue, routerWith } from '../routes'
import { addScheme } from './documented'
import { type Extract, extractors, methodIn, readHandler, rustHandlers } from './handlers'
import { extractorLayer, noteLayers } from './sign-in'

/** `/users/{id}`; before version 0.8 `/users/:id`. */
const [curly, colon] = [braces(), colons()]
const style: PathStyle = {
  forms: (path) => (path.includes('{') ? curly : colon).forms(path.replace(/\{\*(\w+)\}/g, '{$1}')),
}
const router = 'axum.Router'
const routerOf = routerWith(style)
const routers = [router, 'axum.routing.Router', 'utoipa_axum.router.OpenApiRouter', 'aide.axum.ApiRouter']
const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']

/** `get(show).post(create)`: what each method of one path is answered by. */
interface Answers {
  method: string
  handler: Value
  /** Where it stands, if its handler says that itself. */
  path?: string
  guards?: readonly Value[]
  line: number
  module: Module
}

const answers =
  (method: string): Native =>
  ({ self, args, line, module }) => {
    const one = oneOf(self) as Outside
    const before = one?.path === 'axum.MethodRouter' ? (one.data as Answers[]) : []
    return outside('axum.MethodRouter', {
      data: [...before, { method, handler: args[0] ?? unknown, line, module }],
    })
  }

/** `on(MethodFilter::GET, list)`, `on(MethodFilter::PUT.or(MethodFilter::POST), save)` */
const filtered = (filter: Value | undefined): string[] => allOf(filter).map(methodIn)

const read = (reading: Reading) => {
  const handler = oneOf(reading.route.handlers.at(-1))
  noteLayers(reading)
  if (handler.is === 'function') readHandler(reading, handler as Located<'function'>, formOf(reading))
}

/** `Form<Search>` reads the query of requests that have no body. */
const formOf = ({ contract: { method } }: Reading): Record<string, Extract> =>
  /^(?:GET|HEAD)$/.test(method) ? { Form: extractors.Query! } : {}

/** `#[utoipa::path(get, path = "/users", context_path = "/api")]`; `method(get, head)` for several. */
function documentedAs({ code }: Located<'function'>): { methods: string[]; path: string } {
  const mark = code.marks.find(({ name }) => /^(?:utoipa::)?path$/.test(name))
  const named = (name: string) => {
    const value = mark?.args.find((one) => one.name === name)?.value
    return value?.is === 'text' ? value.value : ''
  }
  const said = (mark?.args ?? []).flatMap(({ name, value }) => {
    const isSeveral = value.is === 'call' && value.to.is === 'name' && value.to.name === 'method'
    return name ? [] : isSeveral ? value.args.map((one) => one.value) : [value]
  })
  return {
    methods: said.flatMap((one) =>
      one.is === 'name' && verbs.includes(one.name) ? [one.name.toUpperCase()] : [],
    ),
    path: joinPaths(named('context_path'), named('path')),
  }
}

const documentedRoutes = 'utoipa_axum.router.UtoipaMethodRouter'
/** `routes!(list, plant)`: what documents these handlers says where they stand. It comes with two parts for a document. */
const documented: Native = ({ args }) => {
  const data = args.map(oneOf).flatMap((handler): Answers[] => {
    if (handler.is !== 'function') return []
    const { code, scope } = handler
    const { methods, path } = documentedAs(handler)
    return methods.map((method) => ({ method, path, handler, line: code.line, module: scope.module }))
  })
  const routes = outside('axum.MethodRouter', { data })
  return outside(documentedRoutes, { each: list([unknown, unknown, routes]) })
}

const addDocumented: Native = (call) => {
  for (const one of call.tracer.itemsOf(call.args[0] ?? unknown))
    if (one.is === 'outside' && one.path === 'axum.MethodRouter')
      for (const { path = '', ...answer } of one.data as Answers[]) addRoute(routerOf(call), path, answer)
  return call.self
}

function addRoute(to: Router, path: string, { method, handler, guards = [], line, module }: Answers): void {
  to.add({ is: 'route', route: { method, path, module, line, handlers: [...guards, handler], read } })
}

/** `ServiceBuilder::new().layer(trace).layer(signedIn)` */
const layersIn = (value: Value): Value[] =>
  value.is === 'outside' && value.path.includes('ServiceBuilder')
    ? [...(value.self ? layersIn(value.self) : []), ...(value.args ?? [])]
    : [value]

/** `match P::method() { Get => get(handler), Post => post(handler) }`: what documents the handler says which. */
function answersIn(value: Value | undefined): Answers[] {
  const [first = [], ...others] = allOf(value).flatMap((one) =>
    one.is === 'outside' && one.path === 'axum.MethodRouter' ? [one.data as Answers[]] : [],
  )
  const handler = oneOf(first.at(-1)?.handler)
  const said = others.length > 0 && handler.is === 'function' ? documentedAs(handler).methods : []
  const meant = [first, ...others].flat().filter(({ method }) => said.includes(method))
  return meant.length > 0 ? meant : first
}

const add: Native = (call) => {
  for (const one of answersIn(call.args[1])) addRoute(routerOf(call), pathIn(call.args[0]), one)
  return call.self
}

/** `#[typed_path("/users/:id")]` above the type of a handler's first parameter. */
const addTyped =
  (method: string): Native =>
  (call) => {
    const handler = oneOf(call.args[0])
    const type = handler.is === 'function' ? handler.code.parameters[0]?.type : undefined
    const meaning = type && call.tracer.meanings.of(typedIn((handler as Located<'function'>).scope, type))
    const mark =
      meaning?.is === 'defined' ? meaning.code.marks.find(({ name }) => name === 'typed_path') : undefined
    const path = mark?.args[0]?.value
    if (path?.is !== 'text') return call.self
    addRoute(routerOf(call), path.value, { method, handler, line: call.line, module: call.module })
    return call.self
  }

/** `Server::axum().get("/users", list).freeze()` */
const described = 'oasgen.Server'
const addAnswer =
  (method: string): Native =>
  (call) => {
    const { args, module, line } = call
    addRoute(routerOf(call), pathIn(args[0]), { method, handler: args[1] ?? unknown, line, module })
    return call.self
  }

const resource = 'axum.Resource'
/** `Resource::named("users").index(list).show(one)`: the address of one thing names its variable after all of them. */
const addResource =
  (method: string, path: (name: string) => string): Native =>
  (call) => {
    const { self, args, module, line } = call
    const { name, router } = (self as Outside).data as { name: string; router: Router }
    addRoute(router, `/${name}${path(name)}`, { method, handler: args[0] ?? unknown, line, module })
    return self
  }

const nest: Native = (call) => {
  // `if !is_enabled { return Router::new() }`: a function may give one of several.
  for (const one of allOf(call.args[1]))
    if (one.is === 'outside' && one.data instanceof Router)
      routerOf(call).add({ is: 'router', path: pathIn(call.args[0]), router: one.data })
  return call.self
}

/** How many branches that may not be taken were around the place where a router was made. */
const begunIn = new WeakMap<Router, number>()
const ofSettings = (layer: Value): Value => outside('Condition.new()', { args: [unknown, layer] })

const layered: Native = (call) => {
  // What lies around a router lies around what it has so far, and not around what comes later.
  const routers = Routers.of(call.tracer)
  const [inner, outer] = [routers.make(style), routers.make(style, routers.apps.has(routerOf(call)))]
  // `if let Some(password) = settings.password() { router.layer(basic(password)) } else { router }`
  const { branches } = call.tracer
  const begun = begunIn.get(routerOf(call)) ?? branches
  begunIn.set(outer, begun)
  const layers = call.args.flatMap(layersIn)
  inner.add(
    { is: 'guards', guards: branches > begun ? layers.map(ofSettings) : layers },
    { is: 'router', path: '', router: routerOf(call) },
  )
  outer.add({ is: 'router', path: '', router: inner })
  return routerValue(router, outer)
}

export const axum: Framework = {
  style,
  uses: /\baxum(?:::|\b)/,
  calls: {
    ...rustHandlers.calls,
    ...each(
      routers.flatMap((name) => [`${name}.new`, `${name}.default`, `${name}.with_openapi`]).join(' '),
      (({ tracer }) => {
        const made = Routers.of(tracer).make(style, true)
        begunIn.set(made, tracer.branches)
        return routerValue(router, made)
      }) as Native,
    ),
    'any.add_security_scheme': addScheme,
    ...each('routes! utoipa_axum.routes!', documented),
    'axum.Router.from': ({ args }) => args[0],
    ...methodsOf([router], {
      ...each('route route_with_tsr api_route api_route_with', add),
      routes: addDocumented,
      ...each('split_for_parts', ({ self }: Call) => list([self ?? unknown, unknown])),
      ...each('nest nest_service nest_api_service', nest),
      merge: (call) => {
        for (const one of allOf(call.args[0])) {
          if (one.is !== 'outside') continue
          const held = one.path === resource ? (one.data as { router: Router }).router : undefined
          const isRouter = one.data instanceof Router || one.path.endsWith('()')
          const inner = held ?? (isRouter ? Routers.of(call.tracer).behind(one, style) : undefined)
          if (inner) routerOf(call).add({ is: 'router', path: '', router: inner })
        }
        return call.self
      },
      ...Object.fromEntries(verbs.map((name) => [`typed_${name}`, addTyped(name.toUpperCase())])),
      ...each('layer route_layer', layered),
      ...each('with_state fallback route_service into_make_service finish_api', ({ self }: Call) => self),
    }),
    ...methodsOf(['axum.routing', 'aide.axum.routing', 'axum.MethodRouter'], {
      ...Object.fromEntries(
        verbs.flatMap((name) => {
          const answer = answers(name.toUpperCase())
          return [[name, answer] as const, [`${name}_with`, answer] as const]
        }),
      ),
      any: answers('*'),
      on: (call) =>
        filtered(call.args[0]).reduce<Value | undefined>(
          (self, method) => answers(method)({ ...call, self, args: call.args.slice(1) }) ?? self,
          call.self,
        ),
    }),
    'oasgen.Server.axum': ({ tracer }) => routerValue(described, Routers.of(tracer).make(style, true)),
    ...methodsOf([described], {
      ...Object.fromEntries(verbs.map((name) => [name, addAnswer(name.toUpperCase())])),
      ...each('freeze route_json_spec route_yaml_spec swagger_ui', ({ self }: Call) => self),
      into_router: (call) => routerValue(router, routerOf(call)),
    }),
    'axum_extra.routing.Resource.named': ({ tracer, args }) =>
      outside(resource, { data: { name: pathIn(args[0]), router: Routers.of(tracer).make(style) } }),
    ...methodsOf([resource], {
      index: addResource('GET', () => ''),
      create: addResource('POST', () => ''),
      new: addResource('GET', () => '/new'),
      show: addResource('GET', (name) => `/{${name}_id}`),
      edit: addResource('GET', (name) => `/{${name}_id}/edit`),
      update: addResource('PUT', (name) => `/{${name}_id}`),
      destroy: addResource('DELETE', (name) => `/{${name}_id}`),
    }),
    'axum.MethodRouter.merge': ({ self, args }) => {
      const all = [self, ...args].flatMap((one) => (one?.is === 'outside' ? (one.data as Answers[]) : []))
      return outside('axum.MethodRouter', { data: all })
    },
    'axum.MethodRouter.with_state': ({ self }) => self,
    // Around what it has so far.
    ...each('axum.MethodRouter.layer axum.MethodRouter.route_layer', (({ self, args }) => {
      const layers = args.flatMap(layersIn)
      const all = (self as Outside).data as Answers[]
      return outside('axum.MethodRouter', {
        data: all.map((one) => ({ ...one, guards: [...layers, ...(one.guards ?? [])] })),
      })
    }) as Native),
    ...each(
      'axum.middleware.from_fn axum.middleware.map_request',
      (({ args }) => args[0] ?? unknown) as Native,
    ),
    ...each(
      'axum.middleware.from_fn_with_state axum.middleware.map_request_with_state',
      (({ args }) => args[1] ?? unknown) as Native,
    ),
    // It stands behind the handlers, and keeps nobody out.
    ...each('axum.middleware.map_response axum.middleware.map_response_with_state', () =>
      outside('axum.middleware.map_response'),
    ),
    ...each('axum.middleware.from_extractor axum.middleware.from_extractor_with_state', (({ types }) =>
      outside(extractorLayer, { types })) as Native),
  },
}
