import { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import { allOf, outside, unknown, type Value } from '../../program/values'
import { followedApart } from '../followed-apart'
import type { Reading } from '../routes'
import { statusOfError } from '../status'
import { executionContext } from './controllers'

// With which statuses Nest turns requests away before they get to a handler.

const steps = 2000

/** What middleware answers and throws, what guards throw, and 403 where a guard only says no. */
export function refusalsBy(
  reading: Reading,
  middleware: readonly Value[],
  guards: readonly Value[],
): ReadonlySet<string> {
  const said = [
    ...middleware.map((one) => followed(reading, one, usual)),
    ...guards.flatMap(allOf).map((one) => {
      if (one.is === 'outside' && one.path.startsWith('@nestjs/throttler')) return { statuses: ['429'] }
      const found = followed(reading, one, [executionContext])
      const isNo = one.is === 'function' && saysNo(reading.tracer, found.value)
      return isNo ? { statuses: [...found.statuses, '403'] } : found
    }),
  ]
  return new Set(said.flatMap(({ statuses }) => statuses.filter((one) => /^[45]/.test(one))))
}
const usual = ['express.Request', 'express.Response', 'express.NextFunction']

const saysNo = (tracer: Tracing, value: Value): boolean =>
  partlyKnown(tracer).has(value) || allOf(value).some((one) => one.is !== 'constant' || one.value !== true)

/** What a function gives back, and the statuses of what it answers and throws. */
export function followed({ tracer, contract, route }: Reading, one: Value, given: readonly string[]) {
  const own = new Contract(contract.method)
  own.isAnswering = true
  const args = given.map((path) => outside(path))
  let value: Value = unknown
  const { thrown } = followedApart(tracer, own, steps, () => {
    value = tracer.call(one, args, route.module)
  })
  own.endStatus()
  const statuses = [
    ...own.replies.map(({ status }) => status),
    ...thrown.flatMap((error) => statusOfError(error) ?? []),
  ]
  return { value, statuses }
}
