import { mediaTypeOf } from '../../base/media-type'
import type { OpenApiDocument } from '../../openapi/document'
import { operationParameters, type PlacedOperation } from '../../openapi/reading/operations'
import { currentPart } from '../../openapi/upgrade/current-part'
import { normalize } from '../../snippets/normalize'
import type { SnippetBody, SnippetRequest } from '../../snippets/request'

/** The request that the document's examples make of an operation: with no more than it needs, and no credentials. */
export function exampleRequest(document: OpenApiDocument, placed: PlacedOperation): SnippetRequest {
  const { path, method } = placed
  const part = currentPart(document, [path])
  const request = normalize({ document: part, path, method, softRefMode: true })
  const needed = new Set(
    operationParameters(document, placed)
      .filter((each) => each.required || each.in === 'path')
      .map((each) => `${each.in} ${each.name}`),
  )
  const parameters = request.parameters.filter((each) => needed.has(`${each.in} ${each.name}`))
  return {
    ...request,
    parameters,
    headers: parameters.filter((each) => each.in === 'header'),
    body: asSent(request.body),
    security: [],
  }
}

/** A text goes out as it stands: as JSON it has quotes. */
const asSent = (body: SnippetBody | undefined): SnippetBody | undefined =>
  typeof body?.value === 'string' && /[/+]json$/.test(mediaTypeOf(body.mediaType))
    ? { ...body, value: JSON.stringify(body.value) }
    : body
