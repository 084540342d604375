import { type Call, methodsOf, type Native } from '../../program/natives'
import { allOf, oneOf, shaped, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'

// Models that a request itself has made are answered with 201, and so are the resources around them.

const created = new WeakMap<Value, readonly string[]>()

/** The statuses with which a model is answered, or a resource around one. */
export const createdAs = (value: Value): readonly string[] => created.get(value) ?? []

export const mark = (value: Value, statuses: readonly string[]): Value => {
  if (statuses.length > 0 && /^(?:instance|object|shaped)$/.test(value.is)) created.set(value, statuses)
  return value
}

/** `Order::create($data)`, and `Order::firstOrCreate($data)`, which may have found one. */
export const creating = (make: Native): Record<string, Native> => ({
  ...each('create forceCreate createQuietly', ((call) =>
    mark({ ...(make(call) ?? unknown) }, ['201'])) as Native),
  ...each('updateOrCreate firstOrCreate createOrFirst', ((call) =>
    mark({ ...(make(call) ?? unknown) }, ['200', '201'])) as Native),
})

/** What has been made with `new` is new once it is saved; all else was found. */
const saved = (value: Value | undefined): Value => {
  const one = oneOf(value)
  return one.is === 'object' && one.type ? mark(one, ['201']) : one
}

/** `new OrderResource($order)`, `OrderResource::make($order)` */
export const around = (resource: Value, shown: Value | undefined): Value => {
  const all = allOf(shown ?? unknown).map(createdAs)
  const statuses = new Set(all.flatMap((one) => (one.length > 0 ? one : ['200'])))
  return all.some((one) => one.length > 0) ? mark(resource, [...statuses]) : resource
}

export const saving = (models: string[]): Record<string, Native> => ({
  ...methodsOf(
    models,
    each('save saveOrFail saveQuietly push', (({ self }) => {
      saved(self)
      return shaped({ type: 'boolean' })
    }) as Native),
  ),
  // `$car->wheels()->save($wheel)`
  ...methodsOf(['laravel.Query'], each('save saveQuietly', ((call: Call) => saved(call.args[0])) as Native)),
})
