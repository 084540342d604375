/*
 * Expands the options of a CRUD decorator into routes with an empty handler list. Names under
 * `routes` pick entries from a fixed table, and each route kept carries a `read` callback that
 * writes body and reply into the contract once it is called.
 */
import { named } from '../../code'
import { itemsOf, membersOf, oneOf, plainTextOf, type Typed, type Value } from '../../program/values'
import type { Reading, Route } from '../routes'

/** `@Crud({ model: { type: Company } })` makes these. */
const usual: Record<string, [method: string, path: string]> = {
  getManyBase: ['GET', ''],
  getOneBase: ['GET', ':id'],
  createOneBase: ['POST', ''],
  createManyBase: ['POST', 'bulk'],
  updateOneBase: ['PATCH', ':id'],
  replaceOneBase: ['PUT', ':id'],
  deleteOneBase: ['DELETE', ':id'],
}

export function madeBy(options: Value | undefined, at: Pick<Route, 'module' | 'line'>): Route[] {
  const said = membersOf(options)
  const routes = membersOf(said.get('routes'))
  const [only, exclude] = ['only', 'exclude'].map((name) => itemsOf(routes.get(name)).map(plainTextOf))
  const model = oneOf(membersOf(said.get('model')).get('type'))
  // Without a model type the routes are still made, but no body is noted and replies stay untyped.
  const typed: Typed | undefined =
    model.is === 'type' ? { type: named(model.code.name), module: model.module } : undefined
  // A name in `exclude` is dropped even when `only` has it, and an empty `only` restricts nothing.
  // `createManyBase` matches `Many`, so its body and its 201 reply are lists of the model.
  return Object.entries(usual).flatMap(([name, [method, path]]) => {
    if (exclude!.includes(name) || (only!.length > 0 && !only!.includes(name))) return []
    const isMany = /Many/.test(name)
    const whole = typed && (isMany ? { ...typed, type: { is: 'list' as const, of: typed.type } } : typed)
    const read = ({ contract }: Reading) => {
      if (/^P/.test(method) && whole) contract.bodyAs('application/json').typed = whole
      contract.isFollowed = true
      contract.reply({
        status: method === 'POST' ? '201' : '200',
        ...(whole && method !== 'DELETE' && { typed: whole }),
      })
    }
    return [{ ...at, method, path, handlers: [], read }]
  })
}
