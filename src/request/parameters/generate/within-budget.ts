import type { JsonObject } from '../../../base/record'
import { finite } from './finite'

export const longestString = 16_384
/** Of texts that nothing but their length describes. */
export const longestRandomText = 24

/** The schema with limits that keep every value made from it small. Fails where it asks for more than that. */
export function withinBudget(schema: JsonObject, maxArrayItems: number): JsonObject {
  const limited = { ...schema }
  if (schema.type === 'array' || 'items' in schema) limited.maxItems = arrayBudget(schema, maxArrayItems)
  const { type, pattern, format } = schema
  if (type !== 'string' && !('minLength' in schema) && !('maxLength' in schema)) return limited

  const least = finite(schema.minLength) ?? 0
  const most = finite(schema.maxLength)
  if (least > longestString) throw new RangeError('String minimum exceeds the generation length budget.')
  if (most !== undefined) {
    const budget = pattern || format ? longestString : Math.max(least, longestRandomText)
    limited.maxLength = Math.min(most, budget)
  }
  return limited
}

export function arrayBudget({ minItems, maxItems }: JsonObject, maxArrayItems: number): number {
  if ((finite(minItems) ?? 0) > maxArrayItems) {
    throw new RangeError('Array minimum exceeds the generation item budget.')
  }
  return Math.min(finite(maxItems) ?? maxArrayItems, maxArrayItems)
}
