import type { Conversation } from '../../chat/conversation/conversation'
import { isRunning } from '../../chat/conversation/conversation-state'
import { changeCards } from '../../chat/model/change-cards'
import { separatorOf } from '../../chat/model/chosen-labels'
import { openSince } from '../../chat/model/open-proposals'
import { afterAnswers } from '../../chat/model/own-requests'
import { i18n } from '../../locales/i18n'

/** Takes the user's answer to a question of the assistant, which goes on after the last one. */
export function answerQuestion(
  { store, say }: Conversation,
  cardId: string,
  chosen: string | string[],
  ask: (text: string) => void,
) {
  const state = store.getState()
  const asked = state.questions.get(cardId)
  const values = [chosen].flat()
  const labels = values.map((value) => asked?.options.find((option) => option.value === value)?.label)
  if (!asked || isRunning(state, 'request') || values.length === 0 || labels.includes(undefined)) return

  const answer = labels.join(separatorOf(asked.options))
  const text = i18n.t('aiChat.host.answerTo', { question: asked.question, labels: answer })
  const questions = new Map([...state.questions].filter(([id]) => id !== cardId))
  store.setState(({ messages }) => ({
    questions,
    messages: changeCards(messages, (card) =>
      card.type === 'question' && card.cardId === cardId ? { ...card, answered: true, answer } : card,
    ),
  }))
  say(text)
  if (questions.size === 0 && openSince(state.messages, cardId).length === 0) return ask(afterAnswers)
  const key = questions.size > 0 ? 'waitingRemainingAnswers' : 'reviewChanges'
  store.setState({ status: () => i18n.t(`aiChat.status.${key}`) })
}
