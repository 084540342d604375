import { clipped, cutOff } from '../../../base/clipped'
import { errorText } from '../../../base/error-text'
import { quoteLargeIntegers } from '../../../base/large-integers'
import { fillBraces, fillTexts, onlyNameInBraces, type ValueFor } from '../../../base/names-in-braces'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import type { ScenarioAssertion } from '../plan/scenario-plan'
import { writtenValue } from '../written-value'
import { valueAtJsonPath } from './json-path'
import { redactSensitiveHeaders } from './mask-secrets'
import type { AssertionEvidence, CheckedAssertion, ReportHeaders, ReportResponse } from './scenario-report'

export interface CheckedAnswer {
  response: ReportResponse
  durationMs?: number
}

/** Of a whole body; the answer beside it has all of it. */
const longestEvidence = 10_000

interface Comparison extends Pick<AssertionEvidence, 'expected' | 'actual'> {
  passed: boolean
  /** What a person is told in place of both values. */
  problem?: string
}

/** Whether the assertion holds for an answer, and if not, what was expected and what came. */
export function checkAssertion(
  assertion: ScenarioAssertion,
  answer: CheckedAnswer,
  valueFor: ValueFor,
): CheckedAssertion {
  const { name } = assertion
  try {
    const { passed, expected, actual, problem } = compare(assertion, answer, valueFor)
    if (passed) return { name, passed }
    const error = problem ?? `Expected ${shown(expected)}, got ${shown(actual)}`
    return { name, passed, error, evidence: evidenceOf(assertion, answer, valueFor) }
  } catch (problem) {
    // A path that can't be followed: nothing has been compared.
    return { name, passed: false, error: errorText(problem) }
  }
}

/** What an assertion compares in an answer. */
export function evidenceOf(
  assertion: ScenarioAssertion,
  answer: CheckedAnswer,
  valueFor: ValueFor,
): AssertionEvidence {
  const { expected, actual } = compare(assertion, answer, valueFor)
  const path = 'path' in assertion ? assertion.path : 'key' in assertion ? assertion.key : undefined
  return { kind: assertion.assert, ...(path && { path }), expected, actual }
}

function compare(
  assertion: ScenarioAssertion,
  { response, durationMs = 0 }: CheckedAnswer,
  valueFor: ValueFor,
): Comparison {
  const fill = (text: string) => fillBraces(text, valueFor)
  switch (assertion.assert) {
    case 'status': {
      const { value } = assertion
      return { expected: value, actual: response.status, passed: response.status === value }
    }
    case 'header': {
      const { key, contains } = assertion
      const value = headerOf(response.headers, key)
      if (!contains) {
        const isThere = value !== undefined
        return { expected: true, actual: isThere, passed: isThere, problem: `There is no header ${key}` }
      }
      const part = fill(contains)
      const problem =
        value === undefined
          ? `There is no header ${key}`
          : `Expected ${shown(redactSensitiveHeaders(key, part))} in ${key}, got ${shown(redactSensitiveHeaders(key, value))}`
      return { expected: part, actual: value, passed: value?.includes(part) ?? false, problem }
    }
    case 'bodyContains': {
      const part = fill(assertion.contains)
      const text = textOf(response)
      return {
        expected: part,
        actual: cutOff(text, longestEvidence),
        passed: text.includes(part),
        problem: `The body lacks ${shown(part)}`,
      }
    }
    case 'bodyEquals': {
      const expected = fill(assertion.body)
      const text = textOf(response)
      return { expected, actual: cutOff(text, longestEvidence), passed: text === expected }
    }
    case 'jsonPath':
      return comparePath(assertion, fill(assertion.path), response, valueFor)
    case 'responseTime': {
      const { max } = assertion
      const problem = `Expected at most ${max} ms, took ${durationMs} ms`
      return { expected: `≤ ${max} ms`, actual: durationMs, passed: durationMs <= max, problem }
    }
  }
}

function comparePath(
  { equals, exists }: Extract<ScenarioAssertion, { assert: 'jsonPath' }>,
  path: string,
  response: ReportResponse,
  valueFor: ValueFor,
): Comparison {
  const actual = valueAtJsonPath(bodyOf(response), path)
  const isThere = actual !== undefined
  if (equals === undefined || exists === false || (exists && !isThere)) {
    const expected = exists ?? true
    const problem = `Expected ${expected ? 'a' : 'no'} value at ${path}`
    return { expected, actual: isThere, passed: isThere === expected, problem }
  }
  return {
    expected: fillTexts(equals, valueFor),
    actual,
    passed: isSame(actual, equals, valueFor),
    ...(!isThere && { problem: `Expected ${shown(fillTexts(equals, valueFor))} at ${path}, found nothing` }),
  }
}

/** Texts that hold nothing but a variable are compared as texts, as all variables are. */
function isSame(actual: unknown, expected: unknown, valueFor: ValueFor): boolean {
  if (typeof expected === 'string') {
    const name = onlyNameInBraces(expected)
    const value = name && valueFor(name)
    return value === undefined || value === ''
      ? actual === fillBraces(expected, valueFor)
      : actual !== undefined && writtenValue(actual) === value
  }
  if (Array.isArray(expected)) {
    return (
      Array.isArray(actual) &&
      actual.length === expected.length &&
      expected.every((item, index) => isSame(actual[index], item, valueFor))
    )
  }
  if (typeof expected === 'number' && Math.abs(expected) > Number.MAX_SAFE_INTEGER) {
    // The answer has such an integer as a text; the plan's own has been rounded.
    return Number(actual) === expected
  }
  if (!isRecord(expected)) return actual === expected
  return (
    isRecord(actual) &&
    Object.keys(actual).length === Object.keys(expected).length &&
    Object.entries(expected).every(
      ([key, member]) => Object.hasOwn(actual, key) && isSame(actual[key], member, valueFor),
    )
  )
}

/** The whole body as it came. */
const textOf = ({ text, body }: ReportResponse): string => text ?? writtenValue(body)

/** What the body holds. */
export const bodyOf = ({ text, body }: ReportResponse): unknown =>
  body ?? (text === undefined ? undefined : bodyValue(text))

/** What a text holds where it is JSON, ids with all their digits; else the text itself. */
export function bodyValue(text: string): unknown {
  const value = tryJson(quoteLargeIntegers(text))
  return value === undefined ? text : value
}

export function headerOf(headers: ReportHeaders = {}, name: string): string | undefined {
  const found = Object.entries(headers).find(([key]) => key.toLowerCase() === name.toLowerCase())
  return found && [found[1]].flat().join(', ')
}

const shown = (value: unknown): string =>
  value === undefined ? 'nothing' : clipped(JSON.stringify(value), 200)
