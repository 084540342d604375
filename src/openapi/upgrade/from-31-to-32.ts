/*
 * Lifts a 3.1 document to 3.2 with one walk over the schemas for their xml settings and two passes
 * over the top-level tags. A document of another version comes back untouched. Changed parts are
 * copies, so the input keeps its state, and the new version is written last, over the old one.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { parentOf } from '../tag-parent'
import { mapObjects } from './map-objects'

export function upgradeFrom31To32(document: JsonObject): JsonObject {
  if (typeof document.openapi !== 'string' || !document.openapi.startsWith('3.1')) return document
  const upgraded = mapObjects(document, (node, context) =>
    context === 'schema' && isRecord(node.xml) ? { ...node, xml: withNodeType(node.xml) } : node,
  )
  return { ...withTagParents(withTagKinds(upgraded)), openapi: '3.2.0' }
}

/**
 * A flag counts only if it is exactly true, so { wrapped: false } comes back unchanged. Both
 * together are an error, because nodeType holds a single value.
 */
function withNodeType(xml: JsonObject): JsonObject {
  const { wrapped, attribute, ...rest } = xml
  if (wrapped === true && attribute === true) {
    throw new Error('Invalid XML configuration: wrapped and attribute cannot be true at the same time.')
  }
  if (wrapped === true) return { ...rest, nodeType: 'element' }
  return attribute === true ? { ...rest, nodeType: 'attribute' } : xml
}

/** 3.2 has a member for the parent that older documents name in an extension. */
function withTagParents(document: JsonObject): JsonObject {
  const { tags } = document
  if (!Array.isArray(tags)) return document
  const nest = (tag: unknown) => {
    if (!isRecord(tag) || !parentOf(tag)) return tag
    const { 'x-parent': _, ...rest } = tag
    return { ...rest, parent: parentOf(tag) }
  }
  return { ...document, tags: tags.map(nest) }
}

/** 3.2 tells the kinds of tags apart, where older documents listed groups of them in an extension. */
function withTagKinds(document: JsonObject): JsonObject {
  const { 'x-tagGroups': groups, ...rest } = document
  if (!Array.isArray(groups)) return document
  const groupOf = new Map<unknown, string>()
  for (const group of groups) {
    if (!isRecord(group) || typeof group.name !== 'string' || !Array.isArray(group.tags)) continue
    // A tag that several groups list keeps the last of them.
    for (const tag of group.tags) groupOf.set(tag, group.name.toLowerCase())
  }
  const tags = Array.isArray(rest.tags) ? rest.tags : []
  return { ...rest, tags: tags.map((tag) => withKind(tag, groupOf)) }
}

function withKind(tag: unknown, groupOf: Map<unknown, string>): unknown {
  const group = isRecord(tag) && groupOf.get(tag.name)
  if (!group) return tag
  // The first kind found within the lowercased group name wins: "Navigation" gives "nav", "Status
  // badges" gives "badge", and "Animals" falls back to "nav".
  return { ...tag, kind: ['nav', 'audience', 'badge'].find((kind) => group.includes(kind)) ?? 'nav' }
}
