import { createContext, type ReactNode } from 'react'

/** What a protocol offers below the editor of a message, such as sending it. */
export const MessageActionsContext = createContext<ReactNode>(null)
