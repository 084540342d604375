import { create } from 'zustand'
import type { EnvironmentProfile } from '../../request/model/variables'

export interface ImportNotice {
  kind: 'success' | 'error'
  text: string
  /** What went wrong, a sentence for each file. */
  problems?: string[]
  /** What the new documents can't hold, a sentence each. */
  warnings?: string[]
  /** What their owner should know before handing on the file. */
  advice?: string
  /** New ones, to be chosen here. */
  environments?: EnvironmentProfile[]
}

interface ImportNoticeStore {
  notice: ImportNotice | null
  /** An import is under way. */
  busy: boolean
  report: (notice: ImportNotice) => void
  setBusy: (busy: boolean) => void
  clear: () => void
}

/** What the workspace says about the last import. */
export const useImportNoticeStore = create<ImportNoticeStore>()((set) => ({
  notice: null,
  busy: false,
  report: (notice) => set({ notice }),
  setBusy: (busy) => set({ busy }),
  clear: () => set({ notice: null }),
}))
