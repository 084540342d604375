import { Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import './chat-pane.css'

export interface ChatPaneProps {
  /** Begins the header: the sidebar's button and the title. */
  headerLeading: ReactNode
  /** Fills the column until the conversation is shown. */
  children: ReactNode
}

/** The column of the assistant. */
export function ChatPane({ headerLeading, children }: ChatPaneProps) {
  const { t } = useTranslation()
  return (
    <section className="kr-chat-pane">
      <header>{headerLeading}</header>
      <div>{children}</div>
      <footer>
        <Sparkles aria-hidden="true" />
        {t('workspace.standIn.assistant')}
      </footer>
    </section>
  )
}
