import { named } from '../../code'
import type { Call } from '../../program/natives'
import { object, oneOf, textOf, unknown, type Value } from '../../program/values'
import { controllerNow, spaceNow } from './laravel-groups'
import { buildsOn } from './laravel-models'
import { page } from './laravel-responses'
import { fromTrait } from './laravel-sign-in'

// What answers a route, in all the ways in which that can be named.

const isComponent = buildsOn(/^(?:Component|Page)$/)

/** `[UserController::class, 'show']`, `'UserController@show'`, a class that can be called, a function. */
export function handlerOf(call: Call, value: Value | undefined): Value {
  const one = placed(call, value)
  if (one.is === 'list') return methodIn(call, placed(call, one.items[0]), textOf(one.items[1]) ?? '__invoke')
  if (one.is === 'type') {
    const own = methodIn(call, one, '__invoke')
    // `Route::get('/cars', ShowCars::class)`, where that is a component of Livewire that fills a page
    return own.is === 'unknown' && isComponent(call.tracer, one.code, one.module) ? page : own
  }
  // `['uses' => 'UserController@show', 'as' => 'users.show']`
  if (one.is === 'object' && one.members.has('uses')) return handlerOf(call, one.members.get('uses'))
  if (one.is !== 'text') return one
  const [first = '', name] = one.text.split('@')
  if (name) return methodIn(call, controllerNamed(call, first), name)
  return methodIn(call, controllerNow.in(call.tracer), first)
}

/** `Auth\Users::class` in a file that is in no space itself may be meant within the space of its group. */
export function placed(call: Call, value: Value | undefined): Value {
  const one = oneOf(value)
  const type = one.is === 'outside' && one.path === 'type' ? one.types?.[0]?.type : undefined
  if (type?.is !== 'named' || !type.name.includes('\\')) return one
  const found = oneOf(controllerNamed(call, type.name))
  const isMeant =
    found.is === 'type' && `${found.module.code.space}\\${found.code.name}`.endsWith(`\\${type.name}`)
  return isMeant ? found : one
}

/** `'Auth\Users'`, as controllers were named before version 8. */
export function controllerNamed({ tracer, module }: Call, name: string): Value | undefined {
  const parts = name.split('\\')
  const short = parts.pop()!
  // Several may have the same name: the one in the space of its group is meant.
  const space = [spaceNow.in(tracer), ...parts].filter(Boolean).join('\\')
  const homes = [...tracer.program.defining('php', short)].sort(
    (one, other) => one.code.space.length - other.code.space.length,
  )
  const home = homes.find(({ code }) => code.space.endsWith(space)) ?? homes[0]
  return home?.types.get(short) ?? tracer.names.find(module, short, 'type')
}

/** A method of a new object of a class, its own or one that it inherits. */
export function methodIn(
  { tracer, module }: Pick<Call, 'tracer' | 'module'>,
  type: Value | undefined,
  name: string,
): Value {
  const one = oneOf(type)
  // `[$this, 'show']`, `[self::class, 'show']` within an object
  if (one.is === 'object' || one.is === 'instance') {
    const own = tracer.member(one, name, module)
    return own.is === 'function' ? own : unknown
  }
  if (one.is !== 'type') return unknown
  const made = { ...object([]), type: { type: named(one.code.name), module: one.module } }
  const found = tracer.member(made, name, one.module)
  if (found.is === 'outside') return fromTrait(tracer, found, made) ?? unknown
  return found.is === 'function' ? found : unknown
}
