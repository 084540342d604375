/*
 * Connects the chat-sessions requests of a host to one shared ConversationFiles in its folder.
 * Requests that read go through answering, those that change something through answeringWrite,
 * each with the message for its kind of failure.
 */
import { answering, answeringWrite } from '../answering'
import type { Host } from '../host'
import { ConversationFiles } from './conversation-files'

/** The assistant's conversations, given back as the page handed them over. */
export function serveConversations(host: Host): ConversationFiles {
  const files = new ConversationFiles(host.folder)
  const unread = 'Chat history could not be read.'
  const unsaved = 'Chat history could not be saved.'

  host.handle('chat-sessions:titles', () => answering(async () => ({ titles: await files.titles() }), unread))
  host.handle('chat-sessions:read', () =>
    answering(async () => ({ sessions: await files.readAll() }), unread),
  )
  host.handle('chat-sessions:read-session', ({ id }) =>
    answering(async () => ({ session: await files.read(id) }), unread),
  )
  host.handle('chat-sessions:patch', (changes) => answeringWrite(() => files.change(changes), unsaved))
  host.handle('chat-sessions:write', ({ sessions }) =>
    answeringWrite(() => files.replaceAll(sessions), unsaved),
  )
  // Handed out so that the caller can work on the same object as the handlers, instead of a second
  // one beside it.
  return files
}
