import { isRecord, textOf } from '../../../base/record'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { readSpec } from '../../../openapi/parse-spec'
import { updateSpec } from '../../../openapi/update-spec'
import { checkOpenApiStructure } from '../../../openapi/validate/structure'
import type { PatchOp } from '../cards'
import type { WorkingTask } from '../chat-session'
import { touchedEndpoints } from '../reply/endpoint-plan'
import { applyOps } from './fit-ops'
import { checkFocusedScope } from './focused-scope'
import { type LostParts, lostParts } from './lost-parts'
import { mergeFocusedOps } from './merge-focused-ops'
import { validatePatchOps } from './patch-ops'
import { restoreSecrets } from './restore-secrets'

export interface PatchPreview {
  /** The document with the proposal, in its own notation, which may be JSON. */
  yaml: string
  /** The operations that are added or changed, as "METHOD /path". */
  affectedRefs: string[]
  lost: LostParts
}

const outdated = 'This AI proposal was generated from an older document snapshot.'

/**
 * The document's text with a proposal applied; all else stays as it is written. Fails, with a sentence for model and
 * user, when the proposal doesn't fit.
 *
 * @param baseText what the proposal was made for; not compared when empty
 */
export function applyProposal(
  text: string,
  baseText: string | undefined,
  ops: PatchOp[],
  task?: WorkingTask,
): string {
  const advice = 'Review the latest document and regenerate the proposal.'
  return propose(text, baseText, ops, task, advice).yaml
}

/** The same, to be looked at. */
export const previewProposal = (
  text: string,
  baseText: string | undefined,
  ops: PatchOp[],
  task?: WorkingTask,
): PatchPreview => propose(text, baseText, ops, task, 'Refresh the proposal before previewing it.')

function propose(
  text: string,
  baseText: string | undefined,
  given: PatchOp[],
  task: WorkingTask | undefined,
  advice: string,
): PatchPreview {
  if (baseText && baseText !== text) throw new Error(`${outdated} ${advice}`)
  const spec = readSpec(text)
  const { document, ops } = tryProposal(spec.document, given, task)
  const refs = ops.flatMap(touchedEndpoints).map(({ method, path }) => formatOperationRef(method, path))
  return {
    yaml: updateSpec(spec, document),
    affectedRefs: [...new Set(refs)],
    lost: lostParts(spec.document, document),
  }
}

/** The parsed document with a proposal, and what that came down to; fails when it doesn't fit. */
export function tryProposal(before: unknown, given: PatchOp[], task?: WorkingTask) {
  validatePatchOps(given)
  const ops = mergeFocusedOps(given, task, before)
  const [violation] = checkFocusedScope(ops, task)
  if (violation) throw new Error(violation.message)
  const document = applyOps(withHead(before), restoreSecrets(ops, before))
  checkOpenApiStructure(document, before)
  return { document, ops }
}

/** Tries one proposal of several on a document; where it fails alone, upon those that stand before it. */
export function tryAfter(before: unknown, earlier: PatchOp[], ops: PatchOp[], task?: WorkingTask) {
  try {
    return tryProposal(before, ops, task)
  } catch (error) {
    if (earlier.length === 0) throw error
    return tryProposal(before, [...earlier, ...ops], task)
  }
}

/** What makes an empty text a document. */
function withHead(document: unknown): unknown {
  if (document !== undefined && !isRecord(document)) throw new Error('The text is no OpenAPI document.')
  const { openapi, swagger, info, paths, ...rest } = document ?? {}
  if (textOf(openapi)) return document
  if (swagger !== undefined) {
    throw new Error('This document is in Swagger 2.0. Upgrade it to OpenAPI 3 before changing it here.')
  }
  return {
    openapi: '3.2.0',
    info: isRecord(info) ? info : { title: 'Untitled API', version: '1.0.0' },
    paths: isRecord(paths) ? paths : {},
    ...rest,
  }
}
