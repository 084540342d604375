/*
 * Saves an operation at a path and method of an OpenAPI document, moving it if that is not where
 * it stood. `moveOperation` makes its checks first, then builds the path item without the
 * operation and the one with it, and sets both into the entries of `paths` without disturbing the
 * order of the others. Only a real move goes on to rewrite local references throughout the
 * document. The given document is read, not written to.
 */
import { isRecord, listOf } from '../base/record'
import { checkStandsHere } from './check-stands-here'
import { type OpenApiDocument, type Operation, ownMember, type Parameter, type PathItem } from './document'
import { fragmentKeys, fragmentTo, pointerKeys, pointerTo } from './json-pointer'
import { getOperation, isMethodToken, operationKeyPath, withOperation, withoutOperation } from './path-item'
import { templateNames } from './path-template'
import { plainCopy } from './plain-copy'
import { dereference } from './references/resolve-reference'
import { stripDebugRequest } from './strip-debug-request'
import { sameValue } from './text/same-value'
import { assertTree } from './tree-limits'
import { withAddedInPlace } from './usual-order'
import { withVersionForMethod } from './version-for-method'

/**
 * `path` must match its key in `paths` exactly, while `method` may come in any letter case.
 */
export interface EndpointLocation {
  path: string
  method: string
}

/**
 * A new document with the operation stored at `to` and gone from `from`; references to it follow. What stays the same
 * is shared with the given document. Every failure has a message for the user.
 */
