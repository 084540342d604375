import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import type { ChatActions } from '../conversation/chat-actions'
import type { Conversation } from '../conversation/conversation'
import type { ConversationState } from '../conversation/conversation-state'

export interface Chat extends Conversation, ChatActions {}

/** Brings the next message into view, wherever the reader is by now. */
export const FollowNext = createContext(() => {})

/** The conversation that a column shows: the same object for as long as it does. */
export const ChatContext = createContext<Chat | null>(null)

/** Whether the assistant is too busy to take anything on from a card. */
export const CardsDisabled = createContext(false)

export const useChat = (): Chat => useContext(ChatContext)!

export const useChatState = <Value>(select: (state: ConversationState) => Value): Value =>
  useStore(useChat().store, select)
