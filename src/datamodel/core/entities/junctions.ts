/*
 * Finds many-to-many relations between tables. Tables of the document that hold little more than
 * two references are marked as links first, then the schemas are read again for properties that
 * list another component, and each such pair gets a table of its own. Both passes look only at
 * entities that come from named schemas. Table names must already be final, since pairs, link
 * tables and their columns are named after them.
 */
import { isRecord } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import { follow } from '../../../openapi/references/resolve-reference'
import { referencingColumns } from '../sql/foreign-keys'
import { type DataModelEntity, type EntityColumn, isAuditColumn, keyColumnName } from './entity'
import { componentName, namedSchemas, typesOf } from './flatten-schema'
import { freeName, pascalCase, pluralize, singularize, snakeCase } from './naming'
import { withKey } from './reference-keys'

/**
 * Pairs beyond this number get no link table.
 */
const mostLinkTables = 100
/**
 * Levels of allOf that collectProperties descends.
 */
const deepest = 8

/** Gives the tables that only join two others their key, and adds one for each pair that lists of references join. */
export function detectJunctions(doc: unknown, entities: DataModelEntity[]): DataModelEntity[] {
  const schemaIds = new Set(entities.filter(({ source }) => source === 'schema').map(({ id }) => id))
  const marked = entities.map((entity) => markJunction(entity, schemaIds))
  const links = linkedPairs(doc, marked)
  const taken = new Set(marked.map(({ tableName }) => tableName.toLowerCase()))
  const sides = new Set<string>()
  const linkTables: DataModelEntity[] = []
  for (const { left, right, tags } of links.slice(0, mostLinkTables)) {
    const wanted = `${left.tableName}_${right.tableName}`
    // No link table where a table of the document or an earlier pair has that name, whatever its
    // case.
    if (taken.has(wanted.toLowerCase())) continue
    const table = freeName(wanted, (name) => taken.has(name.toLowerCase()))
    taken.add(table.toLowerCase())
    // Link columns point to the keys of both sides, so both go through withKey at the end.
    sides.add(left.id).add(right.id)
    linkTables.push(linkTable(table, left, right, [...tags].sort()))
  }
  return [...marked.map((entity) => (sides.has(entity.id) ? withKey(entity) : entity)), ...linkTables]
}

/**
 * Marks a table only if its columns are keys, references or audit columns, and its references lead
 * to exactly two schemas. Others are returned unchanged.
 */
function markJunction(entity: DataModelEntity, schemaIds: ReadonlySet<string>): DataModelEntity {
  if (entity.source !== 'schema') return entity
  const references = referencingColumns(entity).filter(({ refEntityId }) => schemaIds.has(refEntityId!))
  // Two columns that refer to the same table count as one target, so a table joining users with
  // users is not marked.
  const targets = [...new Set(references.map(({ refEntityId }) => refEntityId))]
  const isLink = entity.columns.every(
    ({ primaryKey, refEntityId, columnName }) =>
      primaryKey || refEntityId !== undefined || isAuditColumn(columnName),
  )
  if (targets.length !== 2 || !isLink || references.some(({ primaryKey }) => primaryKey)) return entity
  // One column for each target: the first, if several refer to it.
  const pair = targets.map(
    (target) => references.find(({ refEntityId }) => refEntityId === target)!.columnName,
  )
  // Whoever visits a shop twice has two visits, which differ in their numbers or times.
  if (entity.columns.filter(({ isAdded }) => !isAdded).length > 2) return { ...entity, repeatablePair: pair }
  // With user_id and role_id alone, the two become the primary key. If an added column stands
  // beside them, a unique index over the two keeps the pair from repeating.
  return entity.columns.length > 2
    ? { ...entity, compositeIndexes: [{ columns: pair, unique: true, reason: 'junction' }] }
    : { ...entity, compositePrimaryKey: pair }
}

interface LinkedPair {
  left: DataModelEntity
  right: DataModelEntity
  tags: Set<string>
}

