/*
 * Checks that the response has exactly one given status code; there are no ranges of codes.
 */
import type { CheckKind } from './check-kind'
import { positiveNumberOf } from './read-operand'

export const status: CheckKind<{ value: number }> = {
  read({ value: given, equals }) {
    // Takes "equals" where "value" is missing or null, so {"equals": "404"} is read as 404.
    // Fractions, 99 and 600 yield no check.
    const value = positiveNumberOf(given ?? equals)
    return value && Number.isInteger(value) && value >= 100 && value <= 599 ? { value } : undefined
  },
  compare: ({ value }, { response }) => ({
    expected: value,
    actual: response.status,
    passed: response.status === value,
  }),
  nameOf: ({ value }, t) => t('scenario.assertStatus', { value }),
  example: '{"assert":"status","value":200}: an integer',
  members: { value: { type: 'integer', minimum: 100, maximum: 599, description: 'the number.' } },
}
