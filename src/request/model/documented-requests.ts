/*
 * Turns the named examples of an operation into requests that can be filled in. The body's media
 * types are read first, then the parameters, and both add to one map by the key of the example, so
 * equal keys end up in one request. The result follows the order in which the keys were first met.
 */
import { isRecord, recordOf, textOf } from '../../base/record'
import type { MediaType, OpenApiDocument, RequestBody } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'
import { bodyExample } from './body-example'
import { requestParameters } from './operation-parameters'
import { parameterExample } from './parameter-example'
import { parameterKey, type SavedDebugRequest } from './saved-debug-request'

interface DocumentedExample {
  name: string
  /**
   * An example found only at parameters has no body, and one found only at the body has no values.
   */
  request: Partial<Pick<SavedDebugRequest, 'body' | 'bodyType' | 'values'>>
}

/** The examples that a document names: those of a body and of parameters that share a name belong together. */
export function documentedRequests(document: OpenApiDocument, place: EndpointLocation): DocumentedExample[] {
  const found = findOperation(document, place)
  if (!found) return []
  const examples = new Map<string, DocumentedExample>()
  const exampleFor = (key: string, written: unknown): DocumentedExample => {
    const example = examples.get(key) ?? { name: key, request: {} }
    const { summary } = recordOf(dereference(written, document))
    // The map keeps the original key, so a summary changes what is shown but not what belongs
    // together. The last summary read wins.
    if (summary) example.name = textOf(summary)
    examples.set(key, example)
    return example
  }
  const { content } = recordOf(dereference(found.operation.requestBody, document)) as RequestBody
  for (const [mediaType, written] of Object.entries(recordOf(content))) {
    const { example: _, ...media } = recordOf(dereference(written, document)) as MediaType
    for (const [key, one] of Object.entries(recordOf(media.examples))) {
      const { request } = exampleFor(key, one)
      // Narrowed to one media type and one example, so that `bodyExample` has no other named
      // example to choose from.
      const described = { content: { [mediaType]: { ...media, examples: { [key]: one } } } } as RequestBody
      // With the same key under several media types, the first that yields a body stays.
      if (request.body === undefined) Object.assign(request, bodyExample(described, document))
    }
  }
  for (const parameter of requestParameters(document, found)) {
    for (const [key, one] of Object.entries(recordOf(parameter.examples))) {
      const { request } = exampleFor(key, one)
      const value = parameterExample({ ...parameter, examples: { [key]: one } } as typeof parameter, document)
      const row = parameterKey(parameter.in ?? '', parameter.name ?? '')
      // The earlier values are spread first, so that a second parameter with this key adds its row
      // and doesn't replace the others.
      if (isRecord(one)) request.values = { ...request.values, [row]: { value, enabled: true } }
    }
  }
  return [...examples.values()]
}
