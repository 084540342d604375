import { type JsonObject, recordOf } from '../../base/record'
import type { Tracing } from './natives'
import { components } from './shape'
import { type Input, oneOf, type Typed, texts, type Value } from './values'

// What a program stores of a request, or finds things by, is of the type that the store has for it.

/** Of a column, what can be said of a value that is sent for it. */
function plainOf({ type, format, enum: choices, items }: JsonObject): JsonObject | undefined {
  const kind = Array.isArray(type) ? type.find((one) => one !== 'null') : type
  if (typeof kind !== 'string' || kind === 'object' || (kind === 'array' && items === undefined))
    return undefined
  return {
    type: kind,
    ...(format !== undefined && { format }),
    ...(choices !== undefined && { enum: choices }),
    ...(items !== undefined && { items }),
  }
}

const isOpen = ({ typed, members, item, schema, isDeclared }: Input): boolean =>
  !typed && !isDeclared && members.size === 0 && !item && (!schema || schema === texts)

const isRequested = ({ isPart, holder }: Input): boolean => isPart || holder !== undefined

/** `Order.objects.filter(id=data['id'])` */
export function storedAs(value: Value | undefined, column: JsonObject): void {
  const one = oneOf(value)
  const schema = plainOf(column)
  if (one.is !== 'input' || !schema || !isRequested(one.input)) return
  const { item } = one.input
  if (isOpen(one.input)) one.input.schema = schema
  // `ids = data.get('ids', [])` is known to be a list.
  else if (item && isOpen(item) && schema.type === 'array') item.schema = recordOf(schema.items)
}

/** `Order(name=data['name'])`, `order.name = data['name']` */
export function storedIn(tracer: Tracing, typed: Typed | undefined, name: string, value: Value): void {
  const all = typed && oneOf(value).is === 'input' ? components.in(tracer) : undefined
  const column = all && recordOf(all.resolved(all.ofType(typed!)).properties)[name]
  if (column) storedAs(value, recordOf(column))
}
