import { MessagesSquare } from 'lucide-react'
import type { ReactNode } from 'react'
import { ToolStandIn } from '../tools/tool-stand-in'
import './chat-pane.css'

export interface ChatPaneProps {
  aiChat: {
    /** Begins the header: the sidebar's button and the title. */
    headerLeading: ReactNode
  }
}

/** The conversation with the assistant. */
export function ChatPane({ aiChat }: ChatPaneProps) {
  return (
    <div className="kr-chat-pane">
      <header>{aiChat.headerLeading}</header>
      <ToolStandIn name="assistant" icon={<MessagesSquare />} />
    </div>
  )
}