/** Pairs of which one side lists the other, as User.roles lists Role. */
function linkedPairs(doc: unknown, entities: DataModelEntity[]): LinkedPair[] {
  // Entities of schemas carry the name of their component, so the name finds both the entity and
  // its schema in the document.
  const byName = new Map(
    entities.filter(({ source }) => source === 'schema').map((entity) => [entity.name, entity]),
  )
  const schemas = namedSchemas(doc)
  const pairs = new Map<string, LinkedPair>()
  // Entities of schemas stand in the order of their names.
  for (const [name, source] of byName) {
    // Reads the schemas as written, because the reference in a list's items tells which component
    // it lists.
    for (const [property, schema] of collectProperties(ownMember(schemas, name), doc)) {
      const listed = listedComponent(schema)
      const target = listed === undefined ? undefined : byName.get(listed)
      // A list of its own kind, as User.friends, makes no pair, nor does a property whose name
      // does not fit the table, as User.favourites listing Role.
      if (!target || target === source || !namesTable(property, target)) continue
      // A key in the child says already that it has one parent.
      if (target.columns.some(({ refEntityId }) => refEntityId === source.id)) continue
      // A fixed order lets User.roles and Role.users meet in one pair, with roles on the left and
      // users on the right. The fixed locale keeps that order the same on every machine.
      const [left, right] =
        source.tableName.localeCompare(target.tableName, 'en') <= 0 ? [source, target] : [target, source]
      const key = `${left.tableName}::${right.tableName}`.toLowerCase()
      const pair = pairs.get(key) ?? { left, right, tags: new Set() }
      // Records each property that led to the pair, as schema:User#roles.
      pair.tags.add(`schema:${name}#${property}`)
      pairs.set(key, pair)
    }
  }
  return [...pairs.values()]
}

/**
 * The second comparison still fits where a schema names its table itself: roles matches Role even
 * if the table is app_roles.
 */
const namesTable = (property: string, { name, tableName }: DataModelEntity): boolean =>
  snakeCase(property) === tableName || property.trim().toLowerCase() === pluralize(name).toLowerCase()

/** All properties of a schema, those of its allOf included; their schemas as written. */
function collectProperties(schema: unknown, doc: unknown): Map<string, unknown> {
  const properties = new Map<string, unknown>()
  const met = new Set<unknown>()
  const collect = (written: unknown, depth: number) => {
    const part = follow(written, doc)
    // The set of schemas already met ends circular references and skips repeated parts.
    if (!isRecord(part) || depth > deepest || met.has(part)) return
    met.add(part)
    if (isRecord(part.properties)) {
      // A later allOf member replaces the schema of a property with the same name.
      for (const [name, property] of Object.entries(part.properties)) properties.set(name, property)
    }
    if (Array.isArray(part.allOf)) for (const member of part.allOf) collect(member, depth + 1)
  }
  collect(schema, 0)
  return properties
}

/** The component whose values the array schema lists. */
function listedComponent(schema: unknown): string | undefined {
  if (!isRecord(schema) || !typesOf(schema).includes('array') || !isRecord(schema.items)) return
  const { items } = schema
  const parts = Array.isArray(items.allOf) ? items.allOf.filter(isRecord) : []
  // The reference may stand in the items or in their allOf, and the first one found counts.
  return [items, ...parts].map(componentName).find(Boolean)
}

/**
 * Both columns together form the primary key, so the same two rows cannot be joined twice.
 */
function linkTable(
  table: string,
  left: DataModelEntity,
  right: DataModelEntity,
  derivedFrom: string[],
): DataModelEntity {
  const first = linkColumn(left)
  // The second column is told the name of the first, so that the two cannot be equal.
  const columns = [first, linkColumn(right, first.columnName)]
  return {
    id: `junction:${table}`,
    name: pascalCase(singularize(left.tableName)) + pascalCase(singularize(right.tableName)),
    tableName: table,
    source: 'junction',
    columns,
    compositePrimaryKey: columns.map(({ columnName }) => columnName),
    junction: { table, leftTable: left.tableName, rightTable: right.tableName, derivedFrom },
  }
}

function linkColumn(side: DataModelEntity, taken?: string): EntityColumn {
  // The table users with the key column id gives user_id.
  const wanted = `${snakeCase(singularize(side.tableName))}_${keyColumnName(side)}`
  const columnName = freeName(wanted, (name) => name === taken)
  // Turns the column name back into a property name: user_id becomes userId.
  const [first = '', ...others] = columnName.split('_').filter(Boolean)
  // The type is the same whatever key the side has. readDataModel passes these tables on to
  // alignReferences.
  return {
    name: first.toLowerCase() + others.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(''),
    columnName,
    jsonType: 'integer',
    format: 'int64',
    primaryKey: false,
    nullable: false,
    unique: false,
    refEntityId: side.id,
  }
}
