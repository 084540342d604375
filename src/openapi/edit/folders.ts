import { isRecord, type JsonObject, listOf } from '../../base/record'
import { checkStandsHere, standsHere } from '../check-stands-here'
import { type OpenApiDocument, type Operation, setMember, type Tag } from '../document'
import { valueAt } from '../json-pointer'
import type { EndpointLocation } from '../move-operation'
import { readOrder, readText } from '../navigation/read-members'
import { nestsTags } from '../navigation/tags'
import { getOperation, listOperations, withOperation } from '../path-item'
import { findOperation, operationsOf, withChangedOperation } from '../reading/operations'
import { wholeOf } from '../reading/whole-document'
import { parentOf, withParent } from '../tag-parent'
import { sameValue } from '../text/same-value'
import { placeAmong } from './place-among'

// A document's tags are its folders: an operation lies in those that it names, a tag's "parent" nests it, and
// "x-order" is a place among the siblings. Each step answers a new document that shares what stays the same, or the
// given one when nothing changes. Every failure has a message.

/** A folder's name, or an operation. */
export type Sibling = string | EndpointLocation

export interface OperationDrag {
  ref: EndpointLocation
  /** Null for the root. */
  folder: string | null
  /** The folder that it leaves; it stays in its others. Without one it leaves all. */
  from?: string | null
  /** The operation stays where it lies, and in all its other folders: only its place changes. */
  isReorder?: boolean
  /** Folders and operations of the new parent, as they stand after the drag; without them all places stay as they are. */
  siblingOrder?: Sibling[]
}

export interface FolderDrag {
  name: string
  parent: string | null
  siblingOrder?: Sibling[]
}

export function createFolder(document: OpenApiDocument, folder: { name: string; parent?: string | null }) {
  const name = folder.name.trim()
  const parent = folder.parent?.trim()
  if (!name) throw new Error('Folder name is required.')
  if (isDeclared(document, name)) throw new Error(`Folder "${name}" already exists.`)
  if (parent && !isDeclared(document, parent)) throw new Error(`Parent folder "${parent}" does not exist.`)
  const tag = withParent(document, { name }, parent || undefined)
  return listInGroups({ ...document, tags: [...tagsOf(document), tag] }, name, parent ? [parent] : [])
}

export function renameFolder(document: OpenApiDocument, oldName: string, newName: string): OpenApiDocument {
  const from = oldName.trim()
  const to = newName.trim()
  if (!from) throw new Error('Folder to rename is required.')
  if (!to) throw new Error('Folder name is required.')
  if (from === to) return document
  const known = folderNames(document)
  if (!known.has(from)) throw new Error(`Folder "${from}" does not exist.`)
  if (known.has(to)) throw new Error(`Folder "${to}" already exists.`)
  // Renamed here alone, it would be two folders.
  if (isAlsoElsewhere(document, from))
    throw new Error(
      `Folder "${from}" also holds operations that stand in another file. Change its name in both files by hand.`,
    )
  const renamed = (name: unknown) => (readText(name) === from ? to : name)
  const tags = mapTags(document, (tag) => {
    if (readText(tag.name) !== from) return parentOf(tag) === from ? withParent(document, tag, to) : tag
    return { ...tag, name: to }
  })
  return mapGroups(mapFilings(tags, renamed), (names) => mapList(names, renamed))
}

const isAlsoElsewhere = (document: OpenApiDocument, folder: string): boolean =>
  operationsOf(wholeOf(document)).some(
    ({ path, operation }) => filingsOf(operation).includes(folder) && !standsHere(document, path),
  )

/** The requests in the folder stay: without another folder they lie at the root. */
export function deleteFolder(document: OpenApiDocument, folder: string): OpenApiDocument {
  const name = folder.trim()
  if (!folderNames(document).has(name)) throw new Error(`Folder "${name}" does not exist.`)
  // It would still be there.
  if (isAlsoElsewhere(document, name))
    throw new Error(
      `Folder "${name}" also holds operations that stand in another file. Take them out of it there first.`,
    )
  const parent = parentOf(findTag(document, name))
  const kept = tagsOf(document).filter((tag) => readText(tag?.name) !== name)
  const tags = kept.map((tag) => (parentOf(tag) === name ? withParent(document, tag, parent) : tag))
  const isOther = (filed: unknown) => readText(filed) !== name
  const emptied = mapFilings(document, (filed) => (isOther(filed) ? filed : undefined))
  const result = Array.isArray(document.tags) ? { ...emptied, tags } : emptied
  return mapGroups(result, (names) => (names.every(isOther) ? names : names.filter(isOther)))
}

