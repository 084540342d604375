import type { JsonObject } from '../../base/record'

/** `minimum: 5, exclusiveMinimum: true` becomes `exclusiveMinimum: 5`. */
export const withNumericBounds = (schema: JsonObject): JsonObject =>
  withNumericBound(withNumericBound(schema, 'exclusiveMinimum', 'minimum'), 'exclusiveMaximum', 'maximum')

function withNumericBound(schema: JsonObject, exclusive: string, bound: string): JsonObject {
  if (typeof schema[exclusive] !== 'boolean') return schema
  const { [exclusive]: isExclusive, ...rest } = schema
  if (!isExclusive || !(bound in rest)) return rest
  const { [bound]: limit, ...others } = rest
  return { ...others, [exclusive]: limit }
}
