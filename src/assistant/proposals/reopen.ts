import type { Conversation } from '../../chat/conversation/conversation'
import type { PendingQuestion } from '../../chat/conversation/conversation-state'
import type { PendingPatch } from '../../chat/model/proposal/pending-proposals'
import { i18n } from '../../locales/i18n'
import { documentState } from '../document-text'

/**
 * Takes up what waited for the user when a conversation was stored: its questions, and the proposals for the document
 * as it still is.
 */
export function reopen(conversation: Conversation): void {
  const { store, revision } = conversation
  const { text: base, version, fingerprint } = documentState(conversation)
  const baseRevisionId = revision.revisionsRef.current.at(-1)?.revisionId ?? null
  const questions = new Map<string, PendingQuestion>()
  const pendingPatches = new Map<string, PendingPatch>()
  for (const card of store.getState().messages.flatMap(({ cards = [] }) => cards)) {
    const { cardId } = card
    if (!cardId) continue
    if (card.type === 'question' && !card.answered) {
      const { question, options } = card
      questions.set(cardId, { question, options })
    }
    if (card.type === 'patch' && card.status === 'pending') {
      const { ops, imported, taskId, baseSpecVersion, baseSpecFingerprint } = card
      if (baseSpecVersion !== version || baseSpecFingerprint !== fingerprint) continue
      pendingPatches.set(cardId, {
        ...{ ops, base, baseVersion: version, baseFingerprint: fingerprint, baseRevisionId },
        ...(imported && { imported }),
        ...(taskId && { taskId }),
      })
    }
  }
  if (questions.size + pendingPatches.size === 0) return
  const status = pendingPatches.size > 0 ? 'reviewChanges' : 'waitingAnswer'
  store.setState({ questions, pendingPatches, status: () => i18n.t(`aiChat.status.${status}`) })
}
