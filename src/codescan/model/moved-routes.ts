import { canonicalJson } from '../../base/canonical-json'
import { recordOf } from '../../base/record'
import { atOnce } from '../../base/steps'
import {
  type OpenApiDocument,
  type Operation,
  ownMember,
  type PathItem,
  setMember,
} from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { markOf as knownBy, movedOperations } from '../../openapi/moved-operations'
import {
  getOperation,
  listOperations,
  pathItemMethods,
  withOperation,
  withoutOperation,
} from '../../openapi/path-item'
import { templateNames } from '../../openapi/path-template'
import { findOperation, operationsOf } from '../../openapi/reading/operations'
import { markOf, reviewMark } from './scan-marks'
import { inOneSpelling, type Paths, spelledAs, withVariables } from './spelled-paths'

export interface MovedRoute {
  method: string
  from: string
  to: string
}

/** Whether something refers to an operation by its address: that needs it there. */
export const isReferredTo = (document: OpenApiDocument): boolean => hasPathReference(JSON.stringify(document))

export const hasPathReference = (text: string): boolean => text.includes('"#/paths/')

/** Every list has a handler of such a name. */
const isUsual =
  /^(?:find|get|list|read|show|index|create|add|store|save|update|edit|replace|delete|remove|destroy)(?:All|One|Many|ById)?$/i

/**
 * Routes that the code has elsewhere now: those that can be told by what they say, and what went along with them. What
 * somebody calls their variables in the document is not asked.
 */
export function movedInCode(base: OpenApiDocument, scanned: OpenApiDocument): MovedRoute[] {
  const [, now, before] = inOneSpelling({ ...base, paths: {} }, scanned, base)
  return movedRoutes({ ...base, paths: before }, { ...scanned, paths: now })
}

function movedRoutes(before: OpenApiDocument, now: OpenApiDocument): MovedRoute[] {
  const wasThere = (place: EndpointLocation) => findOperation(before, place) !== undefined
  const lost = operationsOf(before).filter((place) => !findOperation(now, place))
  if (lost.length === 0) return []
  const tagsAt = (document: OpenApiDocument, path: string, method: string) =>
    canonicalJson(findOperation(document, { path, method })?.operation.tags)
  const hasSameTags = (method: string, from: string, to: string) =>
    tagsAt(before, from, method) === tagsAt(now, to, method)
  // What only looks alike stands beside what has been there, or leaves neighbours behind.
  const isRenamed = (from: string, to: string) => {
    const [old, own] = beginningsOf(from, to).split(' ') as [string, string]
    const hasBelow = ({ paths = {} }: OpenApiDocument, beginning: string) =>
      Object.keys(paths).some((path) => isBelow(path, beginning))
    return !hasBelow(now, old) && !hasBelow(before, own)
  }
  const untagged = withoutTags(before)
  const marks = lost.flatMap((place) => knownBy(untagged, place) ?? [])
  const moved: MovedRoute[] = []
  const left = new Set(operationsOf(now).flatMap((one) => (wasThere(one) ? [] : keyOf(one))))
  for (const [{ path: from, method, operationId = '' }, { path: to }] of atOnce(
    movedOperations(marks, withoutTags(now), wasThere),
  )) {
    const isSameRouter =
      lastWord(from) === lastWord(to) && (hasSameTags(method, from, to) || isRenamed(from, to))
    const isClear = isSameRouter || (operationId !== '' && !isUsual.test(operationId))
    if (isClear && left.delete(keyOf({ method, path: to }))) moved.push({ method, from, to })
  }
  // A router takes all its routes along, whatever else has changed in them.
  const beginnings = new Set(moved.map(({ from, to }) => beginningsOf(from, to)))
  const found = new Set(moved.map(({ method, from }) => keyOf({ method, path: from })))
  for (const place of lost) {
    if (found.has(keyOf(place))) continue
    for (const beginning of beginnings) {
      const [old, own] = beginning.split(' ') as [string, string]
      if (!isBelow(place.path, old)) continue
      const to = own + place.path.slice(old.length)
      const { method, path: from } = place
      if (!left.delete(keyOf({ method, path: to }))) continue
      moved.push({ method, from, to })
      break
    }
  }
  return moved
}

/** Tags are often taken from the address, and so move with it. */
function withoutTags(document: OpenApiDocument): OpenApiDocument {
  const paths: Paths = {}
  for (const [path, item] of Object.entries(document.paths ?? {})) {
    const untagged = listOperations(item).reduce(
      (all, [method, { tags: _, ...operation }]) => withOperation(all, method, operation),
      item as PathItem,
    )
    setMember(paths, path, untagged)
  }
  return { ...document, paths }
}

const isBelow = (path: string, beginning: string) => path === beginning || path.startsWith(`${beginning}/`)

const keyOf = ({ method, path }: EndpointLocation) => `${method} ${path}`
const lastWord = (path: string) => path.split('/').findLast((part) => part && !part.startsWith('{'))

/** What two paths have before the end that they share: "/v1 /v2". */
function beginningsOf(from: string, to: string): string {
  const [one, other] = [from, to].map((path) => path.split('/')) as [string[], string[]]
  while (one.length > 1 && other.length > 1 && one.at(-1) === other.at(-1)) {
    one.pop()
    other.pop()
  }
  return `${one.join('/')} ${other.join('/')}`
}

/**
 * The paths with each operation where the code has it now, unless somebody has written another one there. What was
 * confirmed was the old address.
 */
export function withMoved(paths: Paths, routes: readonly MovedRoute[]): Paths {
  if (routes.length === 0) return paths
  const spelled = spelledAs({ paths })
  const moved = routes.map(({ method, from, to }) => {
    const own = spelled(from)
    return { method, from: own, to: withNames(to, from, own) }
  })
  const all: Paths = {}
  const add = (path: string, item: PathItem) =>
    setMember(all, path, { ...recordOf(ownMember(all, path)), ...item })
  for (const [path, item] of Object.entries(paths)) {
    let left = item
    for (const { method, from, to } of moved) {
      const operation = from === path && getOperation(item, method)
      if (!operation || getOperation(ownMember(paths, to), method)) continue
      left = withoutOperation(left, method)
      const words = Object.fromEntries(Object.entries(item).filter(([name]) => !isOperation(name)))
      add(to, withVariables(withOperation(words, method, unconfirmed(operation)), from, to))
    }
    if (left === item || listOperations(left).length > 0) add(path, left)
  }
  return all
}

/** The path with the names that its variables have in another spelling of the one that it comes from. */
function withNames(path: string, from: string, own: string): string {
  const [names, others] = [from, own].map(templateNames) as [string[], string[]]
  return path.replace(/\{([^}]*)\}/g, (all, name) => {
    const other = others[names.indexOf(name)]
    return other === undefined ? all : `{${other}}`
  })
}

function unconfirmed(operation: Operation): Operation {
  const mark = markOf(operation)
  if (!mark) return operation
  const { status: _, confirmedAt: __, ...open } = mark
  return { ...operation, [reviewMark]: open }
}

const isOperation = (name: string) =>
  (pathItemMethods as readonly string[]).includes(name) || name === 'additionalOperations'
