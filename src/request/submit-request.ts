import { createContext } from 'react'

/** Sends the request that the editors below are about; absent where they only describe one. */
export const SubmitRequest = createContext<(() => void) | undefined>(undefined)

/** How it went when the request was last sent. */
export interface LastRun {
  /** 0 for never. */
  sentAt: number
  /** It did not leave because of a mistake that its server could answer: sends it with that. */
  sendAsItIs?: (() => void) | undefined
}
export const LastRunContext = createContext<LastRun>({ sentAt: 0 })

/** It did not leave then: a parameter has no value. On its own, since all editors would hear of each run. */
export const LacksValueContext = createContext(false)
