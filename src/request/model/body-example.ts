import { isRecord, recordOf } from '../../base/record'
import type { MediaType, OpenApiDocument, RequestBody } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import { dereference, readerOf } from '../../openapi/references/resolve-reference'
import { synthesizeExample } from '../../snippets/example'
import { documentedFormRows } from './documented-form'
import { isFormType } from './form-rows'

/**
 * The example of an operation's body, as the body editors hold it: the documented one, or for JSON the one that code
 * samples show. JSON is preferred. A form has its fields.
 */
export function bodyExample(
  requestBody: RequestBody = {},
  document: OpenApiDocument,
): { body: string; bodyType: string } {
  const { content } = recordOf(dereference(requestBody, document)) as RequestBody
  const bodyTypes = isRecord(content) ? Object.keys(content) : []
  const bodyType = bodyTypes.find((type) => type === 'application/json') ?? bodyTypes[0]
  if (bodyType === undefined) return { body: '', bodyType: 'application/json' }
  const written = dereference(content![bodyType], document)
  const mediaType = recordOf(written) as MediaType
  const example = exampleOf(mediaType, document)
  if (isFormType(bodyType)) {
    const rows = documentedFormRows(mediaType.schema, example, document)
    return { body: rows.length > 0 ? JSON.stringify(rows) : '', bodyType }
  }
  const shown =
    example === undefined && bodyType.includes('json')
      ? synthesizeExample(mediaType.schema, readerOf(document), true)
      : example
  return { body: shown === undefined ? '' : bodyText(shown, bodyType, document), bodyType }
}

function exampleOf({ example, examples }: MediaType, document: OpenApiDocument): unknown {
  if (example !== undefined) return example
  for (const named of Object.values(isRecord(examples) ? examples : {})) {
    const target = dereference(named, document)
    if (isRecord(target) && Object.hasOwn(target, 'value')) return target.value
  }
  return undefined
}

const bodyText = (example: unknown, bodyType: string, document: OpenApiDocument): string =>
  typeof example === 'string' && !bodyType.includes('json') ? example : exactJson(example, document, 2)
