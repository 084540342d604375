import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { type DescribedOperation, operationParameters, parameterKey } from '../../openapi/reading/operations'

/**
 * What a request of the operation can carry beside its body. The user may change the order of what the operation lists
 * itself: it stands together, at the end.
 */
export function requestParameters(document: OpenApiDocument, described: DescribedOperation): Parameter[] {
  const own = operationParameters(document, { ...described, pathItems: [] })
  const names = new Set(own.map(parameterKey))
  const inherited = operationParameters(document, described).filter((each) => !names.has(parameterKey(each)))
  return [...inherited, ...own]
}
