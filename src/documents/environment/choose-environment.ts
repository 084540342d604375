import { originOf, readSites } from '../../request/model/credentials/credential-home'
import { environmentInUse, environmentUrl } from '../../request/model/server-rows'
import type { EnvironmentProfile } from '../../request/model/variables'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'

const { getState, setState } = useVariablesStore

/** Of an environment's server, as its user has typed it. */
export const environmentOrigin = (url: string): string | undefined => originOf(environmentUrl(url) ?? '')

function note(
  documentId: string,
  isMeant: (environment: EnvironmentProfile) => boolean,
  choice: (environment: EnvironmentProfile) => string | null,
) {
  const { servers } = getState()
  const changes = (each: EnvironmentProfile) => isMeant(each) && each.chosenFor?.[documentId] !== choice(each)
  if (!servers.some(changes)) return
  setState({
    servers: servers.map((each) =>
      changes(each) ? { ...each, chosenFor: { ...each.chosenFor, [documentId]: choice(each) } } : each,
    ),
  })
}

/**
 * Its user has chosen an environment for a document, for all of its requests or for one: its server may have the
 * document's credentials, and the document its secrets.
 */
export const choseEnvironment = (documentId: string, id: string): void =>
  note(
    documentId,
    (environment) => environment.id === id,
    ({ url }) => url,
  )

/** Lets all requests follow an environment, or with an empty id none. Its user means it for the document that is open. */
export function chooseForAll(id: string): void {
  const { activeId } = useDocumentStore.getState()
  if (activeId) choseEnvironment(activeId, id)
  getState().setActiveServerId(id)
}

/** The environment that leads the open document. */
export function useEnvironmentInUse(): string {
  const documentId = useDocumentStore(({ activeId }) => activeId ?? '')
  return useVariablesStore((state) => environmentInUse(documentId, state))
}

/**
 * Its user wants the document's requests on their own server: neither the environment that leads here moves them any more,
 * nor another one at the same site.
 */
export async function leaveEnvironments(documentId: string, origin: string): Promise<void> {
  const siteOf = await readSites()
  const site = siteOf(origin)
  note(
    documentId,
    ({ url, chosenFor }) => {
      const leads = environmentOrigin(url)
      if (!leads || leads === origin) return leads !== undefined
      return chosenFor?.[documentId] === undefined && site !== undefined && siteOf(leads) === site
    },
    () => null,
  )
}
