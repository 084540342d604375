/*
 * Turns a parsed API document into one tree with up to three sections: operations, webhooks and
 * schemas. The builder is a generator, so whoever runs it decides when each step goes on, and the
 * tree is its return value. Operations are collected once and used twice, grouped by tag for the
 * folders and filtered for those without a tag, which stand beside the folders. The folder builder
 * writes its complaints into the shared warnings array, which ends up in the result.
 */
import { isRecord } from '../../base/record'
import type { Steps } from '../../base/steps'
import { sortTreeNodes } from '../../base/tree'
import { foldersOf } from './folders'
import {
  type NavigationMetadata,
  type NavigationNode,
  type NavigationTree,
  navigationTree,
  noDocument,
} from './node'
import { collectOperations, groupByTag, type OperationRecord, operationNode } from './operations'
import { schemaNodes } from './schemas'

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
  // The tag part of the id is "root" here, so an untagged operation "health" becomes
  // "op:root:health".
  const untagged = operations
    .filter(({ tags }) => tags.length === 0)
    .map((operation) => operationNode(operation, 'root', 'fallback'))
  const folders = yield* foldersOf(document, groupByTag(operations), operationNode, warnings)
  const webhooks = (showWebhooks ? yield* collectOperations(document, 'webhooks', showInternal) : []).map(
    webhookNode,
  )
  yield
  const schemas = showComponents ? schemaNodes(document, showInternal).map(([node]) => node) : []
  yield
  // APIs stays even when it has no children, while the other two sections appear only with
  // content.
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

/**
 * The id has no tag part, unlike an operation's, because a webhook is placed once whatever its
 * tags: "webhook:sold:post".
 */
const webhookNode = ({ name, order, metadata }: OperationRecord): NavigationNode => ({
  id: `webhook:${metadata.path}:${metadata.method}`,
  name,
  order,
  metadata: { ...metadata, source: 'tag', kind: 'webhook' },
})
