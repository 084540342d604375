import { standInAddress, withKnownAddresses } from '../../openapi/import/stand-in-address'
import { tryToChange } from '../active-document/edit-document'
import { isOpenUrl } from '../environment/postman-environment'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { activeDocument } from '../workspace-document'

/**
 * A collection names its server by a variable, and the address comes with an environment. Whoever chooses that one tells
 * it to the new document as well, while it has no file yet.
 */
export function nameServer(environmentId: string): void {
  const document = activeDocument(useDocumentStore.getState())
  if (document?.path !== null || !document.value.includes(standInAddress)) return
  const { variables } = useVariablesStore.getState()
  const known = new Map(
    variables.flatMap(({ name, value, enabled, secret, serverId }) =>
      serverId === environmentId && enabled && !secret && isOpenUrl(value) ? [[name, value]] : [],
    ),
  )
  tryToChange(document.id, 'name server', (current) => withKnownAddresses(current, (name) => known.get(name)))
}
