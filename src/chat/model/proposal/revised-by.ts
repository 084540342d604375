import { isRecord } from '../../../base/record'
import { sameValue } from '../../../openapi/text/same-value'
import type { PatchOp } from '../cards'
import { inMembers } from './fit-ops'

const isAround = (holder: string[], path: string[]): boolean =>
  holder.every((key, index) => path[index] === key)

/** The same operation, path or component under another name: "Yes, but call it /clients". */
const isRenamed = ({ path, value }: PatchOp, other: PatchOp): boolean =>
  path.length === other.path.length &&
  path[0] === other.path[0] &&
  ['paths', 'components'].includes(path[0]!) &&
  path.length <= 3 &&
  isRecord(value) &&
  sameValue(value, other.value, false)

/**
 * Whether newer changes say all anew that a proposal says: then it waits for nothing any more. What only adds to it
 * leaves it as it is.
 */
export function isRevisedBy(proposal: readonly PatchOp[], newer: readonly PatchOp[]): boolean {
  const changes = inMembers(newer)
  return inMembers(proposal).every((old) =>
    changes.some(
      (change) => (change.path.at(-1) !== '-' && isAround(change.path, old.path)) || isRenamed(change, old),
    ),
  )
}