export function moveOperation(
  document: OpenApiDocument,
  from: EndpointLocation,
  to: EndpointLocation,
  operation: Operation,
): OpenApiDocument {
  // `redirectReferences` recurses through the whole document and would never end on one that
  // contains itself.
  assertTree(document)
  const { paths } = document
  const source = ownMember(paths, from.path)
  const target = ownMember(paths, to.path)
  const isNewPath = from.path !== to.path
  // False for a save in place, such as `get` to `GET`. That skips the check for a taken target and
  // the rewriting of references.
  const isMoved = isNewPath || from.method.toUpperCase() !== to.method.toUpperCase()
  if (!/^\/[^?#\s]*$/.test(to.path)) {
    throw new Error('Use an OpenAPI path starting with /, without spaces, a query or a fragment.')
  }
  if (!isMethodToken(to.method)) throw new Error('Invalid HTTP method.')
  checkStandsHere(document, from.path)
  // Comes before the existence check, since a path item of nothing but `$ref` has no operation of
  // its own to find.
  if (isReferenced(source) || isReferenced(target)) {
    throw new Error('Edit the referenced path definition before moving or updating this operation.')
  }
  if (!isRecord(source) || !getOperation(source, from.method)) throw new Error('Endpoint no longer exists.')
  if (isMoved && getOperation(target, to.method)) throw new Error('The target operation already exists.')
  // The names are sorted, so `/a/{x}/{y}` may become `/b/{y}/{x}`. Turning `{id}` into `{key}` is
  // refused, because the parameters would still describe `id`.
  if (namesIn(from.path) !== namesIn(to.path)) {
    throw new Error('Change path template parameters in the design editor before moving this operation.')
  }
  const versioned = withVersionForMethod(document, to.method)

  const old = getOperation(source, from.method)
  const own = withAddedInPlace(stripDebugRequest(plainCopy(operation)), old)
  const left = isMoved ? withoutOperation(source, from.method) : source
  // An existing target keeps its members, and a new path starts with what the old one says for all
  // its operations. Within one path the host is `left`, so that GET turned into POST does not stay
  // behind as GET.
  const host = isNewPath ? (isRecord(target) ? target : pathMembers(source)) : left
  // A new path has all that the old one says itself.
  const stored = isNewPath && isRecord(target) ? withMembersOfPath(own, source, target, document) : own
  const changed = withOperation(host, to.method, stored)

  // An existing target is replaced where it stands; a new one follows directly after the old path.
  // The old path is dropped when nothing is left: `/a` with just `get`, moved to a new `/b`,
  // leaves `/b` in its place.
  const entries = Object.entries(paths!).flatMap(([path, pathItem]): [string, PathItem][] => {
    if (path === to.path) return [[path, changed]]
    if (path !== from.path) return [[path, pathItem]]
    const kept: [string, PathItem][] = Object.keys(left).length > 0 ? [[path, left]] : []
    return Object.hasOwn(paths!, to.path) ? kept : [...kept, [to.path, changed]]
  })
  const result: OpenApiDocument = { ...versioned, paths: Object.fromEntries(entries) }
  if (!isMoved) return result
  // The key path depends on the path item that holds the operation, `get` or
  // `additionalOperations/COPY`, so the old one is read from `source` and the new one from
  // `changed`.
  return redirectReferences(
    result,
    ['paths', from.path, ...operationKeyPath(from.method, source)],
    ['paths', to.path, ...operationKeyPath(to.method, changed)],
  )
}

const namesIn = (path: string): string => templateNames(path).sort().join()

const isReferenced = (pathItem: unknown): boolean => isRecord(pathItem) && Object.hasOwn(pathItem, '$ref')

/**
 * Other operations are left out, or moving `get` to a new path would copy `post` along with it.
 */
const pathMembers = (pathItem: PathItem): PathItem =>
  Object.fromEntries(
    Object.entries(pathItem).filter(([name]) =>
      ['summary', 'description', 'servers', 'parameters'].includes(name),
    ),
  )

/** Takes along what the operation had from its path: parameters, unless it has its own, and servers. */
function withMembersOfPath(
  operation: Operation,
  pathItem: PathItem,
  target: PathItem,
  document: OpenApiDocument,
): Operation {
  // One may be a reference and the other not.
  const keyOf = (written: unknown) => {
    // Gives for example `query:limit`, for a parameter written out as well as for a reference to
    // it. What is still a reference after resolving has its `$ref` as key.
    const parameter = dereference(written, document) as Parameter
    return parameter?.$ref ?? `${parameter?.in}:${parameter?.name}`
  }
  // What the target path already says in the same words need not be repeated in the operation.
  const isThere = (written: unknown) => listOf(target.parameters).some((each) => sameValue(each, written))
  const taken = listOf(pathItem.parameters).filter((each) => !isThere(each))
  // Of two entries with one key the later wins, so the operation's own parameter replaces the
  // path's and takes its position in the list.
  const parameters = new Map([...taken, ...listOf(operation.parameters)].map((each) => [keyOf(each), each]))
  const result = { ...operation }
  if (parameters.size > 0) result.parameters = [...parameters.values()] as Parameter[]
  // An empty list of the operation's own counts as well and keeps the path's servers out.
  if (!result.servers && pathItem.servers) result.servers = pathItem.servers
  return result
}

/** Rewrites each local reference to `from`, or into it, and shares everything that holds none. */
function redirectReferences<T>(value: T, from: string[], to: string[]): T {
  // Unchanged values come back as the same objects, so comparing by identity is enough to tell
  // whether something below was rewritten. Only the containers above a changed reference are built
  // anew.
  if (Array.isArray(value)) {
    const items = value.map((item) => redirectReferences(item, from, to))
    return items.some((item, index) => item !== value[index]) ? (items as T) : value
  }
  if (!isRecord(value)) return value
  const entries = Object.entries(value).map(([name, member]) => [
    name,
    typeof member === 'string' && (name === '$ref' || name === 'operationRef')
      ? redirect(member, from, to)
      : redirectReferences(member, from, to),
  ])
  return entries.some(([name, member]) => member !== value[name as string])
    ? (Object.fromEntries(entries) as T)
    : value
}

function redirect(reference: string, from: string[], to: string[]): string {
  if (!reference.startsWith('#/')) return reference
  // Compares whole keys from the start, so a reference into the operation matches and one to its
  // path item alone does not.
  const leadsThere = (keys: string[]) => from.every((key, index) => key === keys[index])
  // "{id}" may stand as it is or as "%7Bid%7D".
  const isPlain = leadsThere(pointerKeys(reference))
  if (!isPlain && !leadsThere(fragmentKeys(reference))) return reference
  // One more than `from` is cut off because splitting puts `#` first: of
  // `#/paths/~1pets~1{id}/get/responses/200` four parts go and `responses/200` stays, escaped as
  // it was written.
  const rest = reference.split('/').slice(from.length + 1)
  return [`#${isPlain ? pointerTo(to) : fragmentTo(to)}`, ...rest].join('/')
}
