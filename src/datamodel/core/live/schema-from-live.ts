/*
 * Turns chosen columns of a live table into an object schema, and plans how to put such a schema
 * into an API document. The two steps are separate: the first reads only the table, the second
 * only the document and the finished schema. Nothing is written here; the plan carries patch
 * operations in the order in which they have to be applied, along with what they add and what they
 * leave alone.
 */
import { isRecord, type JsonObject } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import type { PatchOperation } from '../../../openapi/patch-text'
import { schemaHome } from '../../../openapi/schema-home'
import { jsonSchemaForSqlType } from '../sql/sql-types'
import { type LiveTable, qualifiedTableName } from './live-table'

export interface TableSchema extends JsonObject {
  type: 'object'
  properties: JsonObject
  required?: string[]
  'x-table-name': string
}

/** A component schema from the chosen columns of a live table. */
export function componentSchemaFromLive(liveTable: LiveTable, columnNames: readonly string[]): TableSchema {
  // Names are compared without regard to case, so "NOTE" picks the column "note". The schema then
  // takes the table's spelling and column order, and a name that fits no column is ignored.
  const chosen = new Set(columnNames.map((name) => name.toLowerCase()))
  const columns = liveTable.columns.filter(({ name }) => chosen.has(name.toLowerCase()))
  // Only an explicit false counts: a column whose nullability is unknown stays optional. Primary
  // keys are left out even when they can't be null.
  const required = columns
    .filter(({ nullable, isPrimaryKey }) => nullable === false && !isPrimaryKey)
    .map(({ name }) => name)
  return {
    type: 'object',
    properties: Object.fromEntries(
      columns.map(({ name, dataType, isPrimaryKey }) => [
        name,
        { ...jsonSchemaForSqlType(dataType), ...(isPrimaryKey && { 'x-primary-key': true }) },
      ]),
    ),
    // Up to OpenAPI 3.0 the list must not be empty.
    ...(required.length > 0 && { required }),
    'x-table-name': qualifiedTableName(liveTable),
  }
}

/** How a schema gets into the document's components without changing what is there. */
export interface MergePlan {
  name: string
  exists: boolean
  addedProperties: string[]
  /**
   * Wanted properties that the document's schema has already. Their definitions stay untouched,
   * even where they differ from the live column.
   */
  skippedProperties: string[]
  addedRequired: string[]
  ops: PatchOperation[]
  empty: boolean
}

/**
 * Where no object stands under the name, the whole schema is added, with any parents it lacks.
 * Otherwise only missing properties and missing required entries are.
 */
export function mergeIntoComponents(doc: unknown, name: string, schema: TableSchema): MergePlan {
  const wantedRequired = schema.required ?? []
  const home = schemaHome(doc)
  const path = [...home, name]
  const existing = path.reduce<unknown>(ownMember, doc)
  if (!isRecord(existing)) {
    // Tries each leading part of the home path, the outermost first. With "components/schemas" as
    // home and an empty document that gives "components", then "components/schemas"; where
    // "components" is there, only the second.
    const missing = home
      .map((_, index) => home.slice(0, index + 1))
      .filter((keys) => isRecord(doc) && !isRecord(keys.reduce<unknown>(ownMember, doc)))
    // Parents come before the schema, since an operation needs the object that it adds to.
    const ops: PatchOperation[] = [
      ...missing.map((keys): PatchOperation => ({ op: 'add', path: keys, value: {} })),
      { op: 'add', path, value: schema },
    ]
    return {
      name,
      exists: false,
      addedProperties: Object.keys(schema.properties),
      skippedProperties: [],
      addedRequired: wantedRequired,
      ops,
      empty: false,
    }
  }

  const wanted = Object.keys(schema.properties)
  const properties = existing.properties
  // If "properties" is there but is no object, every name counts as taken, so that nothing is
  // written into it.
  const isTaken = (property: string) =>
    isRecord(properties) ? Object.hasOwn(properties, property) : properties !== undefined
  const addedProperties = wanted.filter((property) => !isTaken(property))
  // Without "properties" there is no object to add single members to, so one operation brings them
  // all. Otherwise each missing property gets its own, which leaves its neighbours and their
  // comments alone.
  const ops: PatchOperation[] =
    properties === undefined && wanted.length > 0
      ? [{ op: 'add', path: [...path, 'properties'], value: schema.properties }]
      : addedProperties.map((property) => ({
          op: 'add',
          path: [...path, 'properties', property],
          value: schema.properties[property],
        }))

  const { required } = existing
  const known = Array.isArray(required) ? required.filter((entry) => typeof entry === 'string') : []
  const addedRequired = wantedRequired.filter((entry) => !known.includes(entry))
  // The list is written as a whole, old entries first: ["id"] and a wanted "Email" become ["id",
  // "Email"]. Without additions there is no operation, so a repeated merge stays empty.
  if (addedRequired.length > 0) {
    const op = Array.isArray(required) ? 'replace' : 'add'
    ops.push({ op, path: [...path, 'required'], value: [...known, ...addedRequired] })
  }
  return {
    name,
    exists: true,
    addedProperties,
    skippedProperties: wanted.filter(isTaken),
    addedRequired,
    ops,
    empty: ops.length === 0,
  }
}
