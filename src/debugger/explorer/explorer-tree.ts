/*
 * Builds the explorer's tree from the navigation tree and the saved quick requests, and leads from
 * a node back to its folder, operation or protocol. explorerTree makes copies of the nodes and
 * leaves the navigation tree as it was. Ids carry meaning: a "tag:" prefix marks a folder, and
 * folderOf relies on it.
 */
import type { TreeMetadata, TreeNode } from '../../base/tree'
import { navigationTreeOf } from '../../documents/active-document/active-spec'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import type { NavigationMetadata } from '../../openapi/navigation/node'
import { operationProtocol, type Protocol } from '../../openapi/operation-protocol'
import { findOperation } from '../../openapi/reading/operations'
import type { ScratchRequest } from '../../request/model/scratch-request'
import type { Translate } from '../../request/model/translate'

/** That of the navigation tree, or of a quick request (kind "scratch"). */
export interface ExplorerMetadata
  extends TreeMetadata,
    Pick<NavigationMetadata, 'path' | 'pointer' | 'operationId' | 'source'> {
  /**
   * The id of the request alone, without the "scratch:" that the node's id has in front.
   */
  scratchId?: string
  /**
   * Set here for quick requests; for an operation protocolOf works it out from the document.
   */
  protocol?: Protocol
}
export type ExplorerNode = TreeNode<ExplorerMetadata>

/**
 * Must equal the id that the navigation tree gives this section, as explorerTree finds the section
 * by it to rename it.
 */
export const specSectionId = 'section:apis'

/**
 * The document's operations in their folders, its webhooks, and the saved quick requests.
 *
 * @param names what a search finds an operation by as well, by "POST /orders"
 */
export function explorerTree(
  document: OpenApiDocument,
  requests: ScratchRequest[],
  t: Translate,
  names: ReadonlyMap<string, string> = new Map(),
): ExplorerNode[] {
  const sections = navigationTreeOf(document).root.children ?? []
  // Components are no requests, and a section without children would be an empty heading, so both
  // are left out.
  const shown = sections
    .filter(({ id, children }) => id !== 'section:components' && children?.length)
    .map(
      (node): ExplorerNode => ({
        ...namedByPath(node as ExplorerNode, names),
        ...(node.id === specSectionId && { name: t('apiNavigator.specGroup') }),
      }),
    )
  // Without saved requests their section is missing altogether, and not shown empty.
  if (requests.length === 0) return shown
  const quick: ExplorerNode = {
    id: 'section:quick',
    name: t('apiNavigator.quickRequests'),
    metadata: { kind: 'section', section: 'quick' },
    children: requests.map(({ id, title, suggestedPath, request, protocol }) => ({
      id: `scratch:${id}`,
      name: title || suggestedPath,
      metadata: { kind: 'scratch', scratchId: id, method: request.method, protocol },
    })),
  }
  return [...shown, quick]
}

/** An operation without a name of its own goes by its path: the method stands beside it anyway. */
function namedByPath(node: ExplorerNode, names: ReadonlyMap<string, string>): ExplorerNode {
  const { method, path } = node.metadata ?? {}
  // Method "post" and path "/orders" look up "POST /orders", so the keys of the map need the
  // method in capitals.
  const saved = method && names.get(`${method.toUpperCase()} ${path}`)
  // A node called "POST /orders" is shown as "/orders", while one called "Create order" keeps its
  // name.
  const isUnnamed = method !== undefined && node.name === `${method.toUpperCase()} ${path}`
  // Copies the node and, by recursion, those below it. The metadata is replaced only where there
  // is a saved text to search by.
  return {
    ...node,
    name: isUnnamed ? path! : node.name,
    children: node.children?.map((child) => namedByPath(child, names)),
    ...(saved && { metadata: { ...node.metadata, fields: saved } }),
  }
}

/**
 * The reverse of folderOf: "pets" becomes "tag:pets", and back.
 */
export const folderId = (name: string): string => `tag:${name}`

/**
 * Only the prefix is cut off, so "tag:a:b" gives "a:b". Null and ids such as "section:apis" give
 * null.
 */
export const folderOf = (nodeId: string | null): string | null =>
  nodeId?.startsWith('tag:') ? nodeId.slice('tag:'.length) : null

export function operationOf(document: OpenApiDocument, { metadata }: ExplorerNode): Operation | undefined {
  const { kind, path = '', method = '' } = metadata ?? {}
  // A webhook must be looked for in its own section, since paths and webhooks are separate maps of
  // the document.
  const section = kind === 'webhook' ? 'webhooks' : 'paths'
  return findOperation(document, { path, method }, section)?.operation
}

/**
 * The node's own protocol wins, so a quick request needs no document at all.
 */
export const protocolOf = (document: OpenApiDocument | null, node: ExplorerNode): Protocol =>
  node.metadata?.protocol ?? operationProtocol(document && operationOf(document, node))
