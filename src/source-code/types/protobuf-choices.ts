/*
 * Finds the names of a generated Go enumeration by evaluating the map that stands beside its
 * `int32` type, in the scope of the module that declares it.
 */
import type { JsonObject } from '../../base/record'
import type { Tracing } from '../program/natives'
import { membersOf, plainTextOf, type Typed } from '../program/values'

/** `Order_State_name = map[int32]string{0: "OPEN", 1: "SENT"}` beside `type Order_State int32` */
export function choicesSent(tracer: Tracing, { type, module }: Typed): JsonObject | undefined {
  const found = type.is === 'named' ? tracer.meanings.find(module, type.name) : undefined
  if (found?.is !== 'type' || found.code.type?.is !== 'named' || found.code.type.name !== 'int32')
    return undefined
  const names = tracer.evaluate({ is: 'name', name: `${found.code.name}_name` }, found.module.scope)
  const choices = [...membersOf(names).values()].flatMap((one) => plainTextOf(one) ?? [])
  // Without any readable name there is no schema, because an empty enum would allow nothing.
  return choices.length > 0 ? { type: 'string', enum: choices } : undefined
}
