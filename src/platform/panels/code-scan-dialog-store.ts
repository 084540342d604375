import { create } from 'zustand'

export interface CodeScanDialogOpenStore {
  open: boolean
  setOpen: (open: boolean) => void
}

/** Opens the code scan from any screen; the workspace page shows it. */
export const useCodeScanDialogOpenStore = create<CodeScanDialogOpenStore>()((set) => ({
  open: false,
  setOpen: (open) => set({ open }),
}))
