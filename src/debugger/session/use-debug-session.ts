import { useEffect, useMemo } from 'react'
import { createStore, useStore } from 'zustand'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { ownBaseUrl } from '../../request/model/request-servers'
import type { DebugSession } from './debug-session'
import type { LiveSession } from './live-session'
import { protocolShapeOf } from './model/protocol-shape'
import { openDebugSession } from './open-debug-session'
import { findTarget } from './open-request'
import { isDuplex } from './run/host-session'
import { type SessionTarget, sessionKeyOf } from './session-target'

/**
 * The session of an open request; views only subscribe to it. Undefined while the document is being read, and when it
 * has no such operation.
 */
export function useDebugSession(target: SessionTarget): DebugSession | undefined {
  const key = sessionKeyOf(target)
  const document = useActiveSpec((spec) => (spec.documentId === target.documentId ? spec.whole : null))
  const live = useMemo(() => openDebugSession(target, document), [key, document])
  useEffect(() => {
    // An operation that has gone stays as it was: somebody may be typing.
    const found = document && findTarget(target, document)
    if (found) live?.follow(found)
  }, [live, document])
  return useView(key, live)
}

const nothing = createStore(() => undefined)

/** What views see of a session: another object whenever they have something new to draw. */
function useView(key: string, live: LiveSession | undefined): DebugSession | undefined {
  const parsed = useStore(live?.found ?? nothing)
  const profiles = useVariablesStore((state) => state.servers)
  const activeServerId = useVariablesStore((state) => state.activeServerId)
  const ownBase = useVariablesStore(({ variables }) => live && ownBaseUrl(live.documentId, variables))
  const overrideId = useStore(live?.store ?? nothing, (state) => state?.serverOverrideId)
  const serverId = useStore(live?.store ?? nothing, (state) => state?.serverId)
  const callKind = useStore(live?.store ?? nothing, (state) => state?.protocolConfig.callKind)
  return useMemo(() => {
    if (!live || !parsed) return undefined
    const validServers = live.servers()
    const server = validServers.find(({ id }) => id === serverId)
    const isGrpc = live.protocol === 'grpc'
    return {
      ...live,
      key,
      parsed,
      shape: protocolShapeOf(parsed.op),
      validServers,
      server,
      baseUrl: live.baseUrl(),
      get variables() {
        return useVariablesStore.getState().variables
      },
      duplexGrpc: isGrpc && isDuplex(callKind ?? ''),
      serverStreamingGrpc: isGrpc && callKind === 'server_streaming',
    }
  }, [key, live, parsed, profiles, activeServerId, ownBase, overrideId, serverId, callKind])
}
