import { isRecord } from '../../base/record'
import { ownMember } from '../../openapi/document'
import type { ReferenceOperation } from './operations'

/** The operations of one tag; an operation with several tags stands in each of their groups. */
export interface NavigationGroup {
  id: string
  label: string
  description?: string
  operations: ReferenceOperation[]
}

const untagged = 'Other'
/** What the API calls stands by itself: nobody calls it. */
const incoming = 'Webhooks'

export function groupOperations(document: unknown, operations: ReferenceOperation[]): NavigationGroup[] {
  const declared = new Map<string, { description?: string; order: number }>()
  const tags = ownMember(document, 'tags')
  for (const [order, tag] of Array.isArray(tags) ? tags.entries() : []) {
    if (!isRecord(tag) || typeof tag.name !== 'string' || tag.name === '') continue
    const { name, description } = tag
    declared.set(name, { order, description: typeof description === 'string' ? description : undefined })
  }

  const groups = new Map<string, NavigationGroup>()
  for (const operation of operations) {
    for (const tag of operation.isIncoming
      ? [incoming]
      : operation.tags.length > 0
        ? operation.tags
        : [untagged]) {
      let group = groups.get(tag)
      if (!group) {
        group = { id: tag, label: tag, description: declared.get(tag)?.description, operations: [] }
        groups.set(tag, group)
      }
      group.operations.push(operation)
    }
  }

  const order = ({ label }: NavigationGroup) =>
    label === incoming || label === untagged
      ? Number.MAX_SAFE_INTEGER
      : (declared.get(label)?.order ?? Number.MAX_SAFE_INTEGER - 1)
  return [...groups.values()].sort((a, b) => order(a) - order(b) || a.label.localeCompare(b.label))
}
