import { isRecord, type JsonObject } from '../../base/record'
import { mapInSteps, type Steps } from '../../base/steps'
import { sortTreeNodes, walkTree } from '../../base/tree'
import {
  type NavigationNode,
  type NavigationSource,
  type NavigationTree,
  navigationTree,
  noDocument,
} from './node'
import { operationDetails } from './operation-details'
import { collectOperations, groupByTag, type OperationRecord, operationNode } from './operations'
import { readText } from './read-members'
import { schemaNodes } from './schemas'
import { readTagGroups, type TagGroup } from './tag-groups'
import { buildTagForest, nestsTags, readTags, type TagNode, undeclaredTags } from './tags'

export interface DocsNavigationOptions {
  showInternal?: boolean
  showComponents?: boolean
  /** What the API calls: whoever builds the receiver reads here what comes. */
  showWebhooks?: boolean
  /** Adds parameters, request body and responses below each operation. */
  expandOperationDetails?: boolean
}

/** Where operations without a tag go. */
const other = 'Other'

/** The table of contents of the reference documentation; every node counts the operations in it. */
export function* buildDocsNavigationTree(
  document: unknown,
  {
    showInternal = false,
    showComponents = false,
    showWebhooks = true,
    expandOperationDetails = false,
  }: DocsNavigationOptions = {},
): Steps<NavigationTree> {
  if (!isRecord(document)) return navigationTree('API Documentation', [], [noDocument])
  const warnings: string[] = []
  const operations = yield* collectOperations(document, 'paths', showInternal)
  const toNode = (record: OperationRecord, tag: string, source: NavigationSource): NavigationNode => {
    const node = operationNode(record, tag, source)
    const metadata = { ...node.metadata!, description: readText(record.operation.description) }
    const details = expandOperationDetails ? operationDetails(record.operation, record.metadata.pointer) : []
    return { ...node, metadata, ...(details.length > 0 && { children: details }) }
  }
  const nodes = yield* groupOperations(document, operations, toNode, warnings)
  const webhooks = showWebhooks ? yield* collectOperations(document, 'webhooks', showInternal) : []
  if (webhooks.length > 0)
    nodes.push(webhooksNode(webhooks.map((record) => toNode(record, 'Webhooks', 'section'))))
  const schemas = showComponents ? schemaNodes(document, showInternal) : []
  if (schemas.length > 0) nodes.push(componentsNode(schemas))
  return navigationTree('API Documentation', sortTreeNodes(countOperations(nodes)), warnings)
}

/** By the tags' parents, else by "x-tagGroups", else one folder a tag. */
function* groupOperations(
  document: JsonObject,
  operations: OperationRecord[],
  toNode: (record: OperationRecord, tag: string, source: NavigationSource) => NavigationNode,
  warnings: string[],
): Steps<NavigationNode[]> {
  const hasUntagged = operations.some(({ tags }) => tags.length === 0)
  const used = groupByTag(
    operations.map((record) => (record.tags.length > 0 ? record : { ...record, tags: [other] })),
  )
  const declared = readTags(document)
  const places = new Map<string, number>()
  for (const [index, { name }] of declared.entries()) if (!places.has(name)) places.set(name, index)
  const displayName = (tag: string) => declared[places.get(tag) ?? -1]?.displayName ?? tag
  const tagNode = (tag: string, source: NavigationSource, order?: number, description?: string): TagNode => ({
    id: `tag:${tag}`,
    name: displayName(tag),
    order,
    children: sortTreeNodes((used.get(tag) ?? []).map((record) => toNode(record, tag, source))),
    metadata: { description, source, kind: 'tag' },
  })
  const otherNode = () => tagNode(other, 'fallback', Number.MAX_SAFE_INTEGER)

  if (nestsTags(document)) {
    const tags = [...declared, ...undeclaredTags(declared, used.keys()).filter(({ name }) => name !== other)]
    const forest = buildTagForest(
      tags,
      ({ name, order, description }) => tagNode(name, 'oas32-parent', order, description),
      warnings,
    )
    return used.has(other) && !places.has(other) ? [...forest, otherNode()] : forest
  }

  const tagGroups = document['x-tagGroups']
  if (Array.isArray(tagGroups) && tagGroups.length > 0) {
    const groupNode = ({ name, tags, groups, level }: TagGroup): NavigationNode => ({
      id: `tag-group:${name}`,
      name,
      order: 1000 * level,
      children: sortTreeNodes([
        ...tags.filter((tag) => used.has(tag)).map((tag) => tagNode(tag, 'tag-group', places.get(tag))),
        ...groups.map(groupNode),
      ]),
      metadata: { source: 'tag-group', kind: 'tag-group' },
    })
    const asWritten = (value: unknown) => (typeof value === 'string' ? value : undefined)
    const nodes = readTagGroups(tagGroups, asWritten, warnings).map(groupNode)
    return hasUntagged ? [...nodes, otherNode()] : nodes
  }

  return yield* mapInSteps(used.keys(), (tag) =>
    tagNode(tag, 'tag', tag === other ? Number.MAX_SAFE_INTEGER : places.get(tag)),
  )
}

const webhooksNode = (children: NavigationNode[]): NavigationNode => ({
  id: 'section:webhooks',
  name: 'Webhooks',
  order: Number.MAX_SAFE_INTEGER,
  children: sortTreeNodes(children),
  metadata: { source: 'section', kind: 'section', section: 'webhooks' },
})

const componentsNode = (schemas: [NavigationNode, JsonObject][]): NavigationNode => ({
  id: 'section:components',
  name: 'Components',
  order: Number.MAX_SAFE_INTEGER - 1,
  children: sortTreeNodes(
    schemas.map(([node, schema]) => ({
      ...node,
      metadata: { ...node.metadata!, description: readText(schema.description) },
    })),
  ),
  metadata: { source: 'tag', kind: 'component' },
})

/** Copies of the nodes that know how many operations are in them. */
function countOperations(nodes: NavigationNode[]): NavigationNode[] {
  const copies = new Map<NavigationNode, NavigationNode>()
  // From the leaves up, without recursion: tags may be nested as deep as a document likes.
  for (const { node } of [...walkTree(nodes)].reverse()) {
    const { children: old = [], metadata, ...rest } = node
    const children = old.map((child) => copies.get(child)!)
    const own = metadata!.kind === 'operation' ? 1 : 0
    const operationCount = children.reduce((sum, child) => sum + child.metadata!.operationCount!, own)
    copies.set(node, {
      ...rest,
      ...(children.length > 0 && { children }),
      metadata: { ...metadata!, operationCount },
    })
  }
  return nodes.map((node) => copies.get(node)!)
}
