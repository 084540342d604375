import type { Contract } from '../program/contract'
import type { Tracing } from '../program/natives'
import type { Value } from '../program/values'

interface Apart {
  contract: Contract
  thrown: readonly Value[]
}

/**
 * Follows code beside the operation that is being read: what it answers and throws is told in a contract of its own.
 * @param steps how many it may take
 */
export function followedApart(tracer: Tracing, own: Contract, steps: number, follow: () => void): Apart {
  const { contract, thrown } = tracer
  tracer.contract = own
  tracer.thrown = []
  try {
    tracer.limited(steps, follow)
    return { contract: own, thrown: tracer.thrown }
  } finally {
    tracer.contract = contract
    tracer.thrown = thrown
  }
}
