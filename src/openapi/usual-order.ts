import type { Operation } from './document'

/** What people write first in an operation, in this order. */
export const usualOrder = [
  'tags',
  'summary',
  'description',
  'operationId',
  'consumes',
  'produces',
  'parameters',
  'requestBody',
  'responses',
]

/** The operation with what an edit has added to `old` where people look for it; all else keeps its place. */
export function withAddedInPlace(operation: Operation, old: Operation | undefined): Operation {
  const names = Object.keys(operation)
  if (!old || names.every((name) => name in old)) return operation
  const order = names.filter((name) => name in old)
  for (const name of names.filter((name) => !(name in old))) {
    const rank = usualOrder.indexOf(name)
    const below = rank < 0 ? -1 : order.findIndex((other) => usualOrder.indexOf(other) > rank)
    order.splice(below < 0 ? order.length : below, 0, name)
  }
  return Object.fromEntries(order.map((name) => [name, operation[name]]))
}
