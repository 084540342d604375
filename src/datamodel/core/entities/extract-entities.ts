/*
 * Turns an OpenAPI document into the tables of a data model. A generator offers candidates, first
 * the component schemas and then the inline JSON bodies of operations, and describedTables keeps
 * those that have columns once flattened. readDataModel limits their number, builds an entity from
 * each kept one, sets their names apart and hands them to detectJunctions for link tables. One
 * flattener, with one budget of schemas, serves the whole reading. The longer passes are
 * generators that pause between items, and readDataModel runs them through atOnce.
 */
import { isJsonType } from '../../../base/media-type'
import { isRecord, type JsonObject } from '../../../base/record'
import { atOnce, type Steps } from '../../../base/steps'
import { ownMember } from '../../../openapi/document'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { usualMedia } from '../../../openapi/reading/body-types'
import { operationsOf } from '../../../openapi/reading/operations'
import { dereference } from '../../../openapi/references/resolve-reference'
import type { DataModelEntity, EntityColumn, NamedTable } from './entity'
import { columnFromProperty, textOf } from './entity-column'
import { type FlattenSchema, namedSchemas, schemaFlattener, typesOf } from './flatten-schema'
import { detectJunctions } from './junctions'
import { namesApart } from './names-apart'
import { defaultTableName, freeName, inlineEntityName, withoutEmoji } from './naming'
import { alignReferences, withReferencedKeys } from './reference-keys'
import { referencedComponents } from './referenced-components'

/** A document may describe more; link tables come on top. */
const mostEntities = 200
/**
 * The limit counts kept columns only, so blank or duplicate properties use up none of it.
 */
const mostColumns = 200

export interface DataModel {
  entities: DataModelEntity[]
  /** What the document describes besides. */
  leftOut: NamedTable[]
}

/** The tables of a document: its component schemas, the bodies that operations describe inline, and link tables. */
export function readDataModel(doc: unknown): DataModel {
  // Finding tables and building columns share this flattener. Once its budget is spent, further
  // schemas read as empty ones.
  const flatten = schemaFlattener(doc)
  const all = atOnce(describedTables(doc, flatten))
  // Ranking is needed only above the limit: of 230 tables the 200 most referred to stay and 30 are
  // left out. The set compares objects by identity, which works because byReferences reorders the
  // same objects instead of copying them.
  const kept = new Set(
    all.length > mostEntities ? atOnce(byReferences(doc, all)).slice(0, mostEntities) : all,
  )
  // Filtering the full list, not the ranked one, keeps the tables in the order in which they were
  // found.
  const entities = all.filter((one) => kept.has(one)).map((one) => entityFromSchema(one, flatten))
  const leftOut = all.filter((one) => !kept.has(one))
  // Table names must be settled before detectJunctions runs, as it builds the names of link tables
  // from them and compares them with those in use.
  const named = withReferencedKeys(namesApart(entities))
  return {
    entities: alignReferences(detectJunctions(doc, named)),
    leftOut: leftOut.map(({ id, name, schema }) => ({ id, name, tableName: tableNameFor(name, schema) })),
  }
}

/** What a table could be made of. */
export interface DescribedTable extends Pick<DataModelEntity, 'id' | 'name' | 'source' | 'ref'> {
  /** Without references of its own. */
  schema: JsonObject
}

/**
 * Pauses after each candidate, and returns the tables when all are read. The first candidate with
 * an id wins.
 */
export function* describedTables(doc: unknown, flatten = schemaFlattener(doc)): Steps<DescribedTable[]> {
  const found = new Map<string, DescribedTable>()
  for (const candidate of candidates(doc, flatten)) {
    yield
    const { schema } = flatten(candidate.schema)
    // A property with a blank name makes no column. entityFromSchema skips the same names, so a
    // table found here ends up with at least one column.
    const hasColumns =
      isRecord(schema.properties) && Object.keys(schema.properties).some((name) => name.trim())
    if (hasColumns && !found.has(candidate.id)) found.set(candidate.id, { ...candidate, schema })
  }
  return [...found.values()]
}

/** What most others refer to comes first: it is at the heart of a document. */
export function* byReferences(doc: unknown, all: readonly DescribedTable[]): Steps<DescribedTable[]> {
  // Each named schema and each path is one part, and the pause below comes after each part.
  const parts = [namedSchemas(doc), ownMember(doc, 'paths')].flatMap((members) =>
    isRecord(members) ? Object.values(members) : [],
  )
  const counts = new Map<string, number>()
  for (const part of parts) {
    for (const name of referencedComponents(part)) counts.set(name, (counts.get(name) ?? 0) + 1)
    yield
  }
  // Tables of inline bodies count 0, even if a component happens to have the same name.
  const countOf = ({ source, name }: DescribedTable) => (source === 'schema' && counts.get(name)) || 0
  // The sort is stable and works on a copy: with counts 2, 0 and 5 the order becomes third, first,
  // second, and equal counts keep their order.
  return all.toSorted((one, other) => countOf(other) - countOf(one))
}

export const extractEntities = (doc: unknown): DataModelEntity[] => readDataModel(doc).entities

/**
 * The schema's own x-table-name wins. If nothing is left of it without emoji, the usual name
 * applies, as user_profiles for UserProfile.
 */
const tableNameFor = (name: string, schema: JsonObject): string =>
  withoutEmoji(textOf(schema['x-table-name']) ?? '') || defaultTableName(name)

/**
 * The prefixes schema:, request: and response: keep ids of different sources apart, and other
 * modules read the source or name back from them.
 */
