import { errorText } from '../../base/error-text'
import type { Conversation } from '../../chat/conversation/conversation'
import type { ToolConfirmCard } from '../../chat/model/cards'
import { cardsOf, changeCards } from '../../chat/model/change-cards'
import { afterConfirmation } from '../../chat/model/own-requests'
import { i18n } from '../../locales/i18n'
import type { ConversationTools } from '../turn/conversation-tools'

/** A review takes minutes: its card is there all the while. */
const running = new Set<string>()
/** The second half of a double click is no answer to what the first one has brought up. */
const doubleClickMs = 500

/** Lets a tool run that waited for the user's word, or drops it; the card says how it went. */
export async function confirmTool(
  { replaceCard, store }: Conversation,
  tools: ConversationTools,
  card: ToolConfirmCard,
  isApproved: boolean,
  ask: (text: string) => void,
): Promise<void> {
  const { confirmId } = card
  if (card.status !== 'awaiting' || running.has(confirmId)) return
  running.add(confirmId)
  const outcome = await tools.resolveConfirmation(confirmId, isApproved)
  setTimeout(() => running.delete(confirmId), doubleClickMs)
  // The card tells it; below the next answer nobody would know what it was about.
  tools.drainTrace()
  const { isAskedAnew: _, before, ...decided } = card
  if (outcome.status === 'changed') {
    const { title, detail, before } = outcome.question
    replaceCard(card.cardId, { ...decided, title, detail, ...(before && { before }), isAskedAnew: true })
    return
  }
  const shown = { ...decided, ...(before && { before }) }
  if (outcome.status !== 'applied') {
    const isDenied = outcome.status === 'denied'
    const error = isDenied ? undefined : outcome.error || i18n.t('aiChat.host.actionIncomplete')
    replaceCard(card.cardId, { ...shown, status: isDenied ? 'denied' : 'error', ...(error && { error }) })
    return
  }
  const { found, canUndo } = outcome
  replaceCard(card.cardId, { ...shown, status: 'applied', ...(canUndo && { canUndo }) })
  const isWaiting = cardsOf(store.getState().messages, 'tool-confirm').some(
    ({ status }) => status === 'awaiting',
  )
  const next = card.next ?? (found && 'Answer with what was found.')
  if (next && !isWaiting) ask(`${afterConfirmation} ${next}`)
}

/** Takes back what a tool has done, where nobody has changed it since. */
export async function undoTool(
  { replaceCard }: Conversation,
  tools: ConversationTools,
  { canUndo, error: _, ...card }: ToolConfirmCard,
): Promise<void> {
  if (!canUndo) return
  try {
    await tools.takeBack(card.confirmId)
    replaceCard(card.cardId, { ...card, status: 'denied', isTakenBack: true })
  } catch (error) {
    replaceCard(card.cardId, { ...card, canUndo, error: errorText(error) })
  }
}

/** Nobody knows any more how to take back what was done before the program was closed. */
export const forgetUndos = ({ store }: Conversation, tools: ConversationTools): void =>
  store.setState(({ messages }) => ({
    messages: changeCards(messages, (card) => {
      if (card.type !== 'tool-confirm' || !card.canUndo || tools.canTakeBack(card.confirmId)) return card
      const { canUndo: _, ...done } = card
      return done
    }),
  }))
