import { mediaTypeOf } from '../../base/media-type'
import { readPairs, textInCodes } from './read-address'
import type { SourceField, SourceRequest } from './source-api'

export const formType = 'application/x-www-form-urlencoded'

/** The fields of a text that reads like a form. Many are only sent under its name: "cpu,host=a value=0.64". */
export const formFieldsIn = (text: string): SourceField[] | undefined =>
  /^[^=&\s{["<,]+=[^&]*(?:&[^=&\s,]+=[^&]*)*$/.test(text) ? readPairs(text) : undefined

/** Written anew, blanks would arrive as something else. */
const isPlainForm = (text: string): boolean => !/[^!-~]/.test(text) && textInCodes(text) !== undefined

/** The request with the fields of its form, where its text arrives as the same from there. */
export function withForm(request: SourceRequest): SourceRequest {
  const { body, headers } = request
  if (body?.kind !== 'text') return request
  const declared = headers.find(({ name, disabled }) => /^content-type$/i.test(name) && !disabled)?.value
  const isForm = mediaTypeOf(declared ?? body.mediaType ?? '') === formType
  const fields = isForm && isPlainForm(body.text) ? formFieldsIn(body.text) : undefined
  return fields ? { ...request, body: { kind: 'form', mediaType: formType, fields } } : request
}