function* candidates(
  doc: unknown,
  flatten: FlattenSchema,
): Generator<Omit<DescribedTable, 'schema'> & { schema: unknown }> {
  for (const [name, schema] of sortedMembers(namedSchemas(doc))) {
    yield { id: `schema:${name}`, name, source: 'schema', schema }
  }
  // Compares paths by code units, independent of any locale. Methods of one path keep the order in
  // which operationsOf gives them.
  const operations = operationsOf(doc).sort(
    (one, other) => Number(one.path > other.path) - Number(one.path < other.path),
  )
  for (const { path, method, operation } of operations) {
    const ref = formatOperationRef(method, path)
    const body = inlineSchema(operation.requestBody, doc)
    if (body) {
      const name = inlineEntityName(method, path, 'Request')
      yield { id: `request:${ref}`, name, source: 'request', ref, schema: body }
    }
    const { responses } = operation
    // Whole numbers come first among the keys of an object.
    for (const status of isRecord(responses) ? Object.keys(responses) : []) {
      // Successful answers only: "200" and "2XX" pass, "404" and "default" do not.
      const schema = status.startsWith('2') && inlineSchema(responses![status], doc)
      if (!schema) continue
      // Flattened already here, because the choice between object, envelope and list depends on
      // the merged properties and type.
      const flat = flatten(schema).schema
      const id = `response:${ref}:${status}`
      if (isRecord(flat.properties)) {
        if (isListEnvelope(flat.properties)) continue
        const name = inlineEntityName(method, path, 'Response')
        yield { id, name, source: 'response', ref, schema: flat }
      } else if (typesOf(flat).includes('array') && isRecord(flat.items) && !hasReference(flat.items)) {
        // The table is made of one item of the list. withLongerName later recognises such a table
        // by the ":item" at the end of its id.
        const name = inlineEntityName(method, path, 'Item')
        yield { id: `${id}:item`, name, source: 'response', ref, schema: flat.items }
      }
    }
  }
}

/**
 * Sorting makes the result independent of the order in which the document writes its schemas.
 * Anything but a record gives an empty list.
 */
const sortedMembers = (value: unknown): [string, unknown][] =>
  isRecord(value)
    ? Object.keys(value)
        .sort()
        .map((key) => [key, value[key]])
    : []

const hasReference = (schema: JsonObject): boolean => '$ref' in schema

/** Of a body as JSON. What is described for many is no table of one operation; another file is no such place. */
function inlineSchema(body: unknown, doc: unknown): JsonObject | undefined {
  // Must look at the body as written, since dereference on the next line would hide that it is a
  // reference.
  if (textOf(ownMember(body, '$ref'))?.startsWith('#/components/')) return undefined
  // Without a usual media type the schema stays undefined, and so does the result.
  const [type = '', media] = usualMedia(ownMember(dereference(body, doc), 'content'), doc) ?? []
  const schema = media?.schema
  // A schema that is itself a reference already has its table as a component. One that refers only
  // within its allOf still counts as inline.
  return isJsonType(type) && isRecord(schema) && !hasReference(schema) ? schema : undefined
}

const envelopeKeys: ReadonlySet<string> = new Set([
  'data',
  'results',
  'items',
  'list',
  'total',
  'count',
  'page',
  'pages',
  'limit',
  'offset',
  'size',
  'meta',
  'pagination',
])

/** A page of a list, as in { data: […], total: 3 }: no table of its own. */
function isListEnvelope(properties: JsonObject): boolean {
  // One key outside the set is enough to make a table: { data, total } may be an envelope, { data,
  // id } is not.
  const names = Object.keys(properties)
  if (names.length === 0 || !names.every((name) => envelopeKeys.has(name))) return false
  const list = ['data', 'results', 'items'].find((name) => Object.hasOwn(properties, name))
  const member = list && properties[list]
  // A reference counts as a list without being followed.
  return isRecord(member) && (typesOf(member).includes('array') || hasReference(member))
}

/**
 * Expects a schema that passed describedTables, so it is flat and its properties are a record.
 */
function entityFromSchema({ schema, ...candidate }: DescribedTable, flatten: FlattenSchema): DataModelEntity {
  const required = new Set(Array.isArray(schema.required) ? schema.required : [])
  const columns = new Map<string, EntityColumn>()
  // Holds the final names in lower case, while the keys of columns are the names as first wanted.
  const taken = new Set<string>()
  for (const [name, property] of Object.entries(schema.properties as JsonObject)) {
    if (columns.size >= mostColumns) break
    if (!name.trim()) continue
    const column = columnFromProperty(name, property, required.has(name), flatten)
    // "userId" and "user_id" are one column, but not two long names that only begin alike.
    if (columns.has(column.columnName)) continue
    const columnName = freeName(column.columnName, (name) => taken.has(name.toLowerCase()))
    taken.add(columnName.toLowerCase())
    // Filed under the wanted name even if the column got another one, so that a later property
    // wanting the same name is still seen as a duplicate.
    columns.set(column.columnName, { ...column, columnName })
  }

  const { id, name, source, ref } = candidate
  const tableName = tableNameFor(name, schema)
  const description = textOf(schema.description)
  // Spreading false, undefined or an empty text adds nothing, so optional members are absent
  // instead of undefined. A name with a dot, as dbo.users, is qualified.
  return {
    id,
    name,
    tableName,
    ...(tableName.includes('.') && { isQualified: true }),
    source,
    ...(ref && { ref }),
    ...(description && { description }),
    columns: [...columns.values()],
  }
}
