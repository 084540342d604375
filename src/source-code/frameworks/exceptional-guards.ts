import { fitting } from '../program/fitting-pattern'
import {
  allOf,
  list,
  membersOf,
  type Outside,
  oneOf,
  outside,
  plainTextOf,
  text,
  textOf,
  type Value,
} from '../program/values'

// Guards that stand before all addresses but some: `jwt(…).unless({ path: ['/login'] })`, `except('/public/*', guard)`.

export const isExceptional = (guard: Value): guard is Outside =>
  guard.is === 'outside' && (guard.path === 'unless' || guard.path === only)

const only = 'only'
/** `app.use(/^\/admin\/(?!login)/, signedIn)` */
export const guardOnly = (places: Value, guard: Value): Value =>
  outside(only, { args: [places], self: guard })

/** `app.param('car', find)` stands before all routes that have such a variable. */
export function guardOfVariables(names: Value | undefined, guard: Value): Value {
  const places = each(names).flatMap((name) => {
    const said = plainTextOf(name)
    return said ? [text(`{${said}}`)] : []
  })
  return guardOnly(list(places), guard)
}

const each = (value: Value | undefined): Value[] => (value?.is === 'list' ? value.items : allOf(value))

/** Which requests are meant: each part that is said has to hold. */
interface Asked {
  path: string
  /** What a guard sees of the path. */
  below: string
  method: string
}

/** `'/login'`, `'/public/*'`, `/^\/public\//`, `{ url: '/orders', methods: ['GET'] }` */
function isFree(free: Value, asked: Asked): boolean {
  const said = membersOf(free)
  if (free.is !== 'outside' && said.size > 0) {
    const methods = each(said.get('methods') ?? said.get('method')).map(plainTextOf)
    const isMeant = methods.length === 0 || methods.some((one) => one?.toUpperCase() === asked.method)
    return isMeant && each(said.get('url')).some((one) => isFree(one, asked))
  }
  const filled = asked.path.replace(/\{[^}]*\}/g, '1')
  if (free.is === 'outside' && free.path === 'pattern') {
    const [, source = ''] = /^\/(.*)\/\w*$/s.exec(textOf(free.args?.[0]) ?? '') ?? []
    return source !== '' && fitting(source)?.(filled) === true
  }
  const place = plainTextOf(free)
  // `{car}` stands for all that have this variable.
  if (place?.startsWith('{')) return asked.path.includes(place)
  return place?.endsWith('/*') ? `${filled}/`.startsWith(place.slice(0, -1)) : place === asked.path
}

/** What of a guard stands before this address. */
export function guardFor(guard: Value, asked: Asked): Value | undefined {
  const one = oneOf(guard)
  if (!isExceptional(one)) return guard
  const [first] = one.args ?? []
  if (one.path === only)
    return each(first).some((place) =>
      isFree(place, { ...asked, path: asked.below.replace(/:(\w+)/g, '{$1}') }),
    )
      ? one.self
      : undefined
  const said = first?.is === 'object' ? first.members : undefined
  const paths = each(said ? (said.get('path') ?? (said.has('url') ? first : undefined)) : first)
  // `unless({ method: 'OPTIONS' })`
  const methods = said?.has('url') ? [] : each(said?.get('method')).map(plainTextOf)
  const isLet =
    paths.some((free) => isFree(free, asked)) || methods.some((name) => name?.toUpperCase() === asked.method)
  return isLet ? undefined : one.self
}
