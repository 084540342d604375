import { type Call, methodsOf, type Native } from '../program/natives'
import { oneOf, outside, pathIn, unknown } from '../program/values'
import { each } from '../types/basics'
import type { Framework } from './framework'
import { httpKnowledge, itself, readHandler } from './go-handlers'
import { braces } from './path-styles'
import { Router, Routers, routerValue } from './routes'

/** A path that ends in a slash stands for all below it; `{$}` says that it does not. */
const style = braces()
const mux = 'http.ServeMux'

/** Without a router of its own, a program adds to the one that all of it shares. */
function routerOf({ tracer, self }: Call): Router {
  const one = oneOf(self)
  if (one.is === 'outside' && one.path.startsWith(mux)) return Routers.of(tracer).behind(self, style)
  const shared = tracer.found.get('http router') as Router | undefined
  const router = shared ?? Routers.of(tracer).make(style, true)
  tracer.found.set('http router', router)
  return router
}

/** `mux.HandleFunc("GET /users/{id}", show)`; before Go 1.22 a path alone. */
const handle: Native = (call) => {
  const { args, module, line } = call
  const [, method = '*', path = ''] =
    /^(?:([A-Z]+)\s+)?(.*)$/s.exec(pathIn(args[0]).replace(/\{\$\}$/, '')) ?? []
  const handler = args[1] ?? unknown
  const inner = oneOf(handler)
  const router = routerOf(call)
  if (inner.is === 'outside' && inner.data instanceof Router)
    router.add({ is: 'router', path: prefixOf(inner, path), router: inner.data })
  else if (!isFiles(inner)) {
    router.add({
      is: 'route',
      route: { method: method || '*', path, module, line, handlers: [handler], read: readHandler },
    })
  }
  return unknown
}

/** `http.StripPrefix("/api", users)` leaves the prefix to whom it stands before. */
const prefixOf = (inner: { self?: unknown; path: string }, path: string) =>
  inner.path === 'http.stripped' ? path.replace(/\/$/, '') : ''

const isFiles = (one: { is: string; path?: string }) =>
  one.is === 'outside' && /FileServer/.test(one.path ?? '')

export const nethttp: Framework = {
  id: 'nethttp',
  language: 'go',
  style,
  uses: /\bhttp\.(?:HandleFunc|Handle|NewServeMux|ServeMux)\b/,
  calls: {
    ...httpKnowledge.calls,
    'http.NewServeMux': ({ tracer }) => routerValue(mux, Routers.of(tracer).make(style, true)),
    ...each('http.HandleFunc http.Handle', handle),
    ...methodsOf([mux], each('HandleFunc Handle', handle)),
    'http.StripPrefix': ({ args }) => {
      const inner = oneOf(args[1])
      return inner.is === 'outside' && inner.data instanceof Router
        ? outside('http.stripped', { data: inner.data })
        : itself({ args } as Call)
    },
  },
  members: httpKnowledge.members!,
}
