import { create } from 'zustand'

export interface RunHost {
  id: string
  name: string
  url: string
}

export interface RunHostRequest {
  options: RunHost[]
  initialUrl: string
  resolve: (url: string | null) => void
}

export interface RunHostChooser {
  /** The question that waits for its answer. */
  request: RunHostRequest | null
  /** Asks where a scenario is to run; null when the user dismisses the question or another one takes its place. */
  choose: (options: RunHost[], initialUrl: string) => Promise<string | null>
  finish: (url: string | null) => void
}

export const useRunHostChooser = create<RunHostChooser>()((set, get) => ({
  request: null,
  choose(options, initialUrl) {
    get().finish(null)
    return new Promise((resolve) => set({ request: { options, initialUrl, resolve } }))
  },
  finish(url) {
    const { request } = get()
    set({ request: null })
    request?.resolve(url)
  },
}))
