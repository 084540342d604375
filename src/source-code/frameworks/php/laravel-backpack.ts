import type { Call, Native, Tracing } from '../../program/natives'
import { type Located, list, oneOf, plainTextOf, text, unknown, type Value } from '../../program/values'
import { allMethods } from '../marks'

// Controllers of an administration are put together of operations, each with routes of its own.

const operations: Record<string, string> = {
  ListOperation: 'index GET /|search POST /search|showDetailsRow GET /{id}/details',
  CreateOperation: 'create GET /create|store POST /',
  UpdateOperation: 'edit GET /{id}/edit|update PUT /{id}',
  DeleteOperation: 'destroy DELETE /{id}',
  ShowOperation: 'show GET /{id}/show',
  ReorderOperation: 'reorder GET /reorder|saveReorder POST /reorder',
  CloneOperation: 'clone POST /{id}/clone',
  BulkCloneOperation: 'bulkClone POST /bulk-clone',
  BulkDeleteOperation: 'bulkDelete POST /bulk-delete',
}

/** The operations of the package that a controller uses, or one that it builds on. */
function usedBy(tracer: Tracing, { code, module }: Located<'type'>, depth = 0): string[] {
  return code.bases.flatMap((type) => {
    const meaning = tracer.meanings.of({ type, module })
    if (meaning.is === 'foreign') return meaning.name.split(/[.\\]/).at(-1)!
    if (meaning.is !== 'defined' || meaning.code === code || depth > 10) return []
    return usedBy(
      tracer,
      { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() },
      depth + 1,
    )
  })
}

/**
 * `Route::crud('order', 'OrderCrudController')`
 * @param add adds a route as the program itself would
 */
export const crud =
  (
    add: (call: Call, method: string, path: Value, answering: Value) => void,
    controllerNamed: (call: Call, name: string) => Value | undefined,
  ): Native =>
  (call) => {
    const { tracer, module, args } = call
    // `Route::macro('crud', …)`: a program may mean something else by that word.
    const own = tracer.added.get('Route.crud')
    if (own) return tracer.invoke(own, { ...call, self: undefined })
    const [name, said] = args.map(plainTextOf)
    const controller = oneOf(said === undefined ? args[1] : controllerNamed(call, said))
    if (name === undefined || controller.is !== 'type') return unknown
    for (const operation of new Set(usedBy(tracer, controller))) {
      const routes = Object.hasOwn(operations, operation) ? operations[operation]!.split('|') : []
      for (const one of routes) {
        const [action = '', method = '', path = ''] = one.split(' ')
        add(call, method, text(`${name}${path.replace(/^\/$/, '')}`), list([controller, text(action)]))
      }
    }
    // `protected function setupApproveRoutes($segment, $routeName, $controller)`
    for (const method of allMethods(tracer, controller))
      if (/^setup\w+Routes$/.test(method.code.name))
        tracer.call(method, [text(name), text(name), said === undefined ? controller : text(said)], module)
    return unknown
  }
