import { extractModelJson } from '../../ai/model/model-json'
import { isTruncatedJson } from '../../ai/model/truncated-json'
import { isRecord, listOf, recordOf } from '../../base/record'
import type { WorkingTask } from '../../chat/model/chat-session'
import { previewProposal } from '../../chat/model/proposal/apply-proposal'
import { checkFocusedScope } from '../../chat/model/proposal/focused-scope'
import { mergeFocusedOps } from '../../chat/model/proposal/merge-focused-ops'
import { restoreSecrets } from '../../chat/model/proposal/restore-secrets'
import { parseResponseEnvelope, type ResponseEnvelope } from '../../chat/model/reply/response-envelope'
import { readSpecTree } from '../../openapi/parse-spec'
import { removed } from '../../openapi/secrets/stand-in'

/** Begins the complaint about a proposal that reaches beyond its task; the turn tells the user in other words. */
export const beyondFocus = 'Patch exceeds the focused task scope'

const incomplete = {
  question:
    'Clarification questions are invalid and would be hidden. Return complete question cards with nonempty label/value options, or put the actual questions in message. Do not replace clarification with implementation.',
  patch:
    'A patch card is malformed and would be silently dropped. Return a complete patch with summary and valid ops, preserving the requested scope.',
}

/** It would take the place of something that the user has. */
function refuseUnseen(): never {
  throw new Error(
    `A patch writes "${removed}", which stands for a secret that you cannot see. Change only what you mean to change, with granular ops, and leave such values out.`,
  )
}

/** Reads a reply and tries its proposals on the document. Fails with words that help the model to mend it. */
export function parseChatReply(text: string, spec: string, task?: WorkingTask): ResponseEnvelope {
  if (isTruncatedJson(text.trim())) {
    throw new Error(
      'The response is truncated. Return a complete envelope and independently valid patches; do not silently discard unfinished operations or fields.',
    )
  }
  const envelope = parseResponseEnvelope(text)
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
  return { ...envelope, cards }
}
