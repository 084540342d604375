import { templateNames } from '../../../openapi/path-template'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  list,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import type { Framework } from '../framework'
import { type Reading, type Router, Routers, routerValue } from '../routes'
import { noteBelow, splitAddresses } from './addresses'
import { partNamed } from './forms'
import { grpcGateway } from './grpc-gateway'
import { httpKnowledge } from './handlers'
import { rata } from './rata'
import { group, routeGroups } from './routegroup'
import { httpStyle, mounts, readDistributors, readHandler } from './served'

const style = httpStyle
const mux = 'http.ServeMux'

/** Without a router of its own, a program adds to the one that all of it shares. */
function routerOf({ tracer, self }: Call): Router {
  const one = oneOf(self)
  // `type Server struct { *http.ServeMux }` is one, too.
  const isOwn = one.is === 'object' || one.is === 'instance'
  if (isOwn || (one.is === 'outside' && (one.path.startsWith(mux) || one.path === group)))
    return Routers.of(tracer).behind(self, style)
  return sharedRouter(tracer)
}

const sharedRouter = once((tracer: Tracing) => Routers.of(tracer).make(style, true))

/** `mux.HandleFunc("GET /users/{id}", show)`; before Go 1.22 a path alone. */
const handle: Native = (call) => {
  const { args, module, line } = call
  // `POST example.com/users` says on which host, too.
  const [, method = '*', path = ''] =
    /^(?:([A-Z]+)\s+)?(?:[\w.-]+\.\w+(?=\/))?(.*)$/s.exec(pathIn(args[0]).replace(/\{\$\}$/, '')) ?? []
  const handler = args[1] ?? unknown
  const inner = oneOf(handler)
  const router = routerOf(call)
  if (!mounts(call, router, handler) && !isFiles(inner)) {
    const route = { method: method || '*', path, module, line, handlers: [handler], read: readHandler }
    router.add({ is: 'route', route })
    noteBelow(call.tracer, router, route)
  }
  return unknown
}

/** `router.GET("/users/:id", show)` of a package that is little more than that. */
const small = 'httprouter.Router'
const answer =
  (method?: string): Native =>
  (call) => {
    const { args, module, line, tracer, self } = call
    const said = method ?? plainTextOf(args[0])?.toUpperCase() ?? '*'
    const [path, handler = unknown] = method ? args : args.slice(1)
    Routers.of(tracer)
      .behind(self, style)
      .add({
        is: 'route',
        route: {
          method: said,
          path: pathIn(path)
            .replace(/:(\w+)/g, '{$1}')
            .replace(/\*(\w+)/g, '{$1...}'),
          module,
          line,
          handlers: [handler],
          read: (reading) => readHandler(reading, [variablesOf(reading)]),
        },
      })
    return unknown
  }

/** What it hands to its handlers: each variable of the path with its name. */
const variablesOf = ({ contract, path }: Reading): Value => {
  const all = templateNames(path).map((name) =>
    object([
      ['Key', text(name)],
      ['Value', { is: 'input', input: contract.path.get(name) }],
    ]),
  )
  return outside('httprouter.Params', { each: list(all) })
}

const isFiles = (one: { is: string; path?: string }) =>
  one.is === 'outside' && /FileServer/.test(one.path ?? '')

export const nethttp: Framework = {
  style,
  uses: /\bhttp\.(?:HandleFunc|Handle|NewServeMux|ServeMux|StripPrefix)\b|"github\.com\/(?:julienschmidt\/httprouter|tedsuo\/rata|go-pkgz\/routegroup)"|\/grpc-gateway\/(?:v\d+\/)?runtime"[\s\S]*\.NewServeMux\(/,
  readAll: (tracer, modules) => {
    readDistributors(tracer, modules)
    splitAddresses(tracer)
  },
  calls: {
    ...httpKnowledge.calls,
    ...rata,
    ...routeGroups(handle),
    ...grpcGateway,
    'http.NewServeMux': ({ tracer }) => routerValue(mux, Routers.of(tracer).make(style, true)),
    ...each('http.HandleFunc http.Handle', handle),
    ...methodsOf([mux], each('HandleFunc Handle', handle)),
    'httprouter.New': ({ tracer }) => routerValue(small, Routers.of(tracer).make(style, true)),
    ...methodsOf([small], {
      ...Object.fromEntries(
        'GET POST PUT PATCH DELETE HEAD OPTIONS'.split(' ').map((name) => [name, answer(name)]),
      ),
      ...each('Handle Handler HandlerFunc', answer()),
    }),
    ...each('httprouter.Params.ByName httprouter.ParamsFromContext().ByName', partNamed('path')),
  },
  members: {
    ...httpKnowledge.members,
    'http.DefaultServeMux': (_, tracer) => routerValue(mux, sharedRouter(tracer)),
  },
}
