import type { Conversation } from '../../chat/conversation/conversation'
import type { ChatMessage } from '../../chat/model/chat-session'
import { buildCompletionCard, completionCardKey } from '../../chat/model/completion-card'
import { openSince } from '../../chat/model/open-proposals'
import { afterApply } from '../../chat/model/own-requests'
import { countImplementedPlanEndpoints } from '../../chat/model/reply/endpoint-plan'
import { i18n } from '../../locales/i18n'
import { readSpecTree } from '../../openapi/parse-spec'
import { isDesktop } from '../../platform/is-desktop'
import { documentText } from '../document-text'

export type NextStep = ReturnType<typeof createNextStep>

/** Long enough to stop it, or to apply another proposal. */
const pause = 400

/** What follows when the user has decided on all proposals: the next one, or what to do with the finished work. */
export function createNextStep(conversation: Conversation, ask: (text: string) => void) {
  const { store, append } = conversation
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The work whose end was told. */
  const finished = new Set<string>()
  /** The proposal that has finished some, as long as nobody was told. */
  let finishedBy: string | undefined

  const cancel = () => clearTimeout(timer)
  const readDocument = () => readSpecTree(documentText(conversation))

  function offerCompletion() {
    const { workingTask: task, plan, questions, messages } = store.getState()
    const document = readDocument()
    if (!finishedBy || questions.size + openSince(messages, finishedBy).length > 0 || !document) return
    const by = finishedBy
    finishedBy = undefined
    const card = buildCompletionCard({ task, plan, document, desktop: isDesktop() }, i18n.t)
    const key = completionCardKey(task, plan)
    if (!card || !key || finished.has(key)) return
    finished.add(key)
    append('', [{ ...card, finishedBy: by }])
  }

  /**
   * @param cardId the proposal that was applied
   * @param before the document until then: what was complete already is no news
   */
  function decide(cardId: string, before: unknown) {
    cancel()
    const { workingTask, plan, questions, messages } = store.getState()
    const isFocused = workingTask?.mode === 'focused'
    if (isFocused || countImplementedPlanEndpoints(plan, before) < plan.length) finishedBy = cardId
    const say = (key: string) => store.setState({ status: () => i18n.t(`aiChat.status.${key}`) })
    if (openSince(messages, cardId).length > 0) return
    if (questions.size > 0) return say('waitingAnswer')
    // What the user pasted is whole: no design goes on, and no model is needed.
    if (!workingTask && plan.length === 0) return say('readyNext')
    if (isFocused) {
      say('appliedWaiting')
      return offerCompletion()
    }
    if (plan.length > 0 && countImplementedPlanEndpoints(plan, readDocument()) === plan.length) {
      // A mere change of what was there already completes nothing.
      say(finishedBy ? 'planComplete' : 'readyNext')
      return offerCompletion()
    }
    say('continuingDesign')
    timer = setTimeout(ask, pause, afterApply)
  }

  function forget() {
    cancel()
    finished.clear()
    finishedBy = undefined
  }

  /** What was said of a proposal's success is no longer true. */
  function takeBack(cardId: string) {
    forget()
    const tells = ({ cards = [] }: ChatMessage) =>
      cards.some((card) => card.type === 'action' && card.finishedBy === cardId)
    store.setState(({ messages }) => ({ messages: messages.filter((message) => !tells(message)) }))
  }

  return { decide, offerCompletion, cancel, forget, takeBack }
}
