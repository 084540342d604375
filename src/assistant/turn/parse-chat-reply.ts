import { extractModelJson } from '../../ai/model/model-json'
import { isTruncatedJson } from '../../ai/model/truncated-json'
import { isRecord, listOf, recordOf } from '../../base/record'
import type { PatchOp } from '../../chat/model/cards'
import type { WorkingTask } from '../../chat/model/chat-session'
import { previewProposal } from '../../chat/model/proposal/apply-proposal'
import { checkFocusedScope } from '../../chat/model/proposal/focused-scope'
import { mergeFocusedOps } from '../../chat/model/proposal/merge-focused-ops'
import { restoreSecrets } from '../../chat/model/proposal/restore-secrets'
import { parseResponseEnvelope, type ResponseEnvelope } from '../../chat/model/reply/response-envelope'
import { taskWithin } from '../../chat/model/working-task'
import { pointerKeys, valueAt } from '../../openapi/json-pointer'
import { readSpecTree } from '../../openapi/parse-spec'
import { resolveLocalPointer } from '../../openapi/references/local-reference'
import { removed } from '../../openapi/secrets/stand-in'
import { referencesIn } from '../context/target-context'

/** Begins the complaint about a proposal that reaches beyond its task; the turn tells the user in other words. */
export const beyondFocus = 'Patch exceeds the focused task scope'

const incomplete = {
  question:
    'Clarification questions are invalid and would be hidden. Return complete question cards with nonempty label/value options, or put the actual questions in message. Do not replace clarification with implementation.',
  patch:
    'A patch card is malformed and would be silently dropped. Return a complete patch with a summary and valid ops, each with "op", a "path" that is a list of keys and not a JSON pointer, and a "value", preserving the requested scope.',
}

/** It would take the place of something that the user has. */
function refuseUnseen(): never {
  throw new Error(
    `A patch writes "${removed}", which stands for a secret that you cannot see. Change only what you mean to change, with granular ops, and leave such values out.`,
  )
}

/** A schema that one proposal needs may come with another one of the same reply. */
function refuseLostReferences(ops: readonly PatchOp[], document: unknown) {
  const isThere = (reference: string) => {
    const keys = pointerKeys(reference)
    return ops.some(
      ({ path, value }) =>
        path.every((key, index) => key === keys[index]) &&
        valueAt(value, keys.slice(path.length)) !== undefined,
    )
  }
  const lost = ops
    .flatMap(({ value }) => referencesIn(value))
    .find((reference) => resolveLocalPointer(reference, document) === undefined && !isThere(reference))
  if (lost) {
    throw new Error(
      `A patch refers to ${lost}, which does not exist. Add it in the same patch, at its own path.`,
    )
  }
}

/** Reads a reply and tries its proposals on the document. Fails with words that help the model to mend it. */
export function parseChatReply(text: string, spec: string, current?: WorkingTask): ResponseEnvelope {
  if (isTruncatedJson(text.trim())) {
    throw new Error(
      'The response is truncated. Return a complete envelope and independently valid patches; do not silently discard unfinished operations or fields.',
    )
  }
  const envelope = parseResponseEnvelope(text)
  const task = taskWithin(envelope.scope, current)
  const written = listOf(recordOf(extractModelJson(text)).cards).filter(isRecord)
  for (const type of ['question', 'patch'] as const) {
    const count = (cards: readonly { type?: unknown }[]) => cards.filter((card) => card.type === type).length
    if (count(written) > count(envelope.cards)) throw new Error(incomplete[type])
  }

  const cards = envelope.cards.map((card) =>
    card.type === 'patch' ? { ...card, ops: mergeFocusedOps(card.ops, task, spec) } : card,
  )
  const patches = cards.filter((card) => card.type === 'patch')
  for (const { ops } of patches) restoreSecrets(ops, readSpecTree(spec), refuseUnseen)
  const [violation] = patches.flatMap(({ ops }) => checkFocusedScope(ops, task))
  if (violation) throw new Error(`${beyondFocus}: ${violation.message}`)
  for (const { ops } of patches) previewProposal(spec, spec, ops, task)
  refuseLostReferences(
    patches.flatMap(({ ops }) => ops),
    readSpecTree(spec),
  )
  return { ...envelope, cards }
}
