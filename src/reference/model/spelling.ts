import { type JsonObject, recordOf, textOf } from '../../base/record'
import { ownMember, type Parameter } from '../../openapi/document'
import { follow } from '../../openapi/references/resolve-reference'
import { asWritten, serializeParameter } from '../../snippets/serialize-parameter'

/** How a list or an object is written as text, where the document says so. */
export const spelling = (holder: JsonObject): string[] =>
  ['style', 'explode', 'allowReserved', 'deprecated'].flatMap((key) => {
    const value = holder[key]
    if (typeof value === 'boolean')
      return key === 'explode' || value ? [value ? key : `${key}: ${value}`] : []
    return typeof value === 'string' ? [`${key}: ${value}`] : []
  })

/** A list in the query as it is sent: "tags=a&tags=b" or "tags=a,b". Readers can't guess which. */
export function listSpelling(
  { name, in: place, schema, style, explode }: Parameter,
  document: unknown,
): string | undefined {
  const isList = recordOf(follow(schema, document)).type === 'array'
  if (!isList || place !== 'query') return undefined
  const value = ['a', 'b']
  const pairs = serializeParameter({ name: textOf(name), in: place, value, style, explode }, asWritten)
  return pairs.map(([key, text]) => `${key}=${text}`).join('&')
}

export interface FieldSpelling {
  name: string
  mediaType?: string
  ways: string[]
}

/** How the parts of a form are written, where that is not for their types to say. */
export const fieldSpellings = (media: unknown): FieldSpelling[] =>
  Object.entries(recordOf(ownMember(media, 'encoding'))).flatMap(([name, encoding]) => {
    const { contentType, headers, ...others } = recordOf(encoding)
    const mediaType = textOf(contentType)
    const wanted = Object.entries(recordOf(headers)).map(
      ([header, about]) => `header ${header}${recordOf(about).required === true ? ' (required)' : ''}`,
    )
    const ways = [...spelling(others), ...wanted]
    return mediaType || ways.length > 0 ? [{ name, ...(mediaType && { mediaType }), ways }] : []
  })
