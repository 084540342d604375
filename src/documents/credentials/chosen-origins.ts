import { originOf } from '../../request/model/credentials/credential-home'
import { environmentOrigin } from '../environment/choose-environment'
import { documentRecords } from '../records/document-records'
import { recordKey } from '../records/record-store'
import { useVariablesStore } from '../variables/variables-store'

// Where the credentials of a document's requests may go. Never in the document itself: whoever sends somebody a document
// would send the permission along.

interface Homes {
  /** Of the servers that the document named when it first signed in. Whoever changes them later may be somebody else. */
  named?: readonly string[]
  /** Of those that its user has typed, or allowed. */
  chosen?: readonly string[]
}

const keyOf = (documentId: string) => recordKey(documentId, 'homes')
const homesOf = (documentId: string) => (documentRecords.get(keyOf(documentId)) ?? {}) as Homes

/** @param named of the servers that the document names now; they are remembered with the first credential */
export function originsOf(documentId: string, named: () => readonly string[], signsIn: boolean): string[] {
  const homes = homesOf(documentId)
  const own = homes.named ?? named()
  if (!homes.named && signsIn && own.length > 0)
    documentRecords.keep(keyOf(documentId), { ...homes, named: own })
  const environments = useVariablesStore.getState().servers.flatMap(({ url, chosenFor }) => {
    const meant = chosenFor?.[documentId]
    const origin = environmentOrigin(url)
    // What a script or a model has changed since then is another server.
    return origin && meant && environmentOrigin(meant) === origin ? [origin] : []
  })
  return [...own, ...(homes.chosen ?? []), ...environments]
}

/** The user has typed this address for a request of the document, or let its credentials go there. */
export function belongsAt(documentId: string, url: string): void {
  const homes = homesOf(documentId)
  const { chosen = [] } = homes
  const origin = originOf(url)
  if (origin && !chosen.includes(origin))
    documentRecords.keep(keyOf(documentId), { ...homes, chosen: [...chosen, origin] })
}
