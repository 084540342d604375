import type { FunctionCode } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Input } from '../../program/values'
import { type Given, isMissing, plain, started, type Thing, textIn } from '../../sign-in/anonymous/things'
import type { Way } from '../../sign-in/anonymous/way'
import { lost } from './anonymous/kept'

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

const failsEmpty = /^(?:not_?empty|required|gt=\d+)$/i

/** `Verify(order, Rules{"Name": {NotEmpty()}})`: a check of the program's own, which finds the fields by reflection. */
export function checkedByTable(way: Way, code: FunctionCode, args: Given): Thing | undefined {
  const [one, rules] = args
  const isCheck = args.length === 2 && code.returns?.is === 'named' && code.returns.name === 'error'
  if (!way.incomplete || !isCheck || !rules || one?.is !== 'object' || !one.reads || !one.type)
    return undefined
  const rulesFor = (name: string): readonly Thing[] => {
    const found = way.member(rules, name)
    if (found.is === 'list') return found.items
    const value = found.is === 'started' ? found.value : undefined
    return value?.is === 'list' ? value.items.map((rule) => started(rule, true)) : []
  }
  const needed = one.type.code.fields.filter(({ name }) =>
    rulesFor(name).some((rule) => failsEmpty.test(String(textIn(rule)))),
  )
  if (needed.length === 0 || !JSON.stringify(code.body).includes('"reflect"')) return undefined
  return needed.some(({ name }) => isMissing(way.member(one, name))) ? lost : plain(null)
}
