import { type JsonObject, recordOf, textOf } from '../../base/record'
import { ownMember } from '../../openapi/document'

/** How a list or an object is written as text, where the document says so. */
export const spelling = (holder: JsonObject): string[] =>
  ['style', 'explode', 'allowReserved', 'deprecated'].flatMap((key) => {
    const value = holder[key]
    if (typeof value === 'boolean')
      return key === 'explode' || value ? [value ? key : `${key}: ${value}`] : []
    return typeof value === 'string' ? [`${key}: ${value}`] : []
  })

export interface FieldSpelling {
  name: string
  mediaType?: string
  ways: string[]
}

/** How the parts of a form are written, where that is not for their types to say. */
export const fieldSpellings = (media: unknown): FieldSpelling[] =>
  Object.entries(recordOf(ownMember(media, 'encoding'))).flatMap(([name, encoding]) => {
    const { contentType, ...others } = recordOf(encoding)
    const mediaType = textOf(contentType)
    const ways = spelling(others)
    return mediaType || ways.length > 0 ? [{ name, ...(mediaType && { mediaType }), ways }] : []
  })
