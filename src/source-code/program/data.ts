import { isRecord } from '../../base/record'
import { constant, list, object, text, unknown, type Value } from './values'

/**
 * What a file of data says, as code has it.
 * @param written how its texts are meant
 */
export function valueOfData(data: unknown, written: (text: string) => Value = text): Value {
  if (typeof data === 'string') return written(data)
  if (typeof data === 'number' || typeof data === 'boolean' || data === null) return constant(data)
  if (Array.isArray(data)) return list(data.map((one) => valueOfData(one, written)))
  return isRecord(data)
    ? object(Object.entries(data).map(([name, one]) => [name, valueOfData(one, written)] as const))
    : unknown
}
