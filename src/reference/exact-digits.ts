import { createContext, useContext } from 'react'

/** Gives numbers in a text the digits that the document has for them: JavaScript can't hold 9223372036854775807. */
export const ExactDigits = createContext((text: string): string => text)

export const useExactDigits = () => useContext(ExactDigits)
