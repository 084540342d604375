/*
 * Turns work on stored chat sessions into typed requests over the line. Readers can fetch the
 * whole map, one session by id, or only the titles; writers hand over the whole map or just what
 * was added, changed and removed. The hook for quitting is not a request: the caller passes it in.
 */
import type { Answer, TextMap } from '../answers'
import { type Ask, field, operationsOver, same } from '../invoker'
import type { Line } from '../line'
import type { BeforeQuit } from '../quit'

export interface ChatSessionsRequests {
  'chat-sessions:read': () => Answer<{ sessions: Record<string, unknown> }>
  'chat-sessions:write': (ask: { sessions: Record<string, unknown> }) => Answer
  'chat-sessions:read-session': (ask: { id: string }) => Answer<{ session: unknown }>
  'chat-sessions:titles': () => Answer<{ titles: TextMap }>
  'chat-sessions:patch': (ask: { upserts: Record<string, unknown>; removed: string[] }) => Answer
}

export interface ChatSessionsEvents {
  /** Asks a window to write what is pending; it answers with "chat-sessions:flushed" and the same token. */
  'chat-sessions:prepare-quit': { token: string }
}

/**
 * `onBeforeQuit` is handed back untouched, so nothing here listens for
 * "chat-sessions:prepare-quit"; the builder of this API must supply a hook that does.
 */
export function chatSessionsApi(line: Line, onBeforeQuit: (callback: BeforeQuit) => () => void) {
  const { invoker } = operationsOver<ChatSessionsRequests>(line)
  return {
    read: invoker('chat-sessions:read'),
    write: invoker('chat-sessions:write', field('sessions')<Record<string, unknown>>),
    readSession: invoker('chat-sessions:read-session', field('id')<string>),
    titles: invoker('chat-sessions:titles'),
    patch: invoker('chat-sessions:patch', same<Ask<ChatSessionsRequests, 'chat-sessions:patch'>>),
    onBeforeQuit,
  }
}
