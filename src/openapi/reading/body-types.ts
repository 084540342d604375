import { isJsonType, mediaTypeOf } from '../../base/media-type'
import { recordOf } from '../../base/record'
import type { MediaType } from '../document'
import { dereference } from '../references/resolve-reference'

/**
 * The types in which a body may come, by its `content`. The first counts unless somebody chooses: JSON where there is
 * any, else what the document names first.
 */
export const bodyTypes = (content: unknown): string[] =>
  Object.keys(recordOf(content)).toSorted((one, other) => rankOf(one) - rankOf(other))

const rankOf = (type: string): number =>
  mediaTypeOf(type) === 'application/json' ? 0 : isJsonType(type) ? 1 : 2

/** The type that counts, and what the document says of it. */
export function usualMedia(
  content: unknown,
  document: unknown,
): [type: string, media: MediaType] | undefined {
  const [type] = bodyTypes(content)
  return type === undefined ? undefined : [type, recordOf(dereference(recordOf(content)[type], document))]
}
