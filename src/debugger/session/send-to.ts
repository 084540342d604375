import { moveToServer, serverOf } from '../../request/model/sending/request-server'
import type { DebugSession } from './debug-session'

/** Lets a request go to a server of its own choice, or with null to where the environment leads. */
export function sendTo({ store, protocol, validServers }: DebugSession, serverOverrideId: string | null) {
  store.setState({ serverOverrideId })
  const { url, serverId, setUrl } = store.getState()
  const chosen = validServers.find(({ id }) => id === serverId)
  // An address that was typed may lie elsewhere.
  if (chosen && !serverOf(url, [chosen])) setUrl(moveToServer(protocol, url, chosen) ?? url)
}
