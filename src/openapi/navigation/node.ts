import type { TreeMetadata, TreeNode } from '../../base/tree'

export interface NavigationMetadata extends TreeMetadata {
  kind:
    | 'root'
    | 'section'
    | 'tag-group'
    | 'tag'
    | 'operation'
    | 'webhook'
    | 'schema'
    | 'component'
    | 'parameters'
    | 'parameter'
    | 'request-body'
    | 'content'
    | 'responses'
    | 'response'
  /** Which way of grouping put the node where it stands. */
  source?: NavigationSource
  section?: 'apis' | 'webhooks' | 'components'
  method?: string
  /** Key in `paths`, or the name of a webhook. */
  path?: string
  operationId?: string
  summary?: string
  description?: string
  /** Of a tag, as the document has it. */
  externalDocs?: unknown
  /** Names the node's object in the document, each key percent-encoded. Not a JSON Pointer. */
  pointer?: string
  statusCode?: string
  contentType?: string
  paramIn?: string
  /** In documentation trees: operations at or below the node. */
  operationCount?: number
}

export type NavigationSource = 'section' | 'oas32-parent' | 'tag-group' | 'tag' | 'fallback'
export type NavigationNode = TreeNode<NavigationMetadata>

export interface NavigationTree {
  root: NavigationNode
  /** Problems in the document's tags and tag groups, in English. */
  warnings: string[]
}

export const navigationTree = (
  name: string,
  children: NavigationNode[],
  warnings: string[],
): NavigationTree => ({ root: { id: 'root', name, children, metadata: { kind: 'root' } }, warnings })

export const noDocument = 'Document is null or not an object.'
