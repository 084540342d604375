import { create } from 'zustand'

/** The assistant's conversation panel, and at most one prompt that another screen asks it to send. */
export interface TroubleshootStore {
  open: boolean
  prompt: string | null
  promptNonce: number
  /** The user has chosen a conversation, and is about to write. */
  awaitsMessage: boolean
  setOpen: (open: boolean) => void
  toggle: () => void
  requestTroubleshoot: (prompt: string) => void
  /** Clears the prompt unless a newer one has come. */
  consumePrompt: (nonce: number) => void
}

let lastNonce = 0

export const useTroubleshootStore = create<TroubleshootStore>()((set, get) => ({
  open: true,
  prompt: null,
  promptNonce: 0,
  awaitsMessage: false,
  setOpen: (open) => set({ open }),
  toggle: () => set({ open: !get().open }),
  requestTroubleshoot: (prompt) => set({ open: true, prompt, promptNonce: ++lastNonce }),
  consumePrompt: (nonce) => get().promptNonce === nonce && set({ prompt: null }),
}))
