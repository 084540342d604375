import { isRecord } from '../../base/record'
import { type OpenApiDocument, type Operation, ownMember, type Tag } from '../../openapi/document'
import { isMethodToken, withOperation } from '../../openapi/path-item'
import { plainCopy } from '../../openapi/plain-copy'
import { findOperation } from '../../openapi/reading/operations'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { withParent } from '../../openapi/tag-parent'
import { withVersionForMethod } from '../../openapi/version-for-method'

export interface NewOperation {
  path: string
  method: string
  operation?: Operation
  /** The operation's only tag. */
  folder?: string
  newFolders?: { name?: string; parent?: string }[]
  /** Replaces what stands at the path and method. */
  overwrite?: boolean
}

/**
 * A new document with the operation in it. What stays the same is shared with the given document. Every failure has a
 * message for the user.
 */
export function addOperationToDocument(document: OpenApiDocument, added: NewOperation): OpenApiDocument {
  const { operation = {}, newFolders = [], overwrite = false } = added
  const method = added.method.toLowerCase()
  if (!isMethodToken(method)) throw new Error(`Unsupported HTTP method "${added.method}".`)
  const path = added.path.trim().replace(/^(?!\/)/, '/')
  if (path === '/' && !added.path.trim()) throw new Error('Path is required.')
  if (!isRecord(document)) throw new Error('Invalid OpenAPI document.')

  const paths = isRecord(document.paths) ? document.paths : {}
  const pathItem = ownMember(paths, path)
  if (!overwrite && findOperation(document, { path, method })) {
    throw new Error(`${method.toUpperCase()} ${path} already exists.`)
  }
  const folder = added.folder?.trim()
  const stored = { ...stripDebugRequest(plainCopy(operation)), tags: folder ? [folder] : [] }
  const result: OpenApiDocument = {
    ...withVersionForMethod(document, method),
    paths: { ...paths, [path]: withOperation(isRecord(pathItem) ? pathItem : {}, method, stored) },
  }
  if (folder || newFolders.length > 0) result.tags = withFolders(result, newFolders, folder)
  return result
}

function withFolders(
  document: OpenApiDocument,
  newFolders: NewOperation['newFolders'] = [],
  folder?: string,
): Tag[] {
  const tags = Array.isArray(document.tags) ? [...document.tags] : []
  const exists = (name: string) => tags.some((tag) => tag?.name === name)
  for (const { name: typed = '', parent } of newFolders) {
    const name = typed.trim()
    if (!name || exists(name)) throw new Error(`Folder already exists or has no name: ${name}`)
    if (parent && !exists(parent)) throw new Error(`Parent folder does not exist: ${parent}`)
    tags.push(withParent(document, { name }, parent || undefined))
  }
  if (folder && !exists(folder)) tags.push({ name: folder })
  return tags
}
