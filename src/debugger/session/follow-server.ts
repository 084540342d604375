import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Protocol } from '../../openapi/operation-protocol'
import { chooseServer, moveToServer, serverOf } from '../../request/model/sending/request-server'
import type { environmentsFor, ServerRow } from '../../request/model/server-rows'
import type { DebugSessionStore } from './debug-session-store'
import type { DraftDirtyTracker } from './draft-tracker'

/** Moves the request along when its server changes, be it another one or another address. */
export function followServer(
  store: DebugSessionStore,
  protocol: Protocol,
  allServers: () => readonly ServerRow[],
  environments: () => ReturnType<typeof environmentsFor>,
  { changeSaved }: DraftDirtyTracker,
): { sync: () => void; end: () => void } {
  const serverById = (id: string) => allServers().find((server) => server.id === id)
  let appliedUrl = serverById(store.getState().serverId)?.url ?? ''

  function sync() {
    const { running, connected, url, serverId, serverOverrideId } = store.getState()
    // Their addresses are their own.
    const followsNone = protocol === 'grpc' || (protocol === 'a2a' && serverOverrideId === null)
    if (running || connected || followsNone) return
    const servers = allServers()
    const { activeServerId } = environments()
    // Somebody is still typing its address. Until then the request must not go to the document's server.
    const wanted = serverOverrideId ?? activeServerId
    const namesNone = environments().servers.some(({ id, url }) => id === wanted && !url.trim())
    if (wanted && !namesNone && !serverById(wanted)) return
    const server = chooseServer({ protocol, servers, activeServerId, serverOverrideId })
    if (serverId === (server?.id ?? '') && appliedUrl === (server?.url ?? '')) return
    const lastUrl = appliedUrl
    const move = (from: string) =>
      server ? moveToServer(protocol, from, server, lastUrl || serverOf(from, servers)?.url) : from
    const moved = move(url)
    if (moved === undefined) return
    appliedUrl = server?.url ?? ''
    store.setState({ serverId: server?.id ?? '', url: moved })
    changeSaved((saved) => ({ url: move(saved.url) ?? saved.url }))
  }

  const ends = [
    store.subscribe((state, before) => {
      const hasChanged =
        state.serverOverrideId !== before.serverOverrideId ||
        state.running !== before.running ||
        state.connected !== before.connected
      if (hasChanged) sync()
    }),
    useVariablesStore.subscribe((state, before) => {
      if (
        state.servers !== before.servers ||
        state.activeServerId !== before.activeServerId ||
        state.variables !== before.variables
      )
        sync()
    }),
  ]
  return {
    sync,
    end: () => {
      for (const end of ends) end()
    },
  }
}
