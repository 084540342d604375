import { create } from 'zustand'
import { errorText } from '../base/error-text'
import { granted } from '../bridge/answers'
import { i18n } from '../locales/i18n'

export interface QualityStore {
  /** The last failure; empty when there was none. */
  error: string
  /** Lets the user choose a project, or takes the one at `path`. True when there is a project to review. */
  choose: (path?: string) => Promise<boolean>
}

export const useQualityStore = create<QualityStore>()((set) => ({
  error: '',
  async choose(path) {
    set({ error: '' })
    try {
      const answer = await window.qualityApi?.choose(path)
      if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
      return !granted(answer).canceled
    } catch (error) {
      set({ error: errorText(error) })
      return false
    }
  },
}))
