import { newId } from '../../base/id'
import type { OpenApiDocument } from '../../openapi/document'
import type { KeptBeside } from '../../openapi/import/convert-source'
import { documentedAuth } from '../../request/model/auth/documented-auth'
import { debugRequestKey, parameterKey } from '../../request/model/saved-debug-request'
import { homeOfDocument } from '../../request/model/variables'
import { signInKeyOf, storeAuth } from '../requests/auth-storage'
import { writeDebugDraft } from '../requests/debug-drafts'
import { useVariablesStore } from '../variables/variables-store'

/** Gives the requests of a new document what they had before, as if its user had entered it here. */
export function keepBeside(
  documentId: string,
  document: OpenApiDocument,
  { requests, variables, signIn }: KeptBeside,
): void {
  const serverId = homeOfDocument(documentId)
  useVariablesStore.setState((state) => ({
    variables: [
      ...state.variables,
      ...variables.map((variable) => ({
        ...variable,
        id: newId(),
        scope: 'collection' as const,
        enabled: true,
        serverId,
      })),
    ],
  }))
  const described = signIn && documentedAuth(document, {})
  if (described) storeAuth(signInKeyOf(documentId, described.scheme), { ...described.auth, ...signIn })
  for (const { path, method, scripts, body, switchedOff = [] } of requests) {
    const values = switchedOff.map(({ in: place, name, value }) => [
      parameterKey(place, name),
      { value, enabled: false },
    ])
    const request = {
      ...(scripts && { scripts }),
      ...(body !== undefined && { body }),
      values: Object.fromEntries(values),
    }
    writeDebugDraft(documentId, path, method, { [debugRequestKey]: request })
  }
}
