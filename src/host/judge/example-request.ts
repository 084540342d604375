import type { OpenApiDocument } from '../../openapi/document'
import { exampleMaker } from '../../openapi/example-value/example-maker'
import { operationParameters, type PlacedOperation } from '../../openapi/reading/operations'
import { pathPlaceholders } from '../../request/model/sending/url-parameters'
import { normalize } from '../../snippets/normalize'
import type { SnippetParameter, SnippetRequest } from '../../snippets/request'

/** The request that the document's examples make of an operation: with no more than it needs, and no credentials. */
export function exampleRequest(document: OpenApiDocument, placed: PlacedOperation): SnippetRequest {
  const { path, method } = placed
  const request = normalize({ document, path, method, softRefMode: true })
  const needed = new Set(
    operationParameters(document, placed)
      .filter((each) => each.required || each.in === 'path')
      .map((each) => `${each.in} ${each.name}`),
  )
  const described = request.parameters.filter((each) => needed.has(`${each.in} ${each.name}`))
  const parameters = [...described, ...undescribed(document, path, described)]
  return {
    ...request,
    parameters,
    headers: parameters.filter((each) => each.in === 'header'),
    security: [],
  }
}

/** Names in the path that the document has forgotten to describe: without them no request reaches its operation. */
function undescribed(
  document: OpenApiDocument,
  path: string,
  described: readonly SnippetParameter[],
): SnippetParameter[] {
  const { valueFor } = exampleMaker(document)
  return pathPlaceholders(path)
    .filter((name) => !described.some((each) => each.in === 'path' && each.name === name))
    .map((name) => ({ name, in: 'path', value: valueFor({ type: 'string' }, { name }) }))
}
