import { isRecord } from '../../base/record'
import { numberOr } from './fit-number'

const mostNumbers = 1000

/** Values like the given one, for lists that want each only once. Not all of them are what the schema allows. */
export function* variantsOf(value: unknown, schema: unknown): Generator<unknown> {
  const { enum: choices, multipleOf, properties, items } = isRecord(schema) ? schema : {}
  if (Array.isArray(choices)) yield* choices
  else if (typeof value === 'boolean') yield !value
  else if (typeof value === 'string' || typeof value === 'number') {
    const step = numberOr(multipleOf, 0) || 1
    for (let number = 1; number <= mostNumbers; number++) {
      if (typeof value === 'number') {
        yield value + number * step
        yield value - number * step
        continue
      }
      yield value + number
      // Texts of a format end in something that they need, or begin with it.
      yield value.replace(/^\w*/, (word) => word + number)
      yield value.replace(/\w(?=\W*\w?$)/, () => String(number % 10))
    }
  } else if (Array.isArray(value)) {
    const [first, ...rest] = value
    for (const other of variantsOf(first, items)) yield [other, ...rest]
  } else if (isRecord(value)) {
    for (const [name, member] of Object.entries(value)) {
      const described = isRecord(properties) ? properties[name] : undefined
      for (const other of variantsOf(member, described)) yield { ...value, [name]: other }
    }
  }
}
