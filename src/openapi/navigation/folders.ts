/*
 * Decides how operations are put into folders and builds those folders for both navigation trees.
 * Declared and undeclared tags are joined into one list, then the first way that applies wins:
 * parents among the tags, tag groups, or a flat list. The caller supplies the operations by tag
 * and a function that makes a node of each, so the trees can differ in their leaves but not in
 * their folders. Problems go into the caller's warnings array.
 */
import type { JsonObject } from '../../base/record'
import { mapInSteps, type Steps } from '../../base/steps'
import { sortTreeNodes } from '../../base/tree'
import type { NavigationNode, NavigationSource } from './node'
import type { OperationRecord } from './operations'
import { readOrder, readText } from './read-members'
import { readTagGroups, type TagGroup } from './tag-groups'
import { buildTagForest, nestsTags, readTags, type TagNode, type TagRecord, undeclaredTags } from './tags'

/**
 * The folders of a document, in the order and by the names that all its readers see: by the tags' parents, else by
 * "x-tagGroups", else one folder a tag.
 *
 * @param used the operations of each tag
 */
export function* foldersOf(
  document: JsonObject,
  used: ReadonlyMap<string, OperationRecord[]>,
  toNode: (record: OperationRecord, tag: string, source: NavigationSource) => NavigationNode,
  warnings: string[],
): Steps<NavigationNode[]> {
  const declared = readTags(document)
  // Undeclared tags follow the declared ones, so their indexes are higher: after two declared tags
  // the first undeclared one has index 2.
  const tags = [...declared, ...undeclaredTags(declared, used.keys())]
  const tagNode = (
    { name, displayName, description, externalDocs }: TagRecord,
    source: NavigationSource,
    order?: number,
  ): TagNode => ({
    id: `tag:${name}`,
    name: displayName,
    order,
    children: sortTreeNodes((used.get(name) ?? []).map((operation) => toNode(operation, name, source))),
    metadata: {
      ...(description && { description }),
      ...(externalDocs !== undefined && { externalDocs }),
      source,
      kind: 'tag',
    },
  })
  // The source matters later: the documentation tree keeps an empty tag marked "oas32-parent" but
  // drops other empty tags without a description.
  if (nestsTags(document)) {
    return buildTagForest(tags, (tag) => tagNode(tag, 'oas32-parent', tag.order), warnings)
  }

  const groups = readTagGroups(document['x-tagGroups'], readText, warnings)
  if (groups.length === 0) {
    return yield* mapInSteps(tags.entries(), ([index, tag]) => tagNode(tag, 'tag', tag.order ?? index))
  }
  // A Map keeps the last value set for a key, so reversing the list lets the first declaration of
  // a repeated tag win.
  const byName = new Map(tags.toReversed().map((tag) => [tag.name, tag]))
  /** Folders within a group; their parents may be elsewhere. */
  const nested = (names: string[]) =>
    buildTagForest(
      [...new Set(names)].flatMap((name) => {
        const tag = byName.get(name)
        // A parent outside the group is cleared, since the forest would otherwise report it as
        // unknown and warn.
        const isInside = tag?.parent !== undefined && names.includes(tag.parent)
        return tag ? { ...tag, parent: isInside ? tag.parent : undefined } : []
      }),
      (tag) => tagNode(tag, 'tag-group'),
      warnings,
    )
  const groupNode = ({ name, tags, groups, entry, index }: TagGroup): NavigationNode => ({
    id: `tag-group:${name}`,
    name,
    order: readOrder(entry) ?? index,
    children: sortTreeNodes([...nested(tags), ...groups.map(groupNode)]),
    metadata: { source: 'tag-group', kind: 'tag-group' },
  })
  return groups.map(groupNode)
}
