import { isRecord, type JsonObject } from '../../base/record'
import { Shape } from '../program/shape'
import { oneOf, plainTextOf, type Value } from '../program/values'
import { orNull } from '../types/combined'

// Schemas that stand in the code as plain data, or that a library for checking builds.

/** A schema that is written out as JSON Schema, or built by one of these libraries. */
export function schemaIn(value: Value | undefined): JsonObject | undefined {
  const shape = Shape.in(value)
  if (shape) return shape.schema
  const said = plainValue(value)
  if (!isRecord(said)) return undefined
  // A schema with `properties` may omit `type: 'object'`.
  const whole = isRecord(said.properties) && said.type === undefined ? { type: 'object', ...said } : said
  return withNulls(whole) as JsonObject
}

/** `{ type: 'string', nullable: true }`, as Ajv and older descriptions of APIs take it */
export function withNulls(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(withNulls)
  if (!isRecord(schema) || Object.getOwnPropertySymbols(schema).length > 0) return schema
  const { nullable, ...rest } = Object.fromEntries(
    Object.entries(schema).map(([name, one]) => [name, withNulls(one)]),
  )
  if (nullable === true) return orNull(rest)
  return nullable === undefined || nullable === false ? rest : { nullable, ...rest }
}

/** A value that is written out in the code, as plain data. */
export function plainValue(value: Value | undefined): unknown {
  const one = oneOf(value)
  if (one.is === 'text') return plainTextOf(one)
  if (one.is === 'constant') return one.value
  if (one.is === 'list') return one.items.map(plainValue)
  if (one.is === 'object')
    return Object.fromEntries([...one.members].map(([name, member]) => [name, plainValue(member)]))
  return Shape.in(one)?.schema
}
