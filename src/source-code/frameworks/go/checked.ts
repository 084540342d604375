import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Input } from '../../program/values'

// Only some programs have checked what `validate:"required"` says, and that once their types are filled.

/** Parameters that are needed if the code has them checked: `c.Validate(&filter)`. */
export const checkedLater = once((): Map<Input, Contract> => new Map())

/** @param isOut whether code that can't be read was handed the request, and may have it checked */
export function heedChecks(tracer: Tracing, isOut: boolean): void {
  const { contract } = tracer
  const isChecked = contract.isChecked || isOut
  if (!isChecked) contract.groups = []
  for (const [member, of] of checkedLater(tracer)) {
    if (of !== contract) continue
    member.required = isChecked
    checkedLater(tracer).delete(member)
  }
}
