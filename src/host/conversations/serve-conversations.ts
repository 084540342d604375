import { errorText } from '../../base/error-text'
import type { Host } from '../host'
import { ConversationFiles } from './conversation-files'

/** The assistant's conversations, given back as the page handed them over. */
export function serveConversations(host: Host): void {
  const files = new ConversationFiles(host.folder)
  const answer = async <Fields>(problem: string, work: () => Promise<Fields>) => {
    try {
      return { success: true as const, ...(await work()) }
    } catch (error) {
      return { success: false as const, error: `${problem} ${errorText(error)}` }
    }
  }
  const unread = 'Chat history could not be read.'
  const unsaved = 'Chat history could not be saved.'

  host.handle('chat-sessions:titles', () => answer(unread, async () => ({ titles: await files.titles() })))
  host.handle('chat-sessions:read', () => answer(unread, async () => ({ sessions: await files.readAll() })))
  host.handle('chat-sessions:read-session', ({ id }) =>
    answer(unread, async () => ({ session: await files.read(id) })),
  )
  host.handle('chat-sessions:patch', (changes) => answer(unsaved, () => files.change(changes)))
  host.handle('chat-sessions:write', ({ sessions }) => answer(unsaved, () => files.replaceAll(sessions)))
}
