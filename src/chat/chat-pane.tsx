import { Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { ChatEndpoint } from './chat-endpoints'
import './chat-pane.css'
import type { ChatMessage, WorkingTask } from './model/chat-session'
import type { PlanProgress } from './plan-progress'

export interface AiChatProps {
  /** Begins the header: the sidebar's button and the title. */
  headerLeading: ReactNode
  /** The stored conversation is still being read. */
  initializing: boolean
  messages: ChatMessage[]
  /** What a message can refer to. */
  endpoints: ChatEndpoint[]
  progress: PlanProgress
}

export interface ChatPaneProps {
  aiChat: AiChatProps
  task?: WorkingTask
  onClearTask: () => void
  /** Fills the column until the conversation is shown. */
  children: ReactNode
}

/** The column of the assistant. */
export function ChatPane({ aiChat, children }: ChatPaneProps) {
  const { t } = useTranslation()
  return (
    <section className="kr-chat-pane">
      <header>{aiChat.headerLeading}</header>
      <div>{children}</div>
      <footer>
        <Sparkles aria-hidden="true" />
        {t('workspace.standIn.assistant')}
      </footer>
    </section>
  )
}
