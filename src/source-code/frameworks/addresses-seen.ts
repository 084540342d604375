import { Contract } from '../program/contract'
import { hole, type Located, type Value } from '../program/values'
import { onceFor } from '../sign-in/anonymous-requests'
import { followedApart } from './followed-apart'
import type { Reading } from './routes'
import { statusOfError } from './status'

// Middleware may look at the address: some let a few addresses pass, and refuse all others.

/** @param below what it sees of the address, if it stands before several */
export function showAddress({ contract, path }: Reading, below: string | undefined): void {
  contract.seen = below === undefined ? undefined : { whole: withHoles(path), below: withHoles(below) }
  contract.isSeen = false
}

/** Of a variable only the running program knows what it is. */
const withHoles = (path: string): string =>
  path.replace(/\{(\w*)[^}]*\}|:(\w+)(?:\([^)]*\))?[?*+]?/g, (_, one?: string, other = '') =>
    hole(one || other),
  )

interface Elsewhere {
  statuses: readonly (string | undefined)[]
  contract: Contract
}

/** What a middleware does with requests of which it doesn't know the address. */
export function elsewhere(
  { tracer, route }: Reading,
  one: Located<'function'>,
  args: Value[],
  steps: number,
): Elsewhere {
  return onceFor(tracer, `elsewhere: ${tracer.contract.method}`, one, () => {
    const own = new Contract(tracer.contract.method)
    own.isAnswering = true
    const { contract, thrown } = followedApart(tracer, own, steps, () => tracer.call(one, args, route.module))
    return {
      statuses: [...contract.replies.map(({ status }) => status), ...thrown.map(statusOfError)],
      contract,
    }
  })
}
