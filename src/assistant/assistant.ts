/*
 * Joins the parts that serve one conversation and returns the object through which the chat drives
 * them. A sent message passes the send control, which hands it to the router; the router can turn
 * to proposals, scenarios, tool answers, the menu or a model request. Card events skip that path
 * and go through a table keyed by card type. Some parts need each other, so the order of creation
 * counts, and closures bridge what is declared later. Creation also subscribes to the document
 * store, and this lasts until `end`.
 */
import { connectModel, modelConnected } from '../ai/ai-backend'
import type { CardEvent, CardHandlers } from '../chat/cards/card-actions'
import type { ChatActions } from '../chat/conversation/chat-actions'
import type { Conversation } from '../chat/conversation/conversation'
import { isRunning, type QueuedSend } from '../chat/conversation/conversation-state'
import type { ToolConfirmCard } from '../chat/model/cards'
import { useDocumentStore } from '../documents/use-document-store'
import { parseOperationRef } from '../openapi/operation-ref'
import { goTo } from '../platform/navigation'
import { openExternal } from '../platform/open-external'
import { createButtonActions } from './buttons/button-actions'
import { confirmTool, forgetUndos, undoTool } from './buttons/confirm-tool'
import { doMessageAction } from './buttons/message-actions'
import { rewriteClientCode } from './buttons/rewrite-client-code'
import { createMenu } from './capability-menu'
import { createMessageRouter } from './dispatch/message-router'
import { importOf } from './dispatch/pasted-import'
import { removeMessages } from './dispatch/remove-messages'
import { createSendControl } from './dispatch/send-control'
import { createNextStep } from './proposals/next-step'
import { createProposals } from './proposals/proposals'
import { answerQuestion } from './proposals/questions'
import { reopen } from './proposals/reopen'
import { inspectChange, previewChange } from './proposals/show-proposal'
import { applyScenarioFix } from './scenarios/apply-scenario-fix'
import { debugScenario } from './scenarios/debug-scenario'
import { createScenarioFlow, type ScenarioFlow } from './scenarios/scenario-flow'
import { bareStage, type Stage } from './stage'
import type { ConversationTools } from './turn/conversation-tools'
import { createRequestRunner } from './turn/request-runner'

/** What can be asked of the assistant about one conversation. */
export interface Assistant extends ChatActions {
  /** Begins a conversation, or takes up a stored one. */
  begin: (isStored: boolean) => Promise<void>
  /**
   * Runs the same `proposals.apply` as the apply action of a patch card.
   */
  applyPatch: (cardId: string) => void
  /** Takes back the change that the stage shows. */
  revertDiff: () => void
  scenarios: ScenarioFlow
  /**
   * Has to be called when the conversation is given up, or document changes go on reaching its
   * proposals.
   */
  end: () => void
}

