import { useEffect, useState } from 'react'
import type { ChatMessage } from '../model/chat-session'
import { useChat } from './chat-context'

/** Reads a new answer out to whoever can't see it, once: what changes in it later is no news. */
export function NewReply() {
  const { store } = useChat()
  const [text, setText] = useState('')
  useEffect(
    () =>
      store.subscribe((state, before) => {
        const newest = state.messages.at(-1)
        const isNew = newest?.role === 'assistant' && !before.messages.some(({ id }) => id === newest.id)
        if (isNew && before.history !== 'reading') setText(spoken(newest))
      }),
    [store],
  )
  return (
    <p role="status" className="kr-chat-spoken">
      {text}
    </p>
  )
}

const spoken = ({ content, cards = [] }: ChatMessage) =>
  [content, ...cards.map(titleOf)].filter(Boolean).join('\n')

/** Several types have one, under a name of their own. */
type Titled = { type: string } & { [name in 'summary' | 'question' | 'title' | 'greeting']?: unknown }

const titleOf = ({ summary, question, title, greeting }: Titled) =>
  [summary, question, title, greeting].find((text) => typeof text === 'string') as string | undefined
