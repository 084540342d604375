import { isRecord } from '../base/record'
import { type Operation, ownMember } from './document'
import { readSpec } from './parse-spec'
import { getOperation, withOperation } from './path-item'
import { plainCopy } from './plain-copy'
import { updateSpec } from './update-spec'

/** The document's text with one operation of `paths` replaced; what stays the same in it keeps its text too. */
export function replaceOperationInText(
  text: string,
  path: string,
  method: string,
  operation: Operation,
): string {
  if (!isRecord(operation)) throw new Error('An endpoint operation must be an object.')
  const spec = readSpec(text)
  const paths = ownMember(spec.document, 'paths')
  const pathItem = ownMember(paths, path)
  if (!isRecord(pathItem) || !isRecord(getOperation(pathItem, method))) {
    throw new Error('Endpoint no longer exists.')
  }
  const changed = withOperation(pathItem, method, plainCopy(operation))
  return updateSpec(spec, { ...(spec.document as object), paths: { ...(paths as object), [path]: changed } })
}
