import { errorText } from '../../base/error-text'
import { conversationTitle } from '../../bridge/conversation-title'
import { onFarewell } from '../../platform/last-writes'
import { reportPersistenceError, writeReporter } from '../../platform/persistence-error'
import { type ChatSession, holdsDocuments, readSession, trimSession } from '../model/chat-session'
import { type ChatHistory, openChatHistory } from './chat-history'
import { learnTitles } from './conversation-titles'

/** What is said goes out at once, and what follows closely in one go: a crash costs no more than with typed text. */
const paceMs = 250
/** Until a write that failed is tried again. */
const retryMs = 10_000
const mostSessions = 20
const mostBytes = 16 * 1024 * 1024

/** The conversations of a window: the ones used last in memory, and all of them in the history. */
export function createChatSessions(history: ChatHistory) {
  /** The one used last comes last. */
  const sessions = new Map<string, ChatSession>()
  const reads = new Map<string, Promise<ChatSession | null>>()
  /** What the user has been told of. */
  const unreadable = new Set<string>()
  /** What the history does not hold yet; null for a conversation that is to go. */
  const pending = new Map<string, ChatSession | null>()
  let writing: Promise<void> = Promise.resolve()
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastWrite = Number.NEGATIVE_INFINITY
  const reportWritten = writeReporter()

  function keep(id: string, session: ChatSession) {
    sessions.delete(id)
    sessions.set(id, session)
    learnTitles({ [id]: conversationTitle(session) })
  }

  function forgetOldest() {
    let bytes = [...sessions.values()].reduce((sum, session) => sum + sizeOf(session), 0)
    for (const id of [...sessions.keys()].slice(0, -1)) {
      if (sessions.size <= mostSessions && bytes <= mostBytes) return
      if (pending.has(id)) continue
      bytes -= sizeOf(sessions.get(id)!)
      sessions.delete(id)
    }
  }

  function change(id: string, session: ChatSession | null) {
    pending.set(id, session)
    reads.delete(id)
    writeIn(Math.max(0, lastWrite + paceMs - performance.now()))
  }

  function writeIn(pause: number) {
    timer ??= setTimeout(async () => {
      try {
        await flushChatSessions()
      } catch {
        writeIn(retryMs)
      }
    }, pause)
  }

  async function write() {
    if (pending.size === 0) return
    const changes = new Map(pending)
    const upserts: Record<string, ChatSession> = {}
    const removed: string[] = []
    for (const [id, session] of changes) {
      if (session) upserts[id] = session
      else removed.push(id)
    }
    try {
      await history.write(upserts, removed)
    } catch (error) {
      console.error('[chat] history:', error)
      reportWritten(false, errorText(error))
      throw error
    } finally {
      lastWrite = performance.now()
    }
    reportWritten(true)
    for (const [id, session] of changes) {
      // Unless it has changed again on the way.
      if (pending.get(id) === session) pending.delete(id)
    }
    forgetOldest()
  }

  /** The conversation if it is in memory; it then stays there longest. */
  function getCachedChatSession(id: string): ChatSession | null {
    const session = sessions.get(id)
    if (!session) return null
    sessions.delete(id)
    sessions.set(id, session)
    return session
  }

  /**
   * Null for a conversation that was never stored. Rejects when it can't be read: nothing may be stored for it then, or
   * it would be lost.
   */
  function ensureChatSession(id: string): Promise<ChatSession | null> {
    const known = getCachedChatSession(id)
    if (known || pending.has(id)) return Promise.resolve(known)
    return reads.get(id) ?? readStored(id)
  }

  function readStored(id: string) {
    const read: Promise<ChatSession | null> = history
      .read(id)
      .then((stored) => {
        // Written or deleted meanwhile.
        if (reads.get(id) !== read) return getCachedChatSession(id)
        if (stored === null || stored === undefined) return null
        const session = readSession(stored)
        keep(id, session)
        if (holdsDocuments(stored)) change(id, session)
        forgetOldest()
        return session
      })
      .finally(() => reads.get(id) === read && reads.delete(id))
    reads.set(id, read)
    read.then(
      () => unreadable.delete(id),
      (error) => {
        if (unreadable.has(id)) return
        unreadable.add(id)
        console.error('[chat] history:', error)
        reportPersistenceError(errorText(error))
      },
    )
    return read
  }

  function storeChatSession(id: string, session: Omit<ChatSession, 'updatedAt'>) {
    const stored = trimSession({ ...session, updatedAt: Date.now() })
    change(id, stored)
    keep(id, stored)
  }

  function deleteChatSession(id: string) {
    sessions.delete(id)
    change(id, null)
    learnTitles({ [id]: '' })
  }

  /** Writes what waits to be written. What fails goes out with the next flush. */
  function flushChatSessions(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const written = writing.then(write)
    writing = written.catch(() => {})
    return written
  }

  /** Before the application goes; also what changes while it writes. */
  async function finishChatSessions() {
    for (let round = 0; pending.size > 0 && round < 5; round++) await flushChatSessions()
  }

  return {
    getCachedChatSession,
    ensureChatSession,
    storeChatSession,
    deleteChatSession,
    flushChatSessions,
    finishChatSessions,
  }
}

const sizes = new WeakMap<ChatSession, number>()

/** Weighed once and not with every change: a conversation may hold whole documents. */
function sizeOf(session: ChatSession): number {
  const size = sizes.get(session) ?? weigh(session)
  sizes.set(session, size)
  return size
}

/** About how much memory plain data takes. */
function weigh(value: unknown): number {
  if (typeof value === 'string') return value.length * 2
  if (typeof value !== 'object' || value === null) return 8
  return Object.entries(value).reduce((sum, [key, entry]) => sum + key.length * 2 + weigh(entry), 32)
}

const chatSessions = createChatSessions(openChatHistory())
export const { getCachedChatSession, ensureChatSession, storeChatSession, deleteChatSession } = chatSessions

onFarewell(chatSessions.finishChatSessions)
