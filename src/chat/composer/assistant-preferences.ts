import { create } from 'zustand'
import { normalizeReplyLanguage, resolveReplyLanguage } from '../../ai/reply-languages'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

/** What happens to a message that is sent while the assistant works: it waits, or the work stops. */
export type SendMode = 'queue' | 'interrupt'

export interface AssistantPreferences {
  /** One of the reply languages. */
  language: string
  sendMode: SendMode
  setLanguage: (language: string) => void
  setSendMode: (mode: SendMode) => void
}

const languageKey = 'korrindal_ai_language'
const sendModeKey = 'korrindal_ai_sendmode'

export const useAssistantPreferences = create<AssistantPreferences>()((set) => ({
  language: normalizeReplyLanguage(forgivingStorage.getItem(languageKey)),
  sendMode: forgivingStorage.getItem(sendModeKey) === 'queue' ? 'queue' : 'interrupt',
  setLanguage(value) {
    const language = normalizeReplyLanguage(value)
    set({ language })
    forgivingStorage.setItem(languageKey, language)
  },
  setSendMode(sendMode) {
    set({ sendMode })
    forgivingStorage.setItem(sendModeKey, sendMode)
  },
}))

/** In which language the assistant answers now, never "auto". */
export const replyLanguage = (): string => resolveReplyLanguage(useAssistantPreferences.getState().language)
