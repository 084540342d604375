/*
 * Keeps the open connections of the pages, by session id, and serves opening, sending, finishing,
 * closing and asking for the events so far. An entry exists from the moment that opening begins,
 * but has a `live` session only once the connection stands; sending and finishing fail before
 * that. One abort signal per entry ends everything that belongs to it: the opening, the
 * connection, the log and its place in the map.
 */
import { onAbort, unlessAborted } from '../abort-signals'
import type { Host } from '../host'
import { CredentialGuard } from '../network/credential-guard'
import { failureOf } from '../network/failure-text'
import { stopRequest } from '../network/running-requests'
import { routed } from '../settings/stored-transport'
import { openSession } from './open-session'
import { leavingWith } from './opening'
import { RpcRefusal, type Session, UnfitMessage } from './session'
import { SessionLog } from './session-log'

/** The page waits two minutes for an opened session; what it would take for a failure must not go on. */
const longestOpening = 110_000

interface Entry {
  log: SessionLog
  /** Fails for a message that would take a credential where it doesn't belong. */
  letPass(text?: string): Promise<void>
  close(): void
  /** Absent while it opens. */
  live?: Session
}

/** Connections that the page keeps open to debug what speaks over them. */
export function serveSessions(host: Host): void {
  const sessions = new Map<string, Entry>()

  host.handle('session:open', async (options, caller) => {
    const { sessionId, timeoutMs, maxEvents, home } = options
    const leaving = leavingWith(options)
    const closing = new AbortController()
    // Closing, a timeout, a failed opening and a window that has gone all end the session by this
    // one signal.
    const closed = AbortSignal.any([closing.signal, caller.gone])
    const guard = new CredentialGuard(home, (wish) => host.askForCredentials(caller, wish))
    const entry: Entry = {
      // Address and headers are fixed at the opening; later messages are judged by the same guard,
      // together with where they go.
      letPass: (text) => guard.letPass({ ...leaving, text }),
      log: new SessionLog(sessionId, (event) => caller.send('session:event', event), closed, maxEvents),
      close: () => closing.abort(new Error('The session was closed.')),
    }
    // The old entry has to go before the new one is set: its removal goes by the id, and if it ran
    // later it would take out the new entry.
    sessions.get(sessionId)?.close()
    sessions.set(sessionId, entry)
    onAbort(closed, () => sessions.delete(sessionId))
    let patience: NodeJS.Timeout | undefined
    try {
      // Whoever is asked may think about it.
      await unlessAborted(closed, entry.letPass())
      // The time runs from here, after any question to the user, and covers looking up the
      // settings as well as connecting.
      patience = setTimeout(
        () => closing.abort(new Error('The connection timed out (ETIMEDOUT).')),
        Math.min(timeoutMs || longestOpening, longestOpening),
      )
      const order = await routed(options, host.folder)
      entry.live = await unlessAborted(closed, openSession(order, entry.log, closed, host.folder))
      return {
        success: true,
        sessionId,
        methodKind: entry.live.methodKind,
        events: entry.log.events(),
      }
    } catch (error) {
      // Takes the entry out of the map and stops what the opening had begun. The log then drops
      // further events.
      closing.abort()
      return failureOf(error)
    } finally {
      // Left running, the timer would later close a session that had opened in time.
      clearTimeout(patience)
    }
  })

  host.handle('session:close', ({ sessionId }) => {
    sessions.get(sessionId)?.close()
    stopRequest(sessionId)
    return { success: true }
  })

  host.handle('session:get-state', ({ sessionId }) => ({
    success: true,
    events: sessions.get(sessionId)?.log.events() ?? [],
  }))

  /** A live session, or the failure that says there is none. */
  const live = (sessionId: string): Session => {
    // An unknown id and a session that is still opening look the same here.
    const session = sessions.get(sessionId)?.live
    if (!session) throw new Error('There is no such connection. Connect first.')
    return session
  }

  host.handle('session:send', async ({ sessionId, message }) => {
    try {
      const session = live(sessionId)
      // The guard comes before the sending, so a message that it holds back never reaches the
      // session. Text is judged as it is, anything else as JSON.
      await sessions.get(sessionId)?.letPass(typeof message === 'string' ? message : JSON.stringify(message))
      return { success: true, result: await session.send(message) }
    } catch (error) {
      if (error instanceof UnfitMessage) {
        return { success: false, code: 'INVALID_MESSAGE', error: error.message }
      }
      // A refusal is the server's own answer, and the page gets its code. Other errors are told as
      // failures of the connection.
      if (!(error instanceof RpcRefusal)) return failureOf(error)
      const { code, message } = error
      return { success: false, code: 'MCP_RPC_ERROR', error: message, details: { code, message } }
    }
  })

  host.handle('session:finish', async ({ sessionId }) => {
    // The log is held on to from the start, because the entry may leave the map while the call
    // ends.
    const { log } = sessions.get(sessionId) ?? {}
    // The number that the next event will get. After two sent messages, 0 and 1, it is 2, and the
    // answer holds the events from 2 on.
    const since = log?.next
    const events = () => log?.events(since) ?? []
    try {
      const session = live(sessionId)
      if (!session.finish) throw new Error('This connection has no stream to finish.')
      await session.finish()
      return { success: true, events: events() }
    } catch (error) {
      return { ...failureOf(error), events: events() }
    }
  })
}
