import { recordOf } from '../../../base/record'
import { readText } from '../../../openapi/navigation/read-members'
import type { Translate } from '../../../request/model/translate'
import { type Check, checkKinds, isCheckKind, kindOf } from '../checks/check-kinds'
import type { ScenarioAssertion } from './scenario-plan'

/** The assertion as the runner takes it; nothing for one that it could not check. */
export function normalizeAssertion(value: unknown, t: Translate): ScenarioAssertion | undefined {
  const written = recordOf(value)
  const { assert } = written
  const operands = isCheckKind(assert) ? checkKinds[assert].read(written) : undefined
  if (!operands) return undefined
  const check = { assert, ...operands } as Check
  return { ...check, name: readText(written.name) ?? kindOf(check).nameOf(check, t) }
}
