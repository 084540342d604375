import { errorText } from '../base/error-text'
import type { CardEvent } from '../chat/cards/card-actions'
import type { ChatActions } from '../chat/conversation/chat-actions'
import type { Conversation } from '../chat/conversation/conversation'
import { isRunning } from '../chat/conversation/conversation-state'
import type { ChatSession } from '../chat/model/chat-session'
import { openEnvironmentDialog } from '../documents/environment/open-environment-dialog'
import { readDocument } from '../documents/read-document'
import { i18n } from '../locales/i18n'
import { parseOperationRef } from '../openapi/operation-ref'
import { goTo } from '../platform/navigation'
import { openExternal } from '../platform/open-external'
import { openSettings } from '../platform/open-settings'
import { useViewModeStore } from '../platform/panels/view-mode-store'
import { generateClientCode } from '../snippets/client-code'
import type { Stage } from './stage'

/** What can be asked of the assistant about one conversation. */
export interface Assistant extends ChatActions {
  /** Begins a conversation, or takes up a stored one. */
  begin: (stored: ChatSession | null) => Promise<void>
  applyPatch: (cardId: string) => void
  /** Takes back the change that the stage shows. */
  revertDiff: () => void
}

/** Holds the place of the assistant: it shows and opens what it is asked to, but nobody thinks yet. */
export function createAssistant(conversation: Conversation, stage: Stage): Assistant {
  const { store, documentId, say, append, replaceCard, stop } = conversation
  const nobody = () => append(i18n.t('workspace.standIn.assistant'))

  const showText = (viewMode: 'yaml' | 'visual') => {
    useViewModeStore.setState({ viewMode })
    stage.setState({ isOpen: true })
    goTo('/spec')
  }
  const messageActions: Record<string, () => void> = {
    'open-environment': openEnvironmentDialog,
    'open-ai-settings': openSettings,
    'switch-yaml': () => showText('yaml'),
    'switch-visual': () => showText('visual'),
    'open-debug': () => goTo('/test'),
    'open-mock': () => goTo('/mock'),
  }

  const removeFrom = (id: string, isAlone = false) =>
    store.setState(({ messages }) => {
      const index = messages.findIndex((message) => message.id === id)
      return index < 0 ? {} : { messages: messages.toSpliced(index, isAlone ? 1 : messages.length) }
    })
  const isUser = (id: string) =>
    store.getState().messages.some((message) => message.id === id && message.role === 'user')

  const openRef = (ref: string) => {
    const place = parseOperationRef(ref)
    if (!place) return
    goTo('/spec')
    stage.openOperation(place)
  }
  async function writeClientCode({ card, action }: Extract<CardEvent, { type: 'client-code' }>) {
    const { language, client } = action
    try {
      const place = parseOperationRef(card.ref)!
      const code = generateClientCode(await readDocument(documentId), place, language, client)
      replaceCard(card.cardId, { ...card, language, client, code })
      store.setState({ error: '' })
    } catch (error) {
      store.setState({ error: errorText(error) || i18n.t('aiChat.host.cannotGenerateClient') })
    }
  }

  function send(text: string) {
    say(text, store.getState().quote)
    nobody()
  }
  return {
    async begin() {},
    send,
    ask: nobody,
    applyPatch: nobody,
    revertDiff: nobody,
    pause() {
      stop('request')
      store.setState({ queued: null, status: i18n.t('aiChat.status.paused') })
    },
    editMessage(id, text) {
      if (!isUser(id)) return
      removeFrom(id)
      send(text)
    },
    deleteMessage: (id) => removeFrom(id, !isUser(id)),
    startOver() {
      if (isRunning(store.getState(), 'request')) return
      conversation.clear()
      stage.setState({ diffView: null, revertHint: '' })
    },
    act(event) {
      switch (event.type) {
        case 'official-link':
          return void openExternal(event.card.url)
        case 'operation-list':
          return openRef(event.action)
        case 'client-code':
          return void writeClientCode(event)
        case 'action':
          return 'route' in event.action ? goTo(event.action.route) : nobody()
        default:
          nobody()
      }
    },
    openRef,
    doMessageAction: (id) => Object.hasOwn(messageActions, id) && messageActions[id]!(),
  }
}
