import { listOf, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { type OpenApiDocument, ownMember, setMember, type Tag } from '../document'
import { getOperation, listOperations, withOperation } from '../path-item'
import { withMemberBeforePaths } from './before-paths'

/**
 * The document with an `operationId` for each operation that `before` did not have, and with the tags declared that
 * these bring along. What stood there has the names that its user wants.
 */
export function completeNames(document: OpenApiDocument, before?: OpenApiDocument): OpenApiDocument {
  const all = Object.entries(document.paths ?? {}).flatMap(([path, item]) =>
    listOperations(item).map(([method, operation]) => ({ path, method, operation })),
  )
  const added = all.filter(({ path, method }) => !getOperation(ownMember(before?.paths, path), method))
  const ids = new Set(all.map(({ operation }) => operation.operationId))
  const paths = { ...document.paths }
  for (const { path, method, operation } of added) {
    if (operation.operationId) continue
    const operationId = uniqueName(idFor(method, path), (id) => ids.has(id))
    ids.add(operationId)
    setMember(paths, path, withOperation(paths[path], method, { operationId, ...operation }))
  }
  const tags = listOf(document.tags)
  const declared = tags.map((tag) => recordOf(tag).name)
  const used = new Set(added.flatMap(({ operation }) => listOf(operation.tags)))
  const missing = [...used].filter((name) => !declared.includes(name)).map((name) => ({ name }))
  if (missing.length === 0) return { ...document, paths }
  return { ...withMemberBeforePaths(document, 'tags', [...tags, ...missing] as Tag[]), paths }
}

/** "GET /users/{id}/pets" is getUsersByIdPets. */
function idFor(method: string, path: string): string {
  const words = path.replace(/\{/g, '/by/').match(/[\p{L}\p{N}]+/gu) ?? ['root']
  return method.toLowerCase() + words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join('')
}
