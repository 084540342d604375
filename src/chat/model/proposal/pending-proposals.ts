import { errorText } from '../../../base/error-text'
import { fingerprint } from '../../../base/fingerprint'
import { readSpecTree } from '../../../openapi/parse-spec'
import type { PatchOp, Proposal } from '../cards'
import type { WorkingTask } from '../chat-session'
import {
  type AppliedDiff,
  type DocumentRevision,
  appliedDiffs as diffsIn,
  type NewRevision,
  recordRevision,
  stepBetween,
} from '../document-revisions'
import { applyProposal, tryAfter } from './apply-proposal'
import { detectProposalConflict, type ProposalConflict } from './proposal-conflict'

// What becomes of proposals when the user applies, rejects or takes back one of them. Nothing here is changed in place:
// whoever asks adopts the new state.

/** A proposal that waits for the user's word, and the document that it was made for. */
export interface PendingPatch extends Proposal {
  base: string
  baseVersion: number
  baseFingerprint: string
  /** The document's newest revision at that time. */
  baseRevisionId: string | null
  taskId?: string
}

/** Where a document and the proposals for it stand in a conversation. */
export interface ProposalState {
  spec: string
  version: number
  fingerprint: string
  revisions: readonly DocumentRevision[]
  /** By card. */
  pending: ReadonlyMap<string, PendingPatch>
  appliedDiffs: ReadonlyMap<string, AppliedDiff>
  task?: WorkingTask
}

export type Refusal<Code extends string> = { ok: false; code: Code; error: string }
export type ApplyOutcome =
  | { ok: true; state: ProposalState; superseded: ReadonlyMap<string, ProposalConflict> }
  | Refusal<'missing' | 'stale' | 'invalid'>
export type RevertOutcome =
  | { ok: true; state: ProposalState; reopened: string[] }
  | Refusal<'no-snapshot' | 'changed-after' | 'pending-open' | 'no-preimage'>

const refuse = <Code extends string>(code: Code, error: string): Refusal<Code> => ({ ok: false, code, error })
const headOf = (revisions: readonly DocumentRevision[]): string | null => revisions.at(-1)?.revisionId ?? null

/** Alone, without the document that it was made for. */
const proposalOf = ({ ops, imported }: Proposal): Proposal => ({ ops, ...(imported && { imported }) })

/** The state with one more revision, and these proposals made anew for the document as it stands then. */
function advance(
  state: ProposalState,
  spec: string,
  revision: Omit<NewRevision, 'version' | 'step'>,
  waiting: Iterable<readonly [string, Proposal]>,
): ProposalState {
  const isNew = revision.kind !== 'reject'
  const version = isNew ? state.version + 1 : state.version
  const mark = isNew ? fingerprint(spec) : state.fingerprint
  const before = { text: state.spec, fingerprint: state.fingerprint }
  const step = isNew && { step: stepBetween(before, { text: spec, fingerprint: mark }) }
  const revisions = recordRevision(state.revisions, { ...revision, version, ...step })
  return waitingAnew({ ...state, spec, version, fingerprint: mark, revisions }, waiting)
}

/** The state with these proposals made anew for the document as it stands. */
export function waitingAnew(
  state: ProposalState,
  waiting: Iterable<readonly [string, Proposal]>,
): ProposalState {
  const { spec, version, fingerprint: mark, revisions, task } = state
  const renewed = (proposal: Proposal): PendingPatch => ({
    ...proposalOf(proposal),
    base: spec,
    baseVersion: version,
    baseFingerprint: mark,
    baseRevisionId: headOf(revisions),
    ...(task?.id && { taskId: task.id }),
  })
  return { ...state, pending: new Map(Array.from(waiting, ([cardId, patch]) => [cardId, renewed(patch)])) }
}

const without = <Value>(map: ReadonlyMap<string, Value>, key: string): [string, Value][] =>
  [...map].filter(([each]) => each !== key)

function isStale(
  patch: PendingPatch,
  { version, fingerprint: mark, revisions, task }: ProposalState,
): boolean {
  const head = headOf(revisions)
  return (
    patch.baseVersion !== version ||
    patch.baseFingerprint !== mark ||
    (!patch.imported && patch.taskId !== task?.id) ||
    (patch.baseRevisionId !== null && head !== null && patch.baseRevisionId !== head)
  )
}

