import { isRecord } from '../../../base/record'
import type { Expression } from '../../code'
import type { Property, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Module, oneOf, outside, Scope, type Value } from '../../program/values'

// What decorators and middleware of a program put into requests, for the views behind them.

interface Put {
  value: Expression
  module: Module
}

const puts = /^[ \t]+request\.\w+ *= *[^=\n]*\brequest\./m

/** `request.json = json.loads(request.body)`, by the names that are given something of the request itself */
const putIntoRequests = once(({ program }: Tracing): ReadonlyMap<string, readonly Put[]> => {
  const found = new Map<string, Put[]>()
  for (const path of program.paths) {
    const mayPut = path.endsWith('.py') && puts.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    const module = mayPut ? program.module(path) : undefined
    if (module)
      for (const [name, value] of putIn(module.code))
        found.set(name, [...(found.get(name) ?? []), { value, module }])
  }
  return found
})

function putIn(part: unknown): (readonly [string, Expression])[] {
  if (Array.isArray(part)) return part.flatMap(putIn)
  if (!isRecord(part)) return []
  const { is, to, value } = part
  const isPut =
    is === 'set' && isRecord(to) && to.is === 'member' && isRecord(to.of) && to.of.name === 'request'
  return isPut ? [[String(to.name), value as unknown as Expression]] : Object.values(part).flatMap(putIn)
}

/** What came with the request, wherever a view finds it; all else is as unknown as it was. */
export const putThere: Property = (_, tracer, name): Value | undefined => {
  for (const { value, module } of putIntoRequests(tracer).get(name) ?? []) {
    const scope = new Scope(module, module.scope)
    scope.names.set('request', outside('django.Request'))
    const one = oneOf(tracer.evaluate(value, scope))
    if (one.is === 'input') return one
  }
  return undefined
}
