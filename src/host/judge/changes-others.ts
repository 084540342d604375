import type { OpenApiDocument } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'
import type { PlacedOperation } from '../../openapi/reading/operations'
import type { Records } from './records'
import { isCollection, readers } from './turns'

/** Why such a request is not sent unless somebody asks for it. */
export const notOurs = 'It may change or delete what the test has not made.'

/**
 * Whether a request may change or delete what was on the server before the test. What a test has made is its own, and to
 * make something more takes nothing from anybody. Of everything else nobody can tell: "POST /reset" looks as harmless as
 * "POST /search".
 */
export function changesOthers(document: OpenApiDocument, placed: PlacedOperation, { own }: Records): boolean {
  const { method, path, operation } = placed
  const isWeb = ['http', 'sse'].includes(operationProtocol(operation))
  if (isWeb && readers.includes(method)) return false
  const thing = lastName(path)
  if (thing !== undefined) return own(path, thing) === undefined
  const makes = isCollection(path, Object.keys(document.paths ?? {})) || '201' in (operation.responses ?? {})
  return !(isWeb && method === 'post' && makes)
}

/** The name in a path that is nearest to its end: it tells which thing is meant. */
const lastName = (path: string): string | undefined => /.*\{([^{}]+)\}/.exec(path)?.[1]
