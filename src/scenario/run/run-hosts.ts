import { serverName } from '../../documents/environment/server-name'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { OpenApiDocument } from '../../openapi/document'
import { operationsOf, ownServers } from '../../openapi/reading/operations'
import { serversOf } from '../../openapi/reading/servers'
import { environmentsFor, serverRows } from '../../request/model/server-rows'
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

/** Asks where a run is to go: to an environment of the user's or a server of the document. Null calls it off. */
export const chooseRunHost = (
  document: OpenApiDocument,
  request: Pick<RunHostRequest, 'initialUrl' | 'hasLocalSteps' | 'documentId'>,
): Promise<string | null> =>
  useRunHostChooser.getState().choose({
    ...request,
    options: [
      ...environmentsFor(request.documentId ?? '', useVariablesStore.getState()).servers,
      ...documentHosts(document),
    ],
  })
