import { createContext } from 'react'

/** Sends the request that the editors below are about; absent where they only describe one. */
export const SubmitRequest = createContext<(() => void) | undefined>(undefined)

/** When the request was last sent; 0 for never. */
export const SentAt = createContext(0)
