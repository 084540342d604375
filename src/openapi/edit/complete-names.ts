import { listOf, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { type OpenApiDocument, ownMember, setMember, type Tag } from '../document'
import { getOperation, listOperations, withOperation } from '../path-item'
import { withMemberBeforePaths } from './before-paths'

/**
 * The document with an `operationId` for each operation that `before` did not have, and with the tags declared that
 * these bring along. What stood there has the names that its user wants; a tag of which nothing else is said goes with the
 * last of its operations.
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
  const [had, has] = [before, document].map(tagsOfOperations) as [Set<unknown>, Set<unknown>]
  const tags = listOf(document.tags).filter((tag) => {
    const { name, ...others } = recordOf(tag)
    return !had.has(name) || has.has(name) || Object.keys(others).length > 0
  })
  const declared = tags.map((tag) => recordOf(tag).name)
  const used = new Set(added.flatMap(({ operation }) => listOf(operation.tags)))
  const missing = [...used].filter((name) => !declared.includes(name)).map((name) => ({ name }))
  if (missing.length === 0 && tags.length === listOf(document.tags).length) return { ...document, paths }
  return { ...withMemberBeforePaths(document, 'tags', [...tags, ...missing] as Tag[]), paths }
}

const tagsOfOperations = ({ paths = {} }: Pick<OpenApiDocument, 'paths'> = {}) =>
  new Set(
    Object.values(paths).flatMap((item) => listOperations(item).flatMap(([, { tags }]) => listOf(tags))),
  )

/** "GET /users/{id}/pets" is getUsersByIdPets. */
function idFor(method: string, path: string): string {
  const words = path.replace(/\{/g, '/by/').match(/[\p{L}\p{N}]+/gu) ?? ['root']
  return method.toLowerCase() + words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join('')
}
