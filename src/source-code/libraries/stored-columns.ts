import { type JsonObject, recordOf } from '../../base/record'
import { type Input, itemsOf, list, membersOf, oneOf, texts, type Value } from '../program/values'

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

const byColumn = new WeakMap<Input, JsonObject | undefined>()

/** What one column holds as a number, and another one as a text, comes as a text. */
function toldBy(input: Input, schema: JsonObject): void {
  const isText = schema.type === 'string' && !schema.format
  if (isText && byColumn.has(input) && byColumn.get(input) === input.schema) input.schema = texts
  else input.becomes(schema)
  if (input.isPart && /^(?:integer|number)$/.test(String(schema.type))) byColumn.set(input, input.schema)
}

export function tellColumn(schema: JsonObject, value: Value): void {
  const one = oneOf(value)
  if (one.is === 'input') toldBy(one.input, schema)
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