export function moveFolder(document: OpenApiDocument, folder: string, newParent: string | null) {
  const declared = declareTags(document)
  const name = folder.trim()
  const parent = newParent?.trim() || undefined
  if (!findTag(declared, name)) throw new Error(`Folder "${name}" does not exist.`)
  if (parent !== undefined) {
    if (parent === name) throw new Error('A folder cannot be its own parent.')
    if (!findTag(declared, parent)) throw new Error(`Parent folder "${parent}" does not exist.`)
    const above = new Set<string>()
    for (let at: string | undefined = parent; at && !above.has(at); at = parentOf(findTag(declared, at))) {
      above.add(at)
    }
    if (above.has(name)) throw new Error('Cannot move a folder into its own descendant.')
  }
  return mapTags(declared, (tag) => {
    const isMoved = readText(tag.name) === name && parentOf(tag) !== parent
    return isMoved ? withoutPlace(withParent(document, tag, parent)) : tag
  })
}

/** The operation leaves every other folder, or the one that it comes `from`. */
export function moveOperationToFolder(
  document: OpenApiDocument,
  ref: EndpointLocation,
  folder: string | null,
  from?: string | null,
): OpenApiDocument {
  const declared = declareTags(document)
  const place = findOperation(declared, ref)
  if (!place) checkStandsHere(document, ref.path)
  if (!place) throw new Error('Operation no longer exists.')
  const { operation } = place
  const name = folder?.trim()
  const before = filingsOf(operation)
  const others = from ? before.filter((other) => other !== from && other !== name) : []
  const tags = name ? [...others, name] : others
  if (sameValue(before, tags)) return declared
  // Its place among the former siblings means nothing here.
  const { tags: _, ...loose } = withoutPlace(operation)
  const moved = tags.length > 0 ? { ...withoutPlace(operation), tags } : loose
  const result = withChangedOperation(declared, place, moved)
  if (!name) return result
  if (!findTag(result, name)) result.tags = [...tagsOf(result), { name }]
  return listInGroups(result, name, before)
}

/**
 * Where a document groups its tags ("x-tagGroups"), a tag that no group lists is shown nowhere: it joins the group of
 * the `companions`, else the last one.
 */
export function listInGroups(document: OpenApiDocument, name: string, companions: string[] = []) {
  const lists: unknown[][] = []
  mapGroups(document, (names) => {
    lists.push(names)
    return names
  })
  const holds = (names: unknown[], wanted: string[]) =>
    names.some((each) => wanted.includes(readText(each) ?? ''))
  if (lists.length === 0 || lists.some((names) => holds(names, [name]))) return document
  const chosen = lists.find((names) => holds(names, companions)) ?? lists.at(-1)
  return mapGroups(document, (names) => (names === chosen ? [...names, name] : names))
}

export function dragOperation(document: OpenApiDocument, drag: OperationDrag): OpenApiDocument {
  const { ref, folder, from, isReorder, siblingOrder } = drag
  const moved = isReorder ? declareTags(document) : moveOperationToFolder(document, ref, folder, from)
  return putInPlace(moved, ref, siblingOrder)
}

export function dragFolder(document: OpenApiDocument, drag: FolderDrag): OpenApiDocument {
  const { name, parent, siblingOrder } = drag
  return putInPlace(moveFolder(document, name, parent), name, siblingOrder)
}

/** Colleagues who have moved others meet no line of this: only what needs a new place gets one. */
function putInPlace(document: OpenApiDocument, moved: Sibling, siblings: Sibling[] = []): OpenApiDocument {
  const place = siblings.findIndex((sibling) => keyOf(sibling) === keyOf(moved))
  if (place < 0) return document
  const known = ordersIn(document)
  const orders = siblings.map((sibling) => known.get(keyOf(sibling)))
  const places = new Map(placeAmong(orders, place).map((order, index) => [keyOf(siblings[index]!), order]))
  const withOrder = <Entry extends JsonObject>(entry: Entry, sibling: Sibling) => {
    const order = places.get(keyOf(sibling))
    return order === undefined || order === known.get(keyOf(sibling))
      ? entry
      : withMember(entry, 'x-order', order)
  }
  const tags = mapTags(document, (tag) => withOrder(tag, readText(tag.name)!))
  return mapOperations(tags, ['paths'], withOrder)
}

const keyOf = (sibling: Sibling): string =>
  typeof sibling === 'string' ? sibling : `${sibling.method.toLowerCase()}\n${sibling.path}`

/** Where the navigator shows folders and operations among their siblings. */
function ordersIn(document: OpenApiDocument): Map<string, number | undefined> {
  const isPlain = !nestsTags(document) && listOf(document['x-tagGroups']).length === 0
  const tags = tagsOf(document).flatMap((tag, index) => {
    const name = readText(tag?.name)
    return name === undefined ? [] : [[name, readOrder(tag) ?? (isPlain ? index : undefined)] as const]
  })
  return new Map([
    ...tags,
    ...operationsOf(document).map((place) => [keyOf(place), readOrder(place.operation)] as const),
  ])
}

