import { isRecord } from '../base/record'
import type { OpenApiDocument, Operation } from './document'
import { findOperation, withChangedOperation } from './operations-of'
import { readSpec } from './parse-spec'
import { plainCopy } from './plain-copy'
import { updateSpec } from './update-spec'

/** The document's text with one operation replaced; what stays the same in it keeps its text too. */
export function replaceOperationInText(
  text: string,
  path: string,
  method: string,
  operation: Operation,
): string {
  if (!isRecord(operation)) throw new Error('An endpoint operation must be an object.')
  const spec = readSpec(text)
  const place = findOperation(spec.document, { path, method })
  if (!place) throw new Error('Endpoint no longer exists.')
  return updateSpec(spec, withChangedOperation(spec.document as OpenApiDocument, place, plainCopy(operation)))
}
