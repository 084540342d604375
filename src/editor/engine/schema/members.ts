/*
 * Walks from a root schema along a document path and collects the schemas that may apply there.
 * Each step first drops the schemas that cannot hold an object or array, then goes on to the
 * member or item and resolves what it finds into variants. Several schemas can therefore stand
 * side by side, and `collectProperties` merges their declared properties into one list.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { DocumentPath } from '../document-path'
import { acceptsKind } from './kinds'
import { resolveSchemaVariants } from './resolve'

/**
 * Compares by identity, so two equal schemas written separately both stay.
 */
const unique = <Value>(values: Value[]): Value[] => [...new Set(values)]

/** What the value of a key may be, given what the object around it may be. */
export const propertyValueSchemas = (schemas: JsonObject[], key: string, root: JsonObject): JsonObject[] =>
  unique(
    schemas.flatMap((schema) => {
      const properties = recordOf(schema.properties)
      // An own-property check keeps a key such as `constructor` from finding something inherited.
      const declared = Object.hasOwn(properties, key) ? [properties[key]] : []
      const matching = Object.entries(recordOf(schema.patternProperties))
        .filter(([pattern]) => matches(pattern, key))
        .map(([, value]) => value)
      const values = [...declared, ...matching]
      // `additionalProperties` counts only for a key that is neither declared nor matched by a
      // pattern; without it anything goes.
      if (values.length === 0) values.push(schema.additionalProperties ?? true)
      return values.flatMap((value) => resolveSchemaVariants(value, root))
    }),
  )

function matches(pattern: string, key: string): boolean {
  // A pattern that is invalid in Unicode mode gets a second try without the flag; one that fails
  // both ways matches nothing.
  for (const flags of ['u', '']) {
    try {
      return new RegExp(pattern, flags).test(key)
    } catch {
      // Not a pattern in this mode.
    }
  }
  return false
}

/** What the list's element at `index` may be. */
export const itemSchemas = (schemas: JsonObject[], index: number, root: JsonObject): JsonObject[] =>
  unique(
    schemas.flatMap(({ prefixItems, items }) => {
      const positioned = listOf(prefixItems)
      // With two `prefixItems`, index 1 takes the second and index 2 falls to `items`. An `items`
      // list is read by the same index, and past its end anything is allowed.
      const item = index < positioned.length ? positioned[index] : Array.isArray(items) ? items[index] : items
      return resolveSchemaVariants(item ?? true, root)
    }),
  )

export function schemasAtPath(root: JsonObject, path: DocumentPath): JsonObject[] {
  let schemas = resolveSchemaVariants(root, root)
  for (const segment of path) {
    // Without the filter a string schema, having neither `properties` nor `items`, would add an
    // "anything goes" to the result.
    schemas =
      typeof segment === 'number'
        ? itemSchemas(accepting(schemas, 'array'), segment, root)
        : propertyValueSchemas(accepting(schemas, 'object'), segment, root)
  }
  return schemas
}

export const accepting = (schemas: JsonObject[], kind: 'object' | 'array'): JsonObject[] =>
  schemas.filter((schema) => acceptsKind(schema, kind))

export interface SchemaProperty {
  name: string
  schema: JsonObject
  required: boolean
}

/** Every property that the schemas declare, in order of first appearance. */
export function collectProperties(schemas: JsonObject[], root: JsonObject): SchemaProperty[] {
  const properties = new Map<string, SchemaProperty>()
  for (const schema of schemas) {
    const required = listOf(schema.required)
    for (const [name, value] of Object.entries(recordOf(schema.properties))) {
      // The first schema to declare a name settles its schema, by its first variant; later ones
      // can only make it required.
      const property = properties.get(name) ?? {
        name,
        schema: resolveSchemaVariants(value, root)[0] ?? {},
        required: false,
      }
      property.required ||= required.includes(name)
      properties.set(name, property)
    }
  }
  return [...properties.values()]
}
