import { type JsonObject, recordOf } from '../../base/record'
import { itemsOf, list, membersOf, oneOf, type Value } from '../program/values'

// What goes into a column, or is compared with one, is what that column holds.

export interface Column {
  schema?: JsonObject
  /** The columns behind a relation, or of what is held there. */
  of?: Columns
}
export type Columns = (field: string) => Column | undefined

/** `where: { id }`, `data: { owner: { connect: { id: owner } } }` */
export function tellColumns(given: Value | undefined, columns: Columns, depth = 0): void {
  const parts = itemsOf(given)
  for (const part of parts) tellColumns(part, columns, depth + 1)
  if (depth > 6 || parts.length > 0) return
  for (const [field, value] of membersOf(given)) {
    const { schema, of = columns } = columns(field) ?? {}
    const isWithin = of !== columns && membersOf(value).size > 0
    if (schema && !isWithin) tellColumn(schema, value)
    // Relations, and words such as `AND` and `$set` between them
    else tellColumns(value, of, depth + 1)
  }
}

export function tellColumn(schema: JsonObject, value: Value): void {
  const one = oneOf(value)
  if (one.is === 'input') one.input.becomes(schema)
  // `{ in: ids }`, `{ contains: words }`
  for (const [how, part] of membersOf(one)) {
    const inner = oneOf(part)
    if (inner.is === 'input' && /^(?:\$?n?in|notIn|has\w+)$/.test(how)) {
      inner.input.resembles(list([]))
      // `{ tags: { $in: tags } }`: what is in a list is compared.
      inner.input.any.becomes(schema.type === 'array' ? recordOf(schema.items) : schema)
    } else tellColumn(schema, inner)
  }
}
