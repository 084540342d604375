import { errorText } from '../../../base/error-text'
import type { ValueFor } from '../../../base/names-in-braces'
import type { CheckedAnswer, Comparison } from '../checks/check-kind'
import { kindOf } from '../checks/check-kinds'
import type { ScenarioAssertion } from '../plan/scenario-plan'
import type { AssertionEvidence, CheckedAssertion } from './scenario-report'
import { shown } from './shown-value'

/** Whether the assertion holds for an answer, and if not, what was expected and what came. */
export function checkAssertion(
  assertion: ScenarioAssertion,
  answer: CheckedAnswer,
  valueFor: ValueFor,
): CheckedAssertion {
  const { name } = assertion
  try {
    const comparison = kindOf(assertion).compare(assertion, answer, valueFor)
    const { passed, expected, actual, problem } = comparison
    if (passed) return { name, passed }
    const error = problem ?? `Expected ${shown(expected)}, got ${shown(actual)}`
    return { name, passed, error, evidence: asEvidence(assertion, comparison) }
  } catch (problem) {
    // A path that can't be followed: nothing has been compared.
    return { name, passed: false, error: errorText(problem) }
  }
}

/** What an assertion compares in an answer. */
export const evidenceOf = (
  assertion: ScenarioAssertion,
  answer: CheckedAnswer,
  valueFor: ValueFor,
): AssertionEvidence => asEvidence(assertion, kindOf(assertion).compare(assertion, answer, valueFor))

const asEvidence = (
  { assert }: ScenarioAssertion,
  { path, expected, actual }: Comparison,
): AssertionEvidence => ({ kind: assert, ...(path && { path }), expected, actual })
