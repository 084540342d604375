import type { ChatMessage } from '../model/chat-session'

export interface MessageGroup {
  key: string
  role: ChatMessage['role']
  messages: ChatMessage[]
}

/** What one side said without a break belongs together; each word of the system stands alone. */
export function groupMessages(messages: readonly ChatMessage[]): MessageGroup[] {
  const groups: MessageGroup[] = []
  for (const message of messages) {
    const { id, role } = message
    const last = groups.at(-1)
    if (role === 'system') groups.push({ key: id, role, messages: [message] })
    else if (last?.role === role) last.messages.push(message)
    else groups.push({ key: `group-${id}`, role, messages: [message] })
  }
  return groups
}
