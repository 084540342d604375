/*
 * Passes the viewer's replacement texts down the React tree through a context, so that any
 * component below can look them up; without a provider the set is empty.
 */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { type Translate, translatorOf, type ViewerMessages } from './model/viewer-messages'

const Messages = createContext<ViewerMessages>({})

export function SpecleafLocalization({
  messages = {},
  children,
}: {
  messages?: ViewerMessages
  children: ReactNode
}) {
  return <Messages value={messages}>{children}</Messages>
}

export const useMessages = (): ViewerMessages => useContext(Messages)

/** Looks up one of the viewer's English texts. */
export function useText(): Translate {
  const messages = useMessages()
  // Memoized on the identity of the messages object, not on its content.
  return useMemo(() => translatorOf(messages), [messages])
}
