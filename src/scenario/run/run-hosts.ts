import { belongsAt } from '../../documents/credentials/chosen-origins'
import { credentialHome } from '../../documents/credentials/credential-home'
import { askForCredentials, whileSending } from '../../documents/credentials/credential-questions'
import { serverName } from '../../documents/environment/server-name'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { OpenApiDocument } from '../../openapi/document'
import { operationsOf, ownServers } from '../../openapi/reading/operations'
import { serversOf } from '../../openapi/reading/servers'
import { credentialWish } from '../../request/model/credentials/credential-wish'
import { environmentRows, environmentsFor, serverRows } from '../../request/model/server-rows'
import { webAddress } from '../model/plan/scenario-server-url'
import { type RunHost, type RunHostRequest, useRunHostChooser } from './run-host-chooser'

/** Every server that the document names, for itself or for some of its operations, once. */
export function documentHosts(document: OpenApiDocument): RunHost[] {
  const elsewhere = operationsOf(document).filter(ownServers)
  const servers = [undefined, ...elsewhere].flatMap((operation) => serversOf(document, operation))
  const rows = serverRows(
    servers.map((server, place) => ({ ...server, place })),
    'spec-server-',
    serverName,
  )
  return rows.filter(({ url }, index) => rows.findIndex((row) => row.url === url) === index)
}

/** The user's environments and the servers of the document: where a run can go. */
export const runHosts = (document: OpenApiDocument, documentId: string): RunHost[] =>
  [
    ...environmentRows(environmentsFor(documentId, useVariablesStore.getState()).servers),
    ...documentHosts(document),
  ].map((host) => ({ ...host, url: webAddress(host.url) ?? host.url }))

interface Aim extends Pick<RunHostRequest, 'initialUrl' | 'hasLocalSteps'> {
  documentId: string
  /** The user has named that server. */
  isNamed?: boolean
  /** With which the steps sign in. */
  secrets: readonly string[]
}

/**
 * Asks where a run is to go: to an environment of the user's or a server of the document; and once more before it takes
 * the document's sign-in where nobody has chosen it to. Null calls it off.
 */
export async function chooseRunHost(
  document: OpenApiDocument,
  { secrets, isNamed, ...request }: Aim,
): Promise<string | null> {
  const { documentId, initialUrl } = request
  const options = runHosts(document, documentId)
  const chosen = await useRunHostChooser.getState().choose({ ...request, options })
  if (chosen === null) return null
  // What merely stood there is no choice.
  if (isNamed || chosen !== initialUrl) belongsAt(documentId, chosen)
  const home = await credentialHome(documentId, { document, secrets })
  const header = secrets.map((value) => ({ key: 'Authorization', value }))
  const wish = await credentialWish({ url: chosen, header }, home)
  if (!wish) return chosen
  const own = documentHosts(document).find(({ url }) => webAddress(url))?.url
  let sentHome: string | undefined
  const onSentHome = () => {
    sentHome = own
  }
  const stopListening = whileSending({ documentId, onAsked() {}, onSentHome: own ? onSentHome : undefined })
  const isGranted = await askForCredentials(wish)
  stopListening()
  return isGranted ? chosen : (sentHome ?? null)
}