/** @param summary what the card says of itself */
export function applyPendingProposal(state: ProposalState, cardId: string, summary: string): ApplyOutcome {
  const patch = state.pending.get(cardId)
  if (!patch) {
    return refuse(
      'missing',
      'This proposal is from an earlier turn and can no longer be applied. Ask the AI to regenerate it.',
    )
  }
  if (isStale(patch, state)) {
    return refuse(
      'stale',
      'This proposal is stale. The document, its revision history, or the active task changed after it was generated. Regenerate it before applying.',
    )
  }
  const { ops, base, taskId } = patch
  let spec: string
  try {
    spec = applyProposal(state.spec, base, ops, scopeOf(patch, state))
  } catch (error) {
    return refuse('invalid', whyNot(error, state, cardId))
  }
  const after = readSpecTree(spec)
  const before = readSpecTree(state.spec)
  const superseded = new Map<string, ProposalConflict>()
  const others = without(state.pending, cardId)
  /** Of those that wait on: one may build on another. */
  const waitingOps: PatchOp[] = []
  for (const [other, waiting] of others) {
    const conflict =
      detectProposalConflict(ops, waiting.ops, after, before) ?? misfit(after, waitingOps, waiting, state)
    if (conflict) superseded.set(other, conflict)
    else waitingOps.push(...waiting.ops)
  }
  const next = advance(
    state,
    spec,
    { kind: 'apply', taskId, cardId, summary, ops },
    others.filter(([other]) => !superseded.has(other)),
  )
  const gone = others.filter(([other]) => superseded.has(other))
  const diff: AppliedDiff = {
    ...proposalOf(patch),
    base: state.spec,
    result: spec,
    summary,
    superseded: new Map(gone.map(([other, waiting]) => [other, proposalOf(waiting)])),
  }
  const appliedDiffs = new Map([...state.appliedDiffs, [cardId, diff]])
  return { ok: true, state: { ...next, appliedDiffs }, superseded }
}

/** Alone it may make no sense: then it builds on one that stands before it. */
function whyNot(error: unknown, state: ProposalState, cardId: string): string {
  const ids = [...state.pending.keys()]
  const earlier = ids.slice(0, ids.indexOf(cardId)).flatMap((id) => state.pending.get(id)!.ops)
  const patch = state.pending.get(cardId)!
  if (earlier.length > 0 && !misfit(readSpecTree(state.spec), earlier, patch, state)) {
    return 'This proposal builds on another one that still waits. Apply that one first.'
  }
  return errorText(error) || 'Cannot apply this proposal.'
}

const scopeOf = ({ imported }: Proposal, { task }: ProposalState): WorkingTask | undefined =>
  imported ? undefined : task

/** Why a proposal can't be applied to a text that no conflict speaks against. */
function misfit(
  document: unknown,
  earlier: PatchOp[],
  patch: PendingPatch,
  state: ProposalState,
): ProposalConflict | undefined {
  try {
    tryAfter(document, earlier, patch.ops, scopeOf(patch, state))
    return undefined
  } catch (error) {
    const why = errorText(error).replace(/\.$/, '')
    const reason = `This proposal cannot be applied to the latest document: ${why}. Regenerate it.`
    return { code: 'target-missing', path: [], reason }
  }
}

/** Nothing when the proposal no longer waits. */
export function rejectPendingProposal(state: ProposalState, cardId: string): ProposalState | undefined {
  const patch = state.pending.get(cardId)
  if (!patch) return undefined
  const revision = { kind: 'reject', taskId: patch.taskId, cardId, ops: patch.ops } as const
  return advance(state, state.spec, revision, without(state.pending, cardId))
}

/** What an applied proposal has changed: as whole texts where the document still is as it was left then. */
export function diffOf(
  { spec, fingerprint: mark, revisions, appliedDiffs }: ProposalState,
  cardId: string,
): AppliedDiff | undefined {
  const known = appliedDiffs.get(cardId)
  if (known?.result === spec) return known
  const now = diffsIn(revisions, { text: spec, fingerprint: mark }).get(cardId)
  return now?.result === spec ? now : (known ?? now)
}

/** Takes an applied proposal back: it waits again, as do those that had to give way to it. */
export function revertAppliedProposal(state: ProposalState, cardId: string): RevertOutcome {
  const { spec, pending, appliedDiffs, task } = state
  const diff = diffOf(state, cardId)
  if (!diff) {
    return refuse(
      'no-snapshot',
      'This applied change can no longer be diffed. Ask the AI to regenerate the proposal.',
    )
  }
  if (spec !== diff.result) {
    return refuse(
      'changed-after',
      'The document changed after this patch was applied, so it cannot be rolled back automatically. Revert it manually in the YAML editor.',
    )
  }
  if (pending.size > 0) {
    return refuse('pending-open', 'Apply or reject pending proposals before reverting an applied patch.')
  }
  if (!diff.base) {
    return refuse(
      'no-preimage',
      'The document state before this change is unavailable after a restart. Revert it manually in the YAML editor.',
    )
  }
  const { base, ops, summary, superseded = [] } = diff
  const reopened = new Map<string, Proposal>([[cardId, diff], ...superseded])
  const next = advance(
    state,
    base,
    { kind: 'revert', taskId: task?.id, cardId, summary: `Revert: ${summary}`, ops },
    reopened,
  )
  return {
    ok: true,
    state: { ...next, appliedDiffs: new Map(without(appliedDiffs, cardId)) },
    reopened: [...reopened.keys()],
  }
}
