/*
 * Gives referenced entities a key to point to, and references the type of that key.
 * `withReferencedKeys` gathers the ids that reference columns name and sends just those entities
 * through `withKey`, while `alignReferences` copies the type of the target's first key column onto
 * each reference. Keys have to be there first: a reference to an entity without one keeps its own
 * type.
 */
import { referencingColumns } from '../sql/foreign-keys'
import { type DataModelEntity, type EntityColumn, keyColumns } from './entity'

/** The key of a table whose schema has none, so that others can point to it. */
const surrogateKey: EntityColumn = {
  name: 'id',
  columnName: 'id',
  jsonType: 'integer',
  format: 'int64',
  primaryKey: true,
  isAdded: true,
  nullable: false,
  unique: false,
}

export function withKey(entity: DataModelEntity): DataModelEntity {
  if (keyColumns(entity).length > 0) return entity
  // A document database's "_id".
  const isKey = ({ columnName }: EntityColumn) => columnName === 'id'
  // An "id" that is there already is promoted, as a second column of that name would clash with
  // it.
  const columns = entity.columns.some(isKey)
    ? entity.columns.map((column) =>
        isKey(column) ? { ...column, primaryKey: true, nullable: false } : column,
      )
    : [surrogateKey, ...entity.columns]
  const { compositePrimaryKey: pair, ...rest } = entity
  // The pair is no longer the primary key, so a unique index goes on refusing the same pair twice.
  const compositeIndexes = pair && [{ columns: pair, unique: true, reason: 'junction' }]
  return { ...rest, columns, ...(compositeIndexes && { compositeIndexes }) }
}

export function withReferencedKeys(entities: DataModelEntity[]): DataModelEntity[] {
  const referenced = new Set(
    entities.flatMap((entity) => referencingColumns(entity).map(({ refEntityId }) => refEntityId)),
  )
  return entities.map((entity) => (referenced.has(entity.id) ? withKey(entity) : entity))
}

/** Gives each reference the type of the key that it holds: databases refuse any other. */
export function alignReferences(entities: DataModelEntity[]): DataModelEntity[] {
  const keys = new Map(entities.map((entity) => [entity.id, keyColumns(entity)[0]]))
  const heldKey = (column: EntityColumn): EntityColumn | undefined => {
    const met = new Set<string>()
    let key: EntityColumn | undefined = column
    // A key may be a reference itself: from order.profile_id over profile.user_id the walk ends at
    // user.id. `met` stops it where keys refer to each other in a circle, and the column then
    // stays as it is.
    while (key?.refEntityId !== undefined && !met.has(key.refEntityId)) {
      met.add(key.refEntityId)
      key = keys.get(key.refEntityId)
    }
    return key?.refEntityId === undefined ? key : undefined
  }
  return entities.map((entity) => ({
    ...entity,
    columns: entity.columns.map((column) => {
      const key = column.refEntityId === undefined ? undefined : heldKey(column)
      if (!key) return column
      const { jsonType, maxLength, enumValues, hasMoreValues } = key
      // The database numbers whole keys itself, in 64 bits.
      const format = jsonType === 'integer' ? 'int64' : key.format
      return { ...column, jsonType, format, maxLength, enumValues, hasMoreValues }
    }),
  }))
}
