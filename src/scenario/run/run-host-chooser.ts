import { create } from 'zustand'

export interface RunHost {
  id: string
  name: string
  url: string
}

export interface RunHostRequest {
  options: RunHost[]
  initialUrl: string
  /** A mock server of this document can take the place of one that isn't there. */
  documentId?: string
  /** Some steps call programs of this machine, wherever the others go. */
  hasLocalSteps?: boolean
  resolve: (url: string | null) => void
}

export interface RunHostChooser {
  /** The question that waits for its answer. */
  request: RunHostRequest | null
  /** Asks where a scenario is to run; null when the user dismisses the question or another one takes its place. */
  choose: (request: Omit<RunHostRequest, 'resolve'>) => Promise<string | null>
  finish: (url: string | null) => void
}

export const useRunHostChooser = create<RunHostChooser>()((set, get) => ({
  request: null,
  choose(request) {
    get().finish(null)
    return new Promise((resolve) => set({ request: { ...request, resolve } }))
  },
  finish(url) {
    const { request } = get()
    set({ request: null })
    request?.resolve(url)
  },
}))
