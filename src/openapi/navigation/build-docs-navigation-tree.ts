import { isRecord, type JsonObject, listOf } from '../../base/record'
import type { Steps } from '../../base/steps'
import { sortTreeNodes, walkTree } from '../../base/tree'
import { foldersOf } from './folders'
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
import { nestsTags, readTags } from './tags'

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
  const nodes = yield* sections(document, operations, toNode, warnings)
  const webhooks = showWebhooks ? yield* collectOperations(document, 'webhooks', showInternal) : []
  if (webhooks.length > 0)
    nodes.push(webhooksNode(webhooks.map((record) => toNode(record, 'Webhooks', 'section'))))
  const schemas = showComponents ? schemaNodes(document, showInternal) : []
  if (schemas.length > 0) nodes.push(componentsNode(schemas))
  return navigationTree('API Documentation', sortTreeNodes(countOperations(nodes)), warnings)
}

/** What a reader finds under a heading; operations without a tag come last, or join those that somebody calls "Other". */
function* sections(
  document: JsonObject,
  operations: OperationRecord[],
  toNode: (record: OperationRecord, tag: string, source: NavigationSource) => NavigationNode,
  warnings: string[],
): Steps<NavigationNode[]> {
  const untagged = operations.filter(({ tags }) => tags.length === 0)
  const isFolder =
    readTags(document).some(({ name }) => name === other) ||
    operations.some(({ tags }) => tags.includes(other))
  const isGrouped = listOf(document['x-tagGroups']).length > 0 && !nestsTags(document)
  const joins = isFolder && !isGrouped
  const placed = joins
    ? operations.map((record) => (record.tags.length > 0 ? record : { ...record, tags: [other] }))
    : operations
  const folders = withoutEmpty(yield* foldersOf(document, groupByTag(placed), toNode, warnings))
  if (joins || untagged.length === 0) return folders
  const last: NavigationNode = {
    id: `tag:${other}`,
    name: other,
    order: Number.MAX_SAFE_INTEGER,
    children: sortTreeNodes(untagged.map((record) => toNode(record, other, 'fallback'))),
    metadata: { source: 'fallback', kind: 'tag' },
  }
  return [...folders, last]
}

/** A heading that others stand under says something by itself, and so does a chapter of a guide, which is only text. */
const withoutEmpty = (nodes: NavigationNode[]): NavigationNode[] =>
  nodes
    .filter(({ metadata, children }) => !isPlainTag(metadata) || (children ?? []).length > 0)
    .map((node) =>
      node.metadata?.kind === 'tag-group' ? { ...node, children: withoutEmpty(node.children ?? []) } : node,
    )

const isPlainTag = (metadata: NavigationNode['metadata']): boolean =>
  metadata?.kind === 'tag' && metadata.source !== 'oas32-parent' && !metadata.description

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
