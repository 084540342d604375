import { environmentRows, environmentsFor, environmentUrl, type ServerRow } from './server-rows'
import {
  type EnvironmentProfile,
  homeOfDocument,
  substituteVariables,
  type Variable,
  variablesForServer,
} from './variables'

interface KnownVariables {
  servers: EnvironmentProfile[]
  activeServerId: string
  variables: readonly Variable[]
}

/**
 * What a document's own variable "baseUrl" says, which collections bring along; nothing without one. As typed where that
 * is no base URL yet: requests must not go to the document's server meanwhile.
 */
export function ownBaseUrl(documentId: string, variables: readonly Variable[]): string | undefined {
  const home = homeOfDocument(documentId)
  const own = variables.find(
    ({ name, value, enabled, serverId }) =>
      serverId === home && enabled && name.trim() === 'baseUrl' && value.trim(),
  )
  if (!own) return undefined
  try {
    const value = substituteVariables('{{baseUrl}}', variablesForServer(variables, home, home))
    return environmentUrl(value) ?? value
  } catch {
    return own.value // It names a variable that nobody has defined.
  }
}

/**
 * Where the requests of a document can go: the user's environments, then the document's servers. Its variable "baseUrl"
 * comes before those.
 */
export function requestServers(
  documentId: string,
  known: KnownVariables,
  documented: readonly ServerRow[],
): ServerRow[] {
  const url = ownBaseUrl(documentId, known.variables)
  const isSaid = url === undefined || url === documented[0]?.url.replace(/\/$/, '')
  return [
    ...environmentRows(environmentsFor(documentId, known).servers),
    ...(isSaid ? [] : [{ id: 'spec-server-baseUrl', name: '{{baseUrl}}', url }]),
    ...documented,
  ]
}