const tagsOf = ({ tags }: OpenApiDocument): Tag[] => (Array.isArray(tags) ? tags : [])
const findTag = (document: OpenApiDocument, name: string) =>
  tagsOf(document).find((tag) => readText(tag?.name) === name)
const isDeclared = (document: OpenApiDocument, name: string) => findTag(document, name) !== undefined

const filingsOf = ({ tags }: Operation): string[] =>
  Array.isArray(tags) ? tags.flatMap((tag) => readText(tag) ?? []) : []

/** Every folder that the navigator shows: tags may be used without an entry of their own. */
function folderNames(document: OpenApiDocument): Set<string> {
  const names = new Set(tagsOf(document).flatMap((tag) => readText(tag?.name) ?? []))
  mapOperations(document, ['paths', 'webhooks'], (operation) => {
    for (const name of filingsOf(operation)) names.add(name)
    return operation
  })
  return names
}

/** Only tags with an entry can have a parent and a place. */
function declareTags(document: OpenApiDocument): OpenApiDocument {
  const missing = [...folderNames(document)].filter((name) => !isDeclared(document, name))
  if (missing.length === 0) return document
  return { ...document, tags: [...tagsOf(document), ...missing.map((name) => ({ name }))] }
}

const withoutPlace = <Entry extends JsonObject>(entry: Entry): Entry =>
  withMember(entry, 'x-order', undefined)

function withMember<Entry extends JsonObject>(entry: Entry, name: string, value: unknown): Entry {
  if (entry[name] === value) return entry
  const { [name]: _, ...rest } = entry
  return value === undefined ? (rest as Entry) : { ...entry, [name]: value }
}

function mapList<Item>(list: Item[], change: (item: Item) => Item): Item[] {
  const changed = list.map(change)
  return changed.every((item, index) => item === list[index]) ? list : changed
}

function mapMembers<Value>(
  record: Record<string, Value>,
  change: (value: Value, name: string) => Value,
): Record<string, Value> {
  let result = record
  for (const [name, value] of Object.entries(record)) {
    const changed = change(value, name)
    if (changed === value) continue
    if (result === record) result = { ...record }
    setMember(result, name, changed)
  }
  return result
}

function mapTags(document: OpenApiDocument, change: (tag: Tag) => Tag): OpenApiDocument {
  const before = tagsOf(document)
  const tags = mapList(before, (tag) => (isRecord(tag) ? change(tag) : tag))
  return tags === before ? document : { ...document, tags }
}

function mapOperations(
  document: OpenApiDocument,
  sections: ('paths' | 'webhooks')[],
  change: (operation: Operation, ref: EndpointLocation) => Operation,
): OpenApiDocument {
  let result = document
  for (const section of sections) {
    const items = document[section]
    if (!isRecord(items)) continue
    const changed = mapMembers(items, (pathItem, path) =>
      listOperations(pathItem).reduce((item, [method, operation]) => {
        const next = change(operation, { path, method })
        return next === operation ? item : withOperation(item, method, next)
      }, pathItem),
    )
    if (changed !== items) result = { ...result, [section]: changed }
    for (const place of operationsOf(document, section).filter(
      ({ itemKeys, path }) => itemKeys[1] !== path,
    )) {
      const operation = getOperation(valueAt(result, place.itemKeys), place.method)!
      const next = change(operation, place)
      if (next !== operation) result = withChangedOperation(result, place, next)
    }
  }
  return result
}

/** Changes the names in the operations' own lists of tags; undefined takes one out. */
const mapFilings = (document: OpenApiDocument, change: (name: unknown) => unknown): OpenApiDocument =>
  mapOperations(document, ['paths', 'webhooks'], (operation) => {
    const { tags: before, ...loose } = operation
    if (!Array.isArray(before)) return operation
    const tags = before.map(change).filter((name) => name !== undefined) as string[]
    if (tags.length === before.length && tags.every((name, index) => name === before[index])) return operation
    return tags.length > 0 ? { ...operation, tags } : loose
  })

/** Changes the lists of tags in "x-tagGroups", nested groups included. */
function mapGroups(document: OpenApiDocument, change: (names: unknown[]) => unknown[]): OpenApiDocument {
  const mapGroup = (group: unknown): unknown => {
    if (!isRecord(group)) return group
    const tags = Array.isArray(group.tags) ? change(group.tags) : group.tags
    const groups = Array.isArray(group.groups) ? mapList(group.groups, mapGroup) : group.groups
    return tags === group.tags && groups === group.groups ? group : { ...group, tags, groups }
  }
  const before = document['x-tagGroups']
  if (!Array.isArray(before)) return document
  const after = mapList(before, mapGroup)
  return after === before ? document : { ...document, 'x-tagGroups': after }
}
