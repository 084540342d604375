import { isRecord } from '../base/record'
import { checkStandsHere } from './check-stands-here'
import type { OpenApiDocument, Operation } from './document'
import type { EndpointLocation } from './move-operation'
import { readSpec } from './parse-spec'
import { plainCopy } from './plain-copy'
import { findOperation, withChangedOperation } from './reading/operations'
import { updateSpec } from './update-spec'

/** The document with one operation replaced where it stands; everything else is shared. */
export function replaceOperation(
  document: OpenApiDocument,
  location: EndpointLocation,
  operation: Operation,
): OpenApiDocument {
  const place = findOperation(document, location)
  if (!place) checkStandsHere(document, location.path)
  if (!place) throw new Error('Endpoint no longer exists.')
  return withChangedOperation(document, place, plainCopy(operation))
}

/** The document's text with one operation replaced; what stays the same in it keeps its text too. */
export function replaceOperationInText(
  text: string,
  path: string,
  method: string,
  operation: Operation,
): string {
  if (!isRecord(operation)) throw new Error('An endpoint operation must be an object.')
  const spec = readSpec(text)
  return updateSpec(spec, replaceOperation(spec.document as OpenApiDocument, { path, method }, operation))
}
