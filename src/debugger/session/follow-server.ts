import { belongsAt } from '../../documents/credentials/chosen-origins'
import { choseEnvironment } from '../../documents/environment/choose-environment'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Protocol } from '../../openapi/operation-protocol'
import { originOf } from '../../request/model/credentials/credential-home'
import { guessedRow } from '../../request/model/operation-request'
import { relativeRequestPath } from '../../request/model/request-url'
import {
  chooseServer,
  leadToServer,
  moveToServer,
  serverOf,
} from '../../request/model/sending/request-server'
import { type environmentsFor, isSpecServer, type ServerRow } from '../../request/model/server-rows'
import type { DebugSessionStore } from './debug-session-store'
import type { DraftDirtyTracker, DraftFields } from './draft-tracker'

interface Place {
  documentId: string
  /** The path of its operation. */
  template: () => string
  servers: () => readonly ServerRow[]
  environments: () => ReturnType<typeof environmentsFor>
}

/** Moves the request along when its server changes, be it another one or another address. */
export function followServer(
  store: DebugSessionStore,
  protocol: Protocol,
  { documentId, template, servers: allServers, environments }: Place,
  { changeSaved }: DraftDirtyTracker,
) {
  const serverById = (id: string) => allServers().find((server) => server.id === id)
  let appliedUrl = serverById(store.getState().serverId)?.url ?? ''

  /** @param isAsked also where an address was typed that lies elsewhere */
  function sync(isAsked = false) {
    const { running, connected, url, serverId, serverOverrideId } = store.getState()
    if (running || connected) return
    const servers = allServers()
    const { activeServerId, servers: known } = environments()
    const wanted = serverOverrideId ?? activeServerId
    const environment = known.find(({ id }) => id === wanted)
    if (serverOverrideId && !isSpecServer({ id: serverOverrideId }) && !environment) {
      // One that was removed leads nobody.
      const leave = (fields: Pick<DraftFields, 'serverOverrideId'>) =>
        fields.serverOverrideId === serverOverrideId ? { serverOverrideId: null } : {}
      changeSaved(leave)
      return store.setState(leave)
    }
    // Somebody is still typing its address. Until then the request must not go to the document's server.
    if (wanted && environment?.url.trim() !== '' && !serverById(wanted)) return
    const server = chooseServer({ protocol, servers, activeServerId, serverOverrideId })
    const isApplied = serverId === (server?.id ?? '') && appliedUrl === (server?.url ?? '')
    if (isApplied && !(isAsked && server && !serverOf(url, [server]))) return
    const lastUrl = appliedUrl
    const move = (from: string) => {
      if (!server) return from
      const wasThere = lastUrl !== '' && relativeRequestPath(from, lastUrl) !== from
      return wasThere
        ? moveToServer(protocol, from, server, lastUrl)
        : leadToServer({ protocol, servers }, from, server, template())
    }
    const moved = move(url)
    if (moved === undefined) return
    appliedUrl = server?.url ?? ''
    store.setState({ serverId: server?.id ?? '', url: moved })
    if (!isApplied) changeSaved((saved) => ({ url: move(saved.url) ?? saved.url }))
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
  /** Lets a request go to a server that its user has chosen for it, or with null to where the environment leads. */
  function sendTo(serverOverrideId: string | null) {
    const server = serverById(serverOverrideId ?? '')
    if (server && isSpecServer(server)) belongsAt(documentId, server.url)
    else if (server) choseEnvironment(documentId, server.id)
    store.setState({ serverOverrideId })
    sync(true)
  }

  return {
    sync,
    sendTo,
    /** How to send the request to its document's own server; nothing where it goes there, or there is none. */
    wayHome() {
      const own = allServers().find((row) => isSpecServer(row) && row.id !== guessedRow.id)
      const isThere = () => originOf(store.getState().url) === originOf(own?.url ?? '')
      // One that followed an environment may have got there by itself.
      return own && !isThere() ? () => isThere() || sendTo(own.id) : undefined
    },
    end: () => {
      for (const end of ends) end()
    },
  }
}
