import { namesInBraces } from '../../base/names-in-braces'
import { textOf } from '../../base/record'
import { inSteps, mapInSteps } from '../../base/steps'
import type { OpenApiDocument } from '../../openapi/document'
import type { KeptBeside } from '../../openapi/import/convert-source'
import { groupBy } from '../../openapi/import/group-by'
import type { KeptRequest } from '../../openapi/import/kept-request'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation } from '../../openapi/reading/operations'
import { serversOf } from '../../openapi/reading/servers'
import { sameValue } from '../../openapi/text/same-value'
import { documentedAuth } from '../../request/model/auth/documented-auth'
import { operationRequest } from '../../request/model/operation-request'
import { fromSource, withPasted } from '../../request/model/pasted-request'
import { isAbsoluteUrl } from '../../request/model/request-url'
import { debugRequestKey, type SavedDebugRequest } from '../../request/model/saved-debug-request'
import { serverOf } from '../../request/model/sending/request-server'
import { type ServerRow, serverRows } from '../../request/model/server-rows'
import { operationAuthKey, readStoredAuth, signInKeyOf, storeAuth } from '../requests/auth-storage'
import { writeDebugDraft } from '../requests/debug-drafts'
import { keepNamedRequests, type NamedRequest } from '../requests/named-requests'
import { addToDocument } from '../variables/add-to-document'

interface KeptOperation {
  place: EndpointLocation
  /** All requests to it; the first is the one that it opens with. */
  requests: NamedRequest[]
}

/**
 * Makes ready what the requests of a new document had before. Answers how to give it to them, as if its user had entered
 * it here.
 */
export async function readyBeside(
  document: OpenApiDocument,
  { requests, variables }: KeptBeside,
): Promise<(documentId: string) => void> {
  const groups = groupBy(requests, ({ path, method }) => `${method} ${path}`)
  // Where requests name their server, one with an address of its own is not meant to move along.
  const nameServer = requests.some(({ source }) => namesInBraces(source.url).includes('baseUrl'))
  const [main] = nameServer ? [] : serverRows(serversOf(document), 'doc-server-')
  const operations = await inSteps(
    mapInSteps(groups.values(), (group) => keptOperation(document, group, main)),
  )
  return (documentId) => {
    addToDocument(documentId, variables)
    for (const { place, requests } of operations) {
      const [first] = requests as [NamedRequest]
      writeDebugDraft(documentId, place.path, place.method, { [debugRequestKey]: first.request })
      keepSignIn(documentId, document, place, first)
      if (requests.length > 1) keepNamedRequests(documentId, place, requests)
    }
  }
}

/** @param main the server whose requests move with the environment */
function keptOperation(
  document: OpenApiDocument,
  group: readonly KeptRequest[],
  main: ServerRow | undefined,
): KeptOperation {
  const [{ path, method }] = group as [KeptRequest]
  const { operation } = findOperation(document, { path, method })!
  const { url, parameters, body, bodyType } = operationRequest(document, { path, method })!
  const documented = { summary: textOf(operation.summary), method, body, bodyType, parameters }
  const requests = group.map(({ label, source }): NamedRequest => {
    const brought = fromSource(source)
    const { auth, requestMethod, ...fields } = withPasted(
      { parameters, values: {}, url },
      brought,
      path,
      main?.url,
    )
    // Elsewhere it is the request's own, which no environment moves.
    const isElsewhere = isAbsoluteUrl(brought.url) && !(main && serverOf(brought.url, [main]))
    const request: Partial<SavedDebugRequest> = {
      ...fields,
      method: requestMethod!,
      serverOverrideId: isElsewhere ? '' : null,
      scripts: source.scripts ?? { before: '', after: '' },
      ...(source.settings && { settings: source.settings }),
      documented,
    }
    return { name: label, request, auth }
  })
  return { place: { path, method }, requests }
}

/** Those who sign in alike share what they sign in with. */
function keepSignIn(
  documentId: string,
  document: OpenApiDocument,
  place: EndpointLocation,
  { auth = { type: 'none' } }: NamedRequest,
): void {
  const described = documentedAuth(document, findOperation(document, place)!.operation)
  if (described?.auth.type === auth.type) {
    const shared = signInKeyOf(documentId, described.scheme)
    const known = readStoredAuth(shared)
    if (!known) storeAuth(shared, auth)
    if (!known || sameValue(known, auth)) return
  }
  if (described || auth.type !== 'none') storeAuth(operationAuthKey(documentId, place), auth)
}
