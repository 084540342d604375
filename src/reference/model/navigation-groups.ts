import { textOf } from '../../base/record'
import { type TreeNode, walkTree } from '../../base/tree'
import { fragmentKeys } from '../../openapi/json-pointer'
import { isSameTag, operationFinder, type ReferenceOperation } from './operations'

/** The operations of one folder; an operation with several tags stands in each of their groups. */
export interface NavigationGroup {
  id: string
  label: string
  description?: string
  externalDocs?: unknown
  /** None in a chapter of a guide, which is only text. */
  operations: ReferenceOperation[]
}

/** The folder that a link such as "#tag/limits" means; for its readers it may be called something else. */
export function linkedGroup(groups: readonly NavigationGroup[], link: string): NavigationGroup | undefined {
  const [section, name = '', ...rest] = fragmentKeys(link.replace(/^#\/?/, '/'))
  if (section !== 'tag' || rest.length > 0) return undefined
  return groups.find(({ id }) => isSameTag(id.replace(/^tag:/, ''), name))
}

/** What has no tag is found there, in the reader's language. */
export const untagged = 'Other'

/** The folders of the documentation one after the other, with what stands in them itself. None of the operations is lost. */
export function groupOperations(
  tree: readonly TreeNode[],
  operations: ReferenceOperation[],
): NavigationGroup[] {
  const find = operationFinder(operations)
  const groups: NavigationGroup[] = []
  for (const { node } of walkTree([...tree])) {
    const children = (node.children ?? []).filter(({ metadata }) => metadata?.kind === 'operation')
    const own = children.flatMap((child) => find(child) ?? [])
    const description = node.metadata?.kind === 'tag' ? textOf(node.metadata.description) : ''
    if (own.length === 0 && !description) continue
    const { externalDocs } = node.metadata ?? {}
    groups.push({
      id: node.id,
      label: node.name,
      operations: own,
      ...(description && { description }),
      ...(externalDocs !== undefined && { externalDocs }),
    })
  }
  const listed = new Set(groups.flatMap((group) => group.operations))
  const left = operations.filter((operation) => !listed.has(operation))
  const other = groups.find(({ label }) => label === untagged)
  if (other) other.operations.push(...left)
  else if (left.length > 0) groups.push({ id: untagged, label: untagged, operations: left })
  return groups
}
