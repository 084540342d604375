/*
 * Finds operations of an OpenAPI document by the reference an agent writes, either method and path
 * or an operationId. Both spellings end in the same lookup by place, and the result carries the
 * normalized reference. A reference that leads nowhere becomes an error text with near matches,
 * which other code can also ask for by itself.
 */
import type { OpenApiDocument } from '../../openapi/document'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { didYouMeanHint, findEndpointCandidates } from '../../openapi/inventory/match-endpoint'
import { formatOperationRef, parseOperationRef } from '../../openapi/operation-ref'
import {
  endpointsOf,
  findOperation as findPlaced,
  operationParameters,
  type PlacedOperation,
} from '../../openapi/reading/operations'

/** An operation by the name that agents call it. */
export interface LocatedOperation extends PlacedOperation {
  ref: string
}

export const operationsOf = (document: OpenApiDocument): LocatedOperation[] =>
  endpointsOf(document).map((placed) => ({ ...placed, ref: formatOperationRef(placed.method, placed.path) }))

/** By "GET /pets" or "listPets", with the parameters of its path. Fails with a hint for whoever spelled the reference. */
export function findOperation(document: OpenApiDocument, ref: unknown): LocatedOperation {
  const written = parseOperationRef(String(ref))
  // Searched only when the text doesn't parse as method and path. The comparison is with the raw
  // value, so a number matches no operationId.
  const named = written ? [] : operationsOf(document).filter(({ operation }) => operation.operationId === ref)
  // Two operations may share an operationId by mistake; choosing one silently could call the wrong
  // one, so the agent gets both references to pick from.
  if (named.length > 1)
    throw new Error(`"${ref}" may be any of these: ${named.map((each) => each.ref).join(', ')}.`)
  const place = written ?? named[0]
  const placed = place && findPlaced(document, place)
  if (!placed) throw new Error(unknownOperation(document, ref))
  const parameters = operationParameters(document, placed)
  // Copies, so the parameters merged in here don't change the document. With none, the spread of
  // false adds nothing.
  return {
    ...placed,
    ref: formatOperationRef(placed.method, placed.path),
    operation: { ...placed.operation, ...(parameters.length > 0 && { parameters }) },
  }
}

export function unknownOperation(document: OpenApiDocument, ref: unknown): string {
  const inventory = buildApiInventory(document)
  // Without an inventory there is nothing to compare with, and the message goes without a hint.
  const hint = inventory ? didYouMeanHint(findEndpointCandidates(inventory, ref)) : ''
  return `There is no operation "${ref}".${hint} list_operations knows them all.`
}
