import type { Conversation } from '../chat/conversation/conversation'
import type { ChatSession } from '../chat/model/chat-session'
import { i18n } from '../locales/i18n'
import { showErrorToast } from '../ui-kit/app-toaster'
import type { Stage } from './stage'

/** What can be asked of the assistant about one conversation. */
export interface Assistant {
  /** Begins a conversation, or takes up a stored one. */
  begin: (stored: ChatSession | null) => Promise<void>
  /** Sends a message now, after the running request or instead of it, as the user prefers. */
  send: (text: string) => void
  applyPatch: (cardId: string) => void
  /** Takes back the change that the stage shows. */
  revertDiff: () => void
}

/** Holds the place of the assistant: it does nothing on its own, and says so when it is asked. */
export function createAssistant(_conversation: Conversation, _stage: Stage): Assistant {
  const nobody = () => showErrorToast(i18n.t('workspace.standIn.assistant'), undefined, 'assistant')
  return { async begin() {}, send: nobody, applyPatch: nobody, revertDiff: nobody }
}
