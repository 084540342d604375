import { createContext, type ReactNode, useCallback, useContext } from 'react'

/** From the viewer's English texts to those that are shown. */
export type ViewerMessages = Record<string, string | null | undefined>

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
export function useText(): (english: string) => string {
  const messages = useMessages()
  return useCallback((english) => messages[english] ?? english, [messages])
}
