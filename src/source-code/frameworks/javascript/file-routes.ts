import type { Tracing } from '../../program/natives'
import type { Module } from '../../program/values'
import type { PathStyle } from '../path-styles'
import { type Reading, Routers } from '../routes'

const methods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']

/** `src/api/admin/products/[id]/route.ts` answers `/admin/products/:id` with what it gives under the names of methods. */
export const filePlaces = /(?:^|\/)src\/api\/(?:.*\/)?route\.[jt]s$/

/** Some platforms load such files themselves; the program doesn't. */
export function readFileRoutes(
  tracer: Tracing,
  modules: readonly Module[],
  style: PathStyle,
  read: (reading: Reading) => void,
): void {
  for (const module of modules) {
    const isOwn =
      filePlaces.test(module.path) && module.code.imports.some(({ from }) => from.startsWith('@medusajs/'))
    if (!isOwn) continue
    // `src/api/files/[...key]/route.ts` has the folders `files/[...key]` and becomes
    // `/files/:key`; `src/api/route.ts` has none and becomes `/`.
    const [, folders = ''] = /(?:^|\/)src\/api\/(.*?)\/?route\.[jt]s$/.exec(module.path) ?? []
    const path = `/${folders.replace(/\[(?:\.\.\.)?(\w+)\]/g, ':$1')}`
    const router = Routers.of(tracer).make(style, true)
    for (const method of methods) {
      const handler = tracer.names.exported(module, method, 'value')
      const line = handler?.is === 'function' ? handler.code.line : 1
      if (handler)
        router.add({ is: 'route', route: { method, path, module, line, handlers: [handler], read } })
    }
  }
}
