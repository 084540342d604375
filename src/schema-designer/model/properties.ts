import { isRecord, type JsonObject } from '../../base/record'
import type { Schema } from '../../openapi/document'
import { followName } from './follow-name'
import { insertAfter, renameKey } from './keys'
import { getAt, objectPathOf, patched, removeAt, type SchemaPath, setAt } from './paths'
import { setRequiredAt } from './required'
import { compositionKeywords, typeWith } from './sub-schemas'

/** Adds a property, or gives the one of that name another schema. A new one follows the anchor, or comes last. */
export function setProperty(schema: JsonObject, name: string, value: Schema, anchor?: string): JsonObject {
  const { properties } = schema
  const isKnown = isRecord(properties) && Object.hasOwn(properties, name)
  // What a schema is made of says its type.
  const isMadeOfOthers = ['$ref', ...compositionKeywords].some((keyword) => schema[keyword])
  return patched(schema, {
    ...(!(isMadeOfOthers && schema.type === undefined) && { type: typeWith(schema, 'object') }),
    properties: isKnown ? setAt(properties, [name], value) : insertAfter(properties, anchor, name, value),
  })
}

/**
 * Gives a member another name: it keeps its place, and what its schema says of a property follows. The same root when the name
 * is taken.
 */
export function renameMember(root: unknown, parentPath: SchemaPath, old: string, name: string): unknown {
  const renamed = setAt(root, parentPath, renameKey(getAt(root, parentPath), old, name))
  const owner = objectPathOf(parentPath)
  const schema = owner && getAt(renamed, owner)
  return isRecord(schema) && renamed !== root
    ? setAt(renamed, owner!, followName(schema, old, name))
    : renamed
}

/** Takes a part of a schema away, and a property also out of `required`. */
export function removePart(root: unknown, path: SchemaPath): unknown {
  const removed = removeAt(root, path)
  const owner = objectPathOf(path.slice(0, -1))
  return owner && removed !== root ? setRequiredAt(removed, owner, path.at(-1)!, false) : removed
}
