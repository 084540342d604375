/*
 * Words a check as one line: its name, its generated label, or both joined by a colon.
 */
import type { Translate } from '../../request/model/translate'
import { isCheckKind, kindOf } from '../model/checks/check-kinds'
import type { ScenarioAssertion } from '../model/plan/scenario-plan'
import { writtenValue } from '../model/written-value'

/** Its name, and what it compares with where the name does not say that. */
export function assertionText(assertion: ScenarioAssertion, t: Translate): string {
  const { name, assert, ...operands } = assertion
  if (!isCheckKind(assert)) return name || t('scenario.assertionFallback')
  // Without a name, nothing but true counts as said. With one, 201 is said by "The order is
  // created (201)".
  const isSaid = (value: unknown) => value === true || name?.includes(writtenValue(value))
  if (Object.values(operands).every(isSaid)) return name
  const label = kindOf(assertion).nameOf(assertion, t)
  return name && name !== label ? `${name}: ${label}` : label
}
