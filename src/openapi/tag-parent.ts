import type { OpenApiDocument, Tag } from './document'
import { readText } from './navigation/read-members'
import { detectVersion } from './version'

/** Since 3.2 a tag names its parent; in older documents only an extension may. */
const extension = 'x-parent'

export const parentOf = (tag: Tag | undefined): string | undefined =>
  readText(tag?.parent) ?? readText(tag?.[extension])

/** The tag below another one, or below none, as its document may say it. */
export function withParent(document: OpenApiDocument, tag: Tag, parent: string | undefined): Tag {
  if (parentOf(tag) === parent) return tag
  const member = detectVersion(document) === '3.2' ? 'parent' : extension
  const { [member === 'parent' ? extension : 'parent']: _, ...rest } = tag
  if (parent !== undefined) return { ...rest, [member]: parent }
  const { [member]: __, ...loose } = rest
  return loose
}
