import { belongsAt } from '../../documents/credentials/chosen-origins'
import { choseEnvironment } from '../../documents/environment/choose-environment'
import { moveToServer, serverOf } from '../../request/model/sending/request-server'
import { isSpecServer } from '../../request/model/server-rows'
import type { DebugSession } from './debug-session'

/** Lets a request go to a server that its user has chosen for it, or with null to where the environment leads. */
export function sendTo(
  {
    documentId,
    store,
    protocol,
    validServers,
  }: Pick<DebugSession, 'documentId' | 'store' | 'protocol' | 'validServers'>,
  serverOverrideId: string | null,
): void {
  const wanted = validServers.find(({ id }) => id === serverOverrideId)
  if (wanted && isSpecServer(wanted)) belongsAt(documentId, wanted.url)
  else if (wanted) choseEnvironment(documentId, wanted.id)
  store.setState({ serverOverrideId })
  const { url, serverId, setUrl } = store.getState()
  const chosen = validServers.find(({ id }) => id === serverId)
  // An address that was typed may lie elsewhere.
  if (chosen && !serverOf(url, [chosen])) setUrl(moveToServer(protocol, url, chosen) ?? url)
}
