import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { newId } from '../base/id'
import { ensureChatSession, getCachedChatSession, storeChatSession } from './chat-sessions'
import type {
  ChatCard,
  ChatMessage,
  ChatSession,
  ConversationMemory,
  WorkingTask,
} from './model/chat-session'

export interface ChatSessionOptions {
  conversationId: string
  /** What a new conversation begins with. */
  initialMessages: () => ChatMessage[]
  /** What is stored of the document with each change of the conversation. */
  describeDocument: () => Pick<ChatSession, 'specVersion' | 'specFingerprint' | 'revisions'>
  /** Called once with the stored conversation, or with null for a new one; the user can write when it has settled. */
  onRestore: (session: ChatSession | null) => unknown
}

/** The conversation on the screen. It belongs to one id for life. */
export function useChatSession(options: ChatSessionOptions) {
  const { conversationId, describeDocument } = options
  const [first] = useState(() => {
    const cached = getCachedChatSession(conversationId)
    const {
      messages = options.initialMessages(),
      memory = { summary: '', turns: [] },
      workingTask,
    } = cached ?? {}
    return { messages, memory, workingTask }
  })
  const [chatMessages, setChatMessages] = useState(first.messages)
  const [workingTask, setWorkingTask] = useState<WorkingTask | undefined>(first.workingTask)
  /** Changed in place by the assistant; goes out with the next message. */
  const memoryRef = useRef<ConversationMemory>(first.memory)
  const [state, setState] = useState<'restoring' | 'ready' | 'unreadable'>('restoring')

  const restore = useEffectEvent(async (isGone: () => boolean) => {
    const stored = await ensureChatSession(conversationId)
    if (isGone()) return
    // Somebody has said something: a greeting alone is no conversation.
    const session = stored?.messages.some(({ role }) => role === 'user') ? stored : null
    if (session) {
      setChatMessages(session.messages)
      setWorkingTask(session.workingTask)
      memoryRef.current = session.memory
    }
    await options.onRestore(session)
    if (!isGone()) setState('ready')
  })
  useEffect(() => {
    let isGone = false
    restore(() => isGone).catch(() => !isGone && setState('unreadable'))
    return () => {
      isGone = true
    }
  }, [])

  const seen = useRef({ chatMessages, workingTask })
  const store = useEffectEvent(() => {
    const memory = memoryRef.current
    storeChatSession(conversationId, { messages: chatMessages, memory, workingTask, ...describeDocument() })
  })
  useEffect(() => {
    const before = seen.current
    seen.current = { chatMessages, workingTask }
    const isChanged = before.chatMessages !== chatMessages || before.workingTask !== workingTask
    // What can't be read is not replaced either.
    if (isChanged && state === 'ready') store()
  }, [chatMessages, workingTask, state])

  const [actions] = useState(() => ({
    appendAssistantCard(content: string, cards: ChatCard[], messageActions?: ChatMessage['actions']) {
      const message = { id: newId(), role: 'assistant' as const, content, cards, timestamp: Date.now() }
      setChatMessages((messages) => [
        ...messages,
        messageActions ? { ...message, actions: messageActions } : message,
      ])
    },
    replaceCard(cardId: string, card: ChatCard) {
      setChatMessages((messages) =>
        messages.map((message) =>
          message.cards?.some((old) => old.cardId === cardId)
            ? { ...message, cards: message.cards.map((old) => (old.cardId === cardId ? card : old)) }
            : message,
        ),
      )
    },
  }))

  return {
    ...actions,
    chatMessages,
    setChatMessages,
    memoryRef,
    workingTask,
    setWorkingTask,
    initializing: state === 'restoring',
  }
}

export type ChatSessionState = ReturnType<typeof useChatSession>
