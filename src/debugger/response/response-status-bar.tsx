import type { ReactNode } from 'react'

/** How a run stands, in a few words. */
export interface ResponseStatus {
  /** Of `RunState`, in English: it gives the colour where there is no status code. */
  state?: string
  /** "200 OK", or the state in the user's language. */
  statusText: string
  timeText?: string
  sizeText?: string
}

export interface ResponseStatusBarProps extends ResponseStatus {
  /** Of the button that opens the details. */
  icon?: ReactNode
}

export function ResponseStatusBar({ statusText }: ResponseStatusBarProps) {
  return <span>{statusText}</span>
}
