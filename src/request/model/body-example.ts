import { isRecord } from '../../base/record'
import type { MediaType, OpenApiDocument, Operation, RequestBody } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import { dereference } from '../../openapi/references/resolve-reference'
import { formRowsOf, isFormType } from './form-rows'

/** The documented example of an operation's body, as the body editors hold it. JSON is preferred. */
export function bodyExample(
  operation: Operation,
  document: OpenApiDocument,
): { body: string; bodyType: string } {
  const { content } = dereference(operation.requestBody ?? {}, document) as RequestBody
  const bodyTypes = isRecord(content) ? Object.keys(content) : []
  const bodyType = bodyTypes.find((type) => type === 'application/json') ?? bodyTypes[0]
  if (bodyType === undefined) return { body: '', bodyType: 'application/json' }
  const example = exampleOf(dereference(content![bodyType], document), document)
  return { body: example === undefined ? '' : bodyText(example, bodyType, document), bodyType }
}

function exampleOf(mediaType: unknown, document: OpenApiDocument): unknown {
  const { example, examples } = (isRecord(mediaType) ? mediaType : {}) as MediaType
  if (example !== undefined) return example
  for (const named of Object.values(isRecord(examples) ? examples : {})) {
    const target = dereference(named, document)
    if (isRecord(target) && Object.hasOwn(target, 'value')) return target.value
  }
  return undefined
}

function bodyText(example: unknown, bodyType: string, document: OpenApiDocument): string {
  if (isFormType(bodyType)) return isRecord(example) ? JSON.stringify(formRowsOf(example)) : ''
  return typeof example === 'string' && !bodyType.includes('json') ? example : exactJson(example, document, 2)
}
