import { isJsonType } from '../../base/media-type'
import { recordOf } from '../../base/record'
import { type MediaType, type OpenApiDocument, ownMember, type RequestBody } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import { documentedExample, exampleMaker } from '../../openapi/example-value/example-maker'
import { bodyTypes, usualMedia } from '../../openapi/reading/body-types'
import { dereference, readerOf } from '../../openapi/references/resolve-reference'
import { documentedFormRows } from './documented-form'
import { isFormType } from './form-rows'

/** The types in which an operation's body may come; a range such as image/* is none. */
export const documentedBodyTypes = (requestBody: unknown, document: OpenApiDocument): string[] =>
  bodyTypes(recordOf(dereference(requestBody, document)).content).filter((type) => !type.includes('*'))

/**
 * The example of an operation's body, as the body editors hold it: the documented one, or for JSON the one that code
 * samples show. A form has its fields.
 *
 * @param wanted in place of the usual type
 */
export function bodyExample(
  requestBody: RequestBody = {},
  document: OpenApiDocument,
  wanted?: string,
): { body: string; bodyType: string } {
  const { content } = recordOf(dereference(requestBody, document)) as RequestBody
  const [bodyType, mediaType] =
    (wanted === undefined
      ? usualMedia(content, document)
      : [wanted, recordOf(dereference(ownMember(recordOf(content), wanted), document)) as MediaType]) ?? []
  if (!bodyType || !mediaType) return { body: '', bodyType: 'application/json' }
  if (isFormType(bodyType)) {
    const example = documentedExample(mediaType, readerOf(document))?.value
    const rows = documentedFormRows(mediaType.schema, example, document)
    return { body: rows.length > 0 ? JSON.stringify(rows) : '', bodyType }
  }
  const isText = /json|xml/i.test(bodyType) || documentedExample(mediaType, readerOf(document)) !== undefined
  const shown = isText ? exampleMaker(document).bodyOf(mediaType, bodyType, 'request') : undefined
  return { body: shown === undefined ? '' : bodyText(shown, bodyType, document), bodyType }
}

function bodyText(example: unknown, bodyType: string, document: OpenApiDocument): string {
  return typeof example === 'string' && !isJsonType(bodyType) ? example : exactJson(example, document, 2)
}
