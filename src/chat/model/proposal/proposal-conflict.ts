import { pointerTo, valueAt } from '../../../openapi/json-pointer'
import { sameValue } from '../../../openapi/text/same-value'
import type { PatchOp } from '../cards'
import { inMembers } from './fit-ops'

/** Why a proposal that waits can't be applied any more once another one was. */
export interface ProposalConflict {
  code: 'sequence-shifted' | 'target-clobbered' | 'value-overlap' | 'target-missing' | 'add-collision'
  /** What it would have changed. */
  path: string[]
  /** For the user. */
  reason: string
}

const isIndex = (key: string | undefined): key is string => key !== undefined && /^\d+$/.test(key)
const startsWith = (path: string[], start: string[]): boolean =>
  start.every((key, index) => path[index] === key)
const isBelow = (path: string[], holder: string[]): boolean =>
  path.length > holder.length && startsWith(path, holder)
const isSame = (one: string[], other: string[]): boolean =>
  one.length === other.length && startsWith(one, other)
const isEqual = (one: unknown, other: unknown): boolean => sameValue(one, other, false)

/** Whether a change has moved the list items that another path counts on. */
export function shiftsArrayIndex(
  applied: string[],
  kind: PatchOp['op'],
  pending: string[],
  after: unknown,
): boolean {
  return applied.some((key, place) => {
    const counts = key === '-' || (isIndex(key) && kind !== 'replace')
    const list = counts ? valueAt(after, applied.slice(0, place)) : undefined
    const wanted = pending[place]
    if (!Array.isArray(list) || !isIndex(wanted) || !startsWith(pending, applied.slice(0, place)))
      return false
    return Number(wanted) >= (key === '-' ? list.length - 1 : Number(key))
  })
}

/** Whether a value that takes the place of a whole says the same of one of its parts. */
function isKept(part: string[], whole: string[], value: unknown, after: unknown): boolean {
  // Of a list that has grown, all items.
  const end = part.includes('-') ? part.indexOf('-') : part.length
  const now = valueAt(after, part.slice(0, end))
  return isEqual(valueAt(value, part.slice(whole.length, end)), now)
}

/**
 * What stands between a pending proposal and a document to which another one was just applied.
 *
 * @param before the document before that, where it could be read
 */
export function detectProposalConflict(
  applied: readonly PatchOp[],
  pending: readonly PatchOp[],
  after: unknown,
  before?: unknown,
): ProposalConflict | undefined {
  const done = inMembers(applied)
  for (const op of inMembers(pending)) {
    const conflict = op.path.length > 0 ? conflictOf(done, op, after, before) : undefined
    if (conflict) return { ...conflict, path: op.path }
  }
  return undefined
}

function conflictOf(
  applied: readonly PatchOp[],
  { op, path, value }: PatchOp,
  after: unknown,
  before: unknown,
): Omit<ProposalConflict, 'path'> | undefined {
  const pointer = pointerTo(path)
  if (applied.some((change) => shiftsArrayIndex(change.path, change.op, path, after))) {
    return {
      code: 'sequence-shifted',
      reason: `A newer applied change inserted or removed sequence items this proposal indexes (${pointer}); positions moved. Regenerate this proposal.`,
    }
  }
  const clobbering = applied.find(
    (change) =>
      (change.op !== 'add' && isBelow(path, change.path)) ||
      (change.op === 'remove' && isSame(path, change.path)),
  )
  if (clobbering) {
    return {
      code: 'target-clobbered',
      reason: `A newer applied change has altered ${pointerTo(clobbering.path)}, which this proposal also modifies. Regenerate it against the latest document.`,
    }
  }
  if (path.at(-1) === '-') return undefined

  const covered = applied.find(
    (change) => op !== 'add' && isBelow(change.path, path) && !isKept(change.path, path, value, after),
  )
  if (covered) {
    return {
      code: 'target-clobbered',
      reason: `This proposal would undo a newer applied change of ${pointerTo(covered.path)}: it rewrites all of ${pointer}. Regenerate it against the latest document.`,
    }
  }
  const writesOther = (change: PatchOp) =>
    op !== 'remove' &&
    change.op !== 'remove' &&
    !(op === 'add' && change.op === 'add') &&
    isSame(path, change.path) &&
    !isEqual(change.value, value)
  if (applied.some(writesOther)) {
    return {
      code: 'value-overlap',
      reason: `A newer applied change also wrote ${pointer} with a different value. Regenerate this proposal to resolve the overlap.`,
    }
  }
  const target = valueAt(after, path)
  const wasThere = before === undefined || valueAt(before, path) !== undefined
  if (op !== 'add' && target === undefined && wasThere) {
    return {
      code: 'target-missing',
      reason: `This proposal changes ${pointer}, which no longer exists after a newer applied change. Regenerate it.`,
    }
  }
  const isTouched = applied.some((change) => startsWith(path, change.path) || startsWith(change.path, path))
  if (op === 'add' && target !== undefined && isTouched && !isEqual(target, value)) {
    return {
      code: 'add-collision',
      reason: `A newer applied change already created ${pointer} with different content. Regenerate this proposal instead of overwriting it.`,
    }
  }
  return undefined
}
