import { isRecord, type JsonObject } from '../../base/record'
import { mapInSteps, type Steps } from '../../base/steps'
import { sortTreeNodes } from '../../base/tree'
import {
  type NavigationMetadata,
  type NavigationNode,
  type NavigationSource,
  type NavigationTree,
  navigationTree,
  noDocument,
} from './node'
import { collectOperations, groupByTag, type OperationRecord, operationNode } from './operations'
import { readOrder, readText } from './read-members'
import { schemaNodes } from './schemas'
import { readTagGroups, type TagGroup } from './tag-groups'
import { buildTagForest, nestsTags, readTags, type TagNode, type TagRecord, undeclaredTags } from './tags'

export interface NavigationOptions {
  showInternal?: boolean
  showComponents?: boolean
  showWebhooks?: boolean
}

/** The tree of the workspace's navigators and pickers: "APIs", "Webhooks" and "Components". */
export function* buildNavigationTree(
  document: unknown,
  { showInternal = false, showComponents = true, showWebhooks = true }: NavigationOptions = {},
): Steps<NavigationTree> {
  if (!isRecord(document)) return navigationTree('OpenAPI', [], [noDocument])
  const warnings: string[] = []
  const operations = yield* collectOperations(document, 'paths', showInternal)
  const untagged = operations
    .filter(({ tags }) => tags.length === 0)
    .map((operation) => operationNode(operation, 'root', 'fallback'))
  const folders = yield* groupOperations(document, groupByTag(operations), warnings)
  const webhooks = (showWebhooks ? yield* collectOperations(document, 'webhooks', showInternal) : []).map(
    webhookNode,
  )
  yield
  const schemas = showComponents ? schemaNodes(document, showInternal).map(([node]) => node) : []
  yield
  const children = [
    section('apis', 'APIs', 0, [...folders, ...untagged]),
    ...(webhooks.length > 0 ? [section('webhooks', 'Webhooks', Number.MAX_SAFE_INTEGER - 2, webhooks)] : []),
    ...(schemas.length > 0
      ? [section('components', 'Components', Number.MAX_SAFE_INTEGER - 1, schemas)]
      : []),
  ]
  return navigationTree('OpenAPI', children, warnings)
}

const section = (
  name: NonNullable<NavigationMetadata['section']>,
  title: string,
  order: number,
  children: NavigationNode[],
): NavigationNode => ({
  id: `section:${name}`,
  name: title,
  order,
  children: sortTreeNodes(children),
  metadata: { kind: 'section', source: 'section', section: name },
})

/** By the tags' parents, else by "x-tagGroups", else one folder a tag. */
function* groupOperations(
  document: JsonObject,
  used: Map<string, OperationRecord[]>,
  warnings: string[],
): Steps<NavigationNode[]> {
  const declared = readTags(document)
  const tags = [...declared, ...undeclaredTags(declared, used.keys())]
  const tagNode = ({ name, displayName }: TagRecord, source: NavigationSource, order?: number): TagNode => ({
    id: `tag:${name}`,
    name: displayName,
    order,
    children: sortTreeNodes(
      (used.get(name) ?? []).map((operation) => operationNode(operation, name, source)),
    ),
    metadata: { source, kind: 'tag' },
  })
  if (nestsTags(document)) {
    return buildTagForest(tags, (tag) => tagNode(tag, 'oas32-parent', tag.order), warnings)
  }

  const groups = readTagGroups(document['x-tagGroups'], readText, warnings)
  if (groups.length === 0) {
    return yield* mapInSteps(tags.entries(), ([index, tag]) => tagNode(tag, 'tag', tag.order ?? index))
  }
  const byName = new Map(tags.toReversed().map((tag) => [tag.name, tag]))
  /** Folders within a group; their parents may be elsewhere. */
  const nested = (names: string[]) =>
    buildTagForest(
      [...new Set(names)].flatMap((name) => {
        const tag = byName.get(name)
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

const webhookNode = ({ name, order, metadata }: OperationRecord): NavigationNode => ({
  id: `webhook:${metadata.path}:${metadata.method}`,
  name,
  order,
  metadata: { ...metadata, source: 'tag', kind: 'webhook' },
})
