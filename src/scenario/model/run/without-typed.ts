import { literalPattern } from '../../../base/literal-pattern'
import { isRecord } from '../../../base/record'
import { mask } from './mask-secrets'
import type { ScenarioFailure } from './scenario-failure'

/** These tell of nobody, and a text would miss them. */
const harmless = /^(?:|true|false|null|.)$/i

/**
 * What a run has left without the values that its user has typed for it: they stand in requests, answers and checks.
 * Whoever reads it learns that there was a value, and where.
 */
export function withoutTyped<Value>(told: Value, typed: Iterable<string>): Value {
  const values = [...new Set(typed)].filter((value) => !harmless.test(value.trim()))
  if (values.length === 0) return told
  const written = values.flatMap((value) => [
    value,
    encodeURIComponent(value),
    JSON.stringify(value).slice(1, -1),
  ])
  const longestFirst = [...new Set(written)].sort((one, other) => other.length - one.length)
  const pattern = new RegExp(
    `(?<![\\p{L}\\p{N}])(?:${longestFirst.map(literalPattern).join('|')})(?![\\p{L}\\p{N}])`,
    'gu',
  )
  const open = (value: unknown): unknown => {
    if (typeof value === 'string') return value.replace(pattern, mask)
    if (typeof value === 'number') return values.includes(String(value)) ? mask : value
    if (Array.isArray(value)) return value.map(open)
    return isRecord(value)
      ? Object.fromEntries(Object.entries(value).map(([name, member]) => [name, open(member)]))
      : value
  }
  return open(told) as Value
}

/** The same of a failure. What it is about, and the status, nobody has typed. */
export function failureWithoutTyped(failure: ScenarioFailure, typed: Iterable<string>): ScenarioFailure {
  const { error, request, response, assertionsFailed, variables, ...about } = failure
  const told = withoutTyped({ error, request, response, assertionsFailed, variables }, typed)
  const { status } = response ?? {}
  return {
    ...about,
    ...told,
    ...(told.response && { response: { ...told.response, ...(status !== undefined && { status }) } }),
  }
}
