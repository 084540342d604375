import type { SessionOpenOptions } from '../../bridge/services/session'
import { onAbort, unlessAborted } from '../abort-signals'
import type { Host } from '../host'
import { failureText } from '../protocol/http/failure-text'
import { stopRequest } from '../protocol/running-requests'
import { RpcRefusal, type Session } from './session'
import { SessionLog } from './session-log'

/** The page waits two minutes for an opened session; what it would take for a failure must not go on. */
const longestOpening = 110_000

interface Entry {
  log: SessionLog
  close(): void
  /** Absent while it opens. */
  live?: Session
}

/** Connections that the page keeps open to debug what speaks over them. */
export function serveSessions(host: Host): void {
  const sessions = new Map<string, Entry>()

  host.handle('session:open', async (options, caller) => {
    const { sessionId, timeoutMs, maxEvents } = options
    const closing = new AbortController()
    const closed = AbortSignal.any([closing.signal, caller.gone])
    const entry: Entry = {
      log: new SessionLog(sessionId, caller, closed, maxEvents),
      close: () => closing.abort(new Error('The session was closed.')),
    }
    sessions.set(sessionId, entry)
    onAbort(closed, () => sessions.delete(sessionId))
    const patience = setTimeout(
      () => closing.abort(new Error('The connection timed out (ETIMEDOUT).')),
      Math.min(timeoutMs || longestOpening, longestOpening),
    )
    try {
      entry.live = await unlessAborted(closed, open(options, entry.log, closed, host.folder))
      return {
        success: true,
        sessionId,
        methodKind: entry.live.methodKind,
        events: entry.log.events(),
      }
    } catch (error) {
      closing.abort()
      return { success: false, error: failureText(error) }
    } finally {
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
    const session = sessions.get(sessionId)?.live
    if (!session) throw new Error('There is no such connection. Connect first.')
    return session
  }

  /** Sends a message; MCP answers with the server's result. */
  const send = async (sessionId: string, message: unknown) => {
    try {
      return { success: true as const, result: await live(sessionId).send(message) }
    } catch (error) {
      if (!(error instanceof RpcRefusal)) return { success: false as const, error: failureText(error) }
      const { code, message } = error
      return { success: false as const, code: 'MCP_RPC_ERROR', error: message, details: { code, message } }
    }
  }

  host.handle('session:send', ({ sessionId, message }) => send(sessionId, message))

  host.handle('session:finish', async ({ sessionId }) => {
    const { log } = sessions.get(sessionId) ?? {}
    const since = log?.next
    const events = () => log?.events(since) ?? []
    try {
      const session = live(sessionId)
      if (!session.finish) throw new Error('This connection has no stream to finish.')
      await session.finish()
      return { success: true, events: events() }
    } catch (error) {
      return { success: false, error: failureText(error), events: events() }
    }
  })

  const call = (sessionId: string, method: string, params: unknown) => send(sessionId, { method, params })
  host.handle('session:mcp:list-tools', ({ sessionId, ...params }) => call(sessionId, 'tools/list', params))
  host.handle('session:mcp:list-prompts', ({ sessionId, ...params }) =>
    call(sessionId, 'prompts/list', params),
  )
  host.handle('session:mcp:list-resources', ({ sessionId, ...params }) =>
    call(sessionId, 'resources/list', params),
  )
  host.handle('session:mcp:ping', ({ sessionId, ...params }) => call(sessionId, 'ping', params))
  host.handle('session:mcp:call-tool', ({ sessionId, args, ...params }) =>
    call(sessionId, 'tools/call', { ...params, arguments: args }),
  )
  host.handle('session:mcp:get-prompt', ({ sessionId, args, ...params }) =>
    call(sessionId, 'prompts/get', { ...params, arguments: args }),
  )
  host.handle('session:mcp:read-resource', ({ sessionId, ...params }) =>
    call(sessionId, 'resources/read', params),
  )
  host.handle('session:mcp:request', ({ sessionId, method, params }) => call(sessionId, method, params))
  host.handle('session:mcp:notify', ({ sessionId, method, params }) => call(sessionId, method, params))
}

/** Loads a protocol's client when it is first used. */
async function open(
  options: SessionOpenOptions,
  log: SessionLog,
  closed: AbortSignal,
  folder: string,
): Promise<Session> {
  switch (options.kind) {
    case 'websocket':
      return (await import('./websocket')).openWebSocket(options, log, closed)
    case 'grpc':
      return (await import('./grpc/grpc')).openGrpc(options, log, closed)
    case 'mcp':
      return (await import('./mcp/mcp')).openMcp(options, log, closed, folder)
  }
}
