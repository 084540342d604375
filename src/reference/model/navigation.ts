import { recordOf, textOf } from '../../base/record'
import type { Steps } from '../../base/steps'
import { type TreeMetadata, type TreeNode, walkTree } from '../../base/tree'
import { ownMember } from '../../openapi/document'
import { localKeys } from '../../openapi/references/local-reference'
import { isReference } from '../../openapi/references/resolve-reference'
import { introductionOf } from './document-terms'
import { type HeadingPlace, headingFinder } from './headings'
import type { ApiReference } from './load-api-reference'
import type { NavigationGroup } from './navigation-groups'
import { operationFinder, type ReferenceOperation } from './operations'
import { schemaFields } from './schema-fields'

/** What the viewer shows of a reference, in its order. */
export interface ViewerNavigation {
  tree: TreeNode[]
  operations: ReferenceOperation[]
  operationOf: (node: TreeNode) => ReferenceOperation | undefined
  /** Texts that describe no operation: how to sign in, what errors mean. They follow the introduction. */
  guides: NavigationGroup[]
  headingPlace: (link: string) => HeadingPlace | undefined
}

/** Leads to the beginning. */
export const introductionId = 'introduction'

export function* viewerNavigation(reference: ApiReference): Steps<ViewerNavigation> {
  const { document, navigationGroups } = reference
  const about = introductionOf(document?.info)
  const introduction = { id: introductionId, name: 'Introduction', metadata: { kind: 'text', fields: about } }
  const tree = [introduction, ...viewerTree(reference)]
  yield
  const operationOf = operationFinder(reference.operations)
  yield
  for (const { node } of walkTree(tree)) {
    const operation = node.metadata?.kind === 'operation' ? operationOf(node) : undefined
    if (operation) node.metadata = withFields(node.metadata, () => fieldNames(operation, document))
    else if (node.metadata?.kind === 'tag')
      node.metadata = { ...node.metadata, fields: textOf(node.metadata.description) }
    yield
  }
  const operations = navigationOrder(tree, reference.operations, operationOf)
  const guides = navigationGroups.filter((group) => group.operations.length === 0)
  return { tree, operations, operationOf, guides, headingPlace: headingFinder(about, guides, operations) }
}

/** Only a search reads them, and those of a large document take longer than the rest of it. */
function withFields(metadata: TreeMetadata | undefined, find: () => string): TreeMetadata {
  let found: string | undefined
  return {
    ...metadata,
    get fields() {
      found ??= find()
      return found
    },
  }
}

export function* findFields({ tree }: ViewerNavigation): Steps<void> {
  for (const { node } of walkTree(tree)) {
    void node.metadata?.fields
    yield
  }
}

/** Of parameters and bodies, as far as a reader sees them without opening one, and what the bodies are called. */
function fieldNames({ parameters, requestBody, responses }: ReferenceOperation, document: unknown): string {
  const bodies = [requestBody, ...responses.values()].flatMap((body) =>
    Object.values(recordOf(body?.content)),
  )
  const schemas = bodies.map((media) => ownMember(media, 'schema') ?? ownMember(media, 'itemSchema'))
  const fields = schemas.flatMap((schema) => schemaFields(schema, document))
  const called = schemas
    .flatMap((schema) => [schema, ownMember(schema, 'items')])
    .flatMap((schema) => (isReference(schema) ? (localKeys(document, schema.$ref)?.at(-1) ?? []) : []))
  return [
    ...new Set([...parameters.map(({ name }) => name), ...fields.map(({ name }) => name), ...called]),
  ].join('\n')
}

/** The tree as the viewer shows it: untagged operations at the top, those without a name by their path. */
export function viewerTree({ tree, operations, document }: ApiReference): TreeNode[] {
  const tags = ownMember(document, 'tags')
  const hasTagOther =
    operations.some((operation) => operation.tags.includes('Other')) ||
    (Array.isArray(tags) && tags.some((tag) => ownMember(tag, 'name') === 'Other'))

  const normalise = (nodes: TreeNode[]): TreeNode[] =>
    nodes.flatMap((node) => {
      const { metadata = {}, children } = node
      const isUntagged = node.id === 'tag:Other' && metadata.kind === 'tag'
      if (isUntagged && (metadata.source === 'fallback' || !hasTagOther)) return normalise(children ?? [])
      const isUnnamed = node.name === `${metadata.method?.toUpperCase()} ${metadata.path}`
      return {
        ...node,
        name: isUnnamed ? String(metadata.path) : node.name,
        children: children && normalise(children),
      }
    })
  return normalise(tree)
}

/** The operations as the tree lists them, each once; those that the tree leaves out follow. */
export function navigationOrder(
  tree: TreeNode[],
  operations: ReferenceOperation[],
  find = operationFinder(operations),
): ReferenceOperation[] {
  const ordered = new Set<ReferenceOperation>()
  for (const { node } of walkTree(tree)) {
    const operation = node.metadata?.kind === 'operation' ? find(node) : undefined
    if (operation) ordered.add(operation)
  }
  return [...new Set([...ordered, ...operations])]
}
