/*
 * Turns the flat tag list into nested folders: it indexes the tags by name, hangs each under its
 * parent, then copies the result out from the roots down.
 */
import type { Tag } from '../../openapi/document'
import { parentOf } from '../../openapi/tag-parent'

export interface Folder {
  name: string
  label: string
  children: Folder[]
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/** The folders that the tags make, sorted by what they are called. Each appears once, even among parents in a circle. */
export function folderTree(tags: Tag[]): Folder[] {
  const folders = new Map<string, Folder & { parent: string }>()
  for (const tag of tags) {
    const name = textOf(tag?.name)
    const label = textOf(tag?.summary) || textOf(tag?.['x-displayName']) || name
    // A repeated name replaces the earlier entry. An empty parent matches no folder, since
    // nameless tags are skipped.
    if (name) folders.set(name, { name, label, children: [], parent: parentOf(tag) ?? '' })
  }
  const sorted = [...folders.values()].sort((a, b) =>
    a.label.localeCompare(b.label, undefined, { numeric: true }),
  )
  for (const folder of sorted) folders.get(folder.parent)?.children.push(folder)

  const placed = new Set<Folder>()
  const place = (folder: Folder): Folder[] => {
    if (placed.has(folder)) return []
    placed.add(folder)
    return [{ ...folder, children: folder.children.flatMap(place) }]
  }
  // Roots go first. If A and B are each other's parent, neither is a root; the second pass places
  // A with B inside.
  return [...sorted.filter(({ parent }) => !folders.has(parent)), ...sorted].flatMap(place)
}
