import { create } from 'zustand'

export type CiProvider = 'github' | 'gitlab' | 'jenkins'

/** The guide to continuous integration; the workspace page shows it while it is open. */
export interface CiGuideStore {
  open: boolean
  /** The one shown last. */
  provider: CiProvider
  openGuide: (provider?: CiProvider) => void
  setProvider: (provider: CiProvider) => void
  close: () => void
}

export const useCiGuideStore = create<CiGuideStore>()((set) => ({
  open: false,
  provider: 'github',
  openGuide: (provider) => set({ open: true, ...(provider && { provider }) }),
  setProvider: (provider) => set({ provider }),
  close: () => set({ open: false }),
}))
