import { isRecord, type JsonObject } from '../../base/record'

export interface TagGroup {
  name: string
  tags: string[]
  groups: TagGroup[]
  /** The entry of the document, its place among its siblings and its level, from 0. */
  entry: JsonObject
  index: number
  level: number
}

const deepestLevel = 128
const mostGroups = 10_000

/**
 * Reads "x-tagGroups" with the groups nested in it. YAML aliases can make a list contain itself.
 *
 * @param readName what counts as the name of a group or tag
 */
export function readTagGroups(
  value: unknown,
  readName: (value: unknown) => string | undefined,
  warnings: string[],
): TagGroup[] {
  let left = mostGroups
  const open = new Set<unknown>()

  const read = (list: unknown, level: number): TagGroup[] => {
    if (!Array.isArray(list)) return []
    if (level === deepestLevel || open.has(list)) {
      warnings.push('Nested tag groups were truncated at a cycle or the 128-level limit.')
      return []
    }
    open.add(list)
    const groups: TagGroup[] = []
    for (const [index, entry] of list.entries()) {
      if (left <= 0) {
        if (left-- === 0) warnings.push('Tag group limit (10,000) reached; remaining groups were omitted.')
        break
      }
      const name = isRecord(entry) ? readName(entry.name) : undefined
      if (name === undefined) continue
      left--
      const tags = Array.isArray(entry.tags) ? entry.tags.flatMap((tag: unknown) => readName(tag) ?? []) : []
      groups.push({ name, tags, groups: read(entry.groups, level + 1), entry, index, level })
    }
    open.delete(list)
    return groups
  }
  return read(value, 0)
}