/** Joins the parts of the assistant. Each decides one thing; what they know stands in the conversation's store. */
export function createAssistant(
  conversation: Conversation,
  stage: Stage,
  tools?: ConversationTools,
): Assistant {
  const { store } = conversation
  const menu = createMenu(conversation)
  // A ref that does not parse is dropped before navigation, so the user stays on the current page.
  const openRef = (ref: string) => {
    const place = parseOperationRef(ref)
    if (!place) return
    goTo('/spec')
    stage.openOperation(place)
  }
  // The `debug` closure may name `ask` although that is declared further down, because it reads it
  // only when a failure is debugged.
  const scenarios = createScenarioFlow(conversation, {
    stage,
    openRef,
    // Who has no model after all leaves no trace in the conversation.
    debug: async (failure) => (await modelConnected()) && debugScenario(conversation, failure, ask),
  })
  // This and `ask` need each other. The arrow defers the lookup: passing `ask` itself would read a
  // `const` before its initialization and throw.
  const nextStep = createNextStep(conversation, (text) => ask(text))
  const ask = createRequestRunner(conversation, {
    tools,
    latestPlanCardId: scenarios.latestPlanCardId,
    onStart: nextStep.cancel,
    onAnswered: nextStep.offerCompletion,
  })
  // `follow`, `apply` and `revertShown` are handed on as bare functions, so they must work without
  // `this`.
  const proposals = createProposals(conversation, stage, nextStep)
  // Whoever changes the document may have more to do at once.
  const unfollow = useDocumentStore.subscribe(() => queueMicrotask(proposals.follow))
  // Serves both the card's buttons and the router. 'undo' is a truthy string, so it has to be
  // sorted out before the rest is passed on as a yes or no.
  function answerTool(card: ToolConfirmCard, answer: boolean | 'undo') {
    if (!tools) return
    if (answer === 'undo') void undoTool(conversation, tools, card)
    else void confirmTool(conversation, tools, card, answer, (text) => ask(text))
  }

  const route = createMessageRouter(conversation, {
    stage,
    proposals,
    scenarios,
    answerTool,
    showMenu: menu.show,
    ask,
    // Inside the arrow the name means the imported function, not this property, so nothing calls
    // itself.
    importOf: (text) => importOf(conversation, text),
  })
  const control = createSendControl(conversation, (message: QueuedSend) => {
    // A message of the user's replaces whatever next step was still pending, so that goes first.
    nextStep.cancel()
    void route(message)
  })
  // Unlike `send`, this leaves out the quote held in the store. Without a title the spread adds no
  // `title` key at all.
  const sendPrepared = (text: string, title?: string) =>
    control.send({ text, quote: null, isPrepared: true, ...(title && { title }) })
  const press = createButtonActions(conversation, { stage, scenarios, sendPrepared })

  // The scenario handlers are spread first, so an entry below wins where both have the same key.
  const onCard: CardHandlers = {
    ...scenarios.onCard,
    // Whatever is not apply, reject or preview is treated as a wish to inspect.
    patch({ cardId = '' }, action) {
      if (action === 'apply') proposals.apply(cardId)
      else if (action === 'reject') proposals.reject(cardId)
      else if (action === 'preview') previewChange(conversation, stage, proposals, cardId)
      else inspectChange(conversation, stage, proposals, cardId)
    },
    question: ({ cardId = '' }, answer) => answerQuestion(conversation, cardId, answer, ask),
    action: (_, button) => ('route' in button ? goTo(button.route) : press(button)),
    // 'connect' and 'refresh' are plain words; any other item is an object whose title becomes the
    // label that a button needs.
    capability(_, item) {
      if (item === 'connect') return connectModel()
      return item === 'refresh' ? menu.refresh() : press({ ...item, label: item.title })
    },
    'official-link': ({ url }) => openExternal(url),
    'operation-list': (_, ref) => openRef(ref),
    'tool-confirm': answerTool,
    'scenario-fix': (card) => applyScenarioFix(conversation, scenarios, card),
    'client-code': (card, { language, client }) => rewriteClientCode(conversation, card, language, client),
  }
  // The compiler cannot match the card to the handler that `type` selects, hence the cast. A type
  // without a handler does nothing.
  const act = ({ type, card, action }: CardEvent) =>
    void (onCard[type] as ((card: unknown, action: unknown) => unknown) | undefined)?.(card, action)

  return {
    act,
    openRef,
    sendPrepared,
    applyPatch: proposals.apply,
    revertDiff: proposals.revertShown,
    scenarios,
    // A new conversation gets only the greeting. For a stored one the proposals first catch up
    // with the document, and the undo offers are checked against what the tools can still take
    // back.
    async begin(isStored) {
      if (!isStored) return menu.greet()
      proposals.follow()
      reopen(conversation)
      if (tools) forgetUndos(conversation, tools)
      scenarios.restore()
    },
    ask,
    send: (text, files) => control.send({ text, files, quote: store.getState().quote }),
    pause() {
      nextStep.cancel()
      control.pause()
    },
    // Nothing is sent again unless the removal succeeded, so an edit cannot leave the old message
    // beside the new one.
    editMessage(id, text, files) {
      if (removeMessages(conversation, id, 'user')) control.resend({ text, files, quote: null })
    },
    deleteMessage: (id) => void removeMessages(conversation, id),
    // Does nothing while a request runs. The next step and the scenarios are told to forget
    // separately from clearing the conversation.
    startOver() {
      if (isRunning(store.getState(), 'request')) return
      nextStep.forget()
      scenarios.forget()
      conversation.clear()
      stage.setState(bareStage)
    },
    doMessageAction: (id) => doMessageAction(id, { stage, scenarios }),
    // Stops what could still start work, including the queued message, before the conversation
    // itself ends as the last step.
    end() {
      nextStep.cancel()
      unfollow()
      store.setState({ queued: null })
      scenarios.end()
      menu.end()
      conversation.end()
    },
  }
}
