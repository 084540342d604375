import type { Protocol } from '../openapi/operation-protocol'
import type { ServerRow } from './model/server-rows'

/** An open debug session, as far as others reach for it. */
export interface LiveRequest {
  store: { getState: () => { serverId: string } }
  protocol: Protocol
  /** What the session offers. */
  servers: readonly ServerRow[]
  /** False when nothing was saved. */
  save: () => Promise<boolean>
  /** Writes a pending draft now. */
  flushDraft: () => void
}

const live = new Map<string, LiveRequest>()

/** Quick requests go by "scratch:<id>" instead. */
export const liveRequestKey = (documentKey = '', path = '', method = ''): string =>
  `${documentKey}::${path}::${method}`

export function registerLiveRequest(key: string, request: LiveRequest): void {
  const known = live.get(key)
  const same =
    known?.store === request.store && known.protocol === request.protocol && known.servers === request.servers
  if (!same) live.set(key, request)
}

/** Leaves the entry alone when another session has taken over the key. */
export function unregisterLiveRequest(key: string, store: LiveRequest['store']): void {
  if (live.get(key)?.store === store) live.delete(key)
}

export const getLiveRequest = (key: string): LiveRequest | undefined => live.get(key)
