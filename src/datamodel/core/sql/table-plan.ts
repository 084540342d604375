import { fingerprint } from '../../../base/fingerprint'
import { uniqueName } from '../../../base/unique-name'
import { type DataModelEntity, type EntityColumn, keyColumnName } from '../entities/entity'
import type { LiveTableName } from '../live/live-table'
import { type DialectId, quoteLiveTable, sqlDialects } from './dialects'
import { foreignKeyOrder, referenceEdge, referencingColumns } from './foreign-keys'
import { primaryKeyNames } from './stored-columns'

export interface SqlStatements {
  /** Without their end marks. */
  statements: string[]
  sql: string
}

interface ForeignKey {
  /** "CONSTRAINT … FOREIGN KEY … REFERENCES …" */
  constraint: string
  /** It points to a table that is created later or to its own: it can only be added afterwards. */
  isLate: boolean
}

/** What the statements for one table have to know of all others. */
export interface TablePlan {
  dialectId: DialectId
  entities: readonly DataModelEntity[]
  /** Parents first. */
  order: readonly DataModelEntity[]
  quote(name: string): string
  /** As the live database writes it, where the table exists. */
  quoteTable(entity: DataModelEntity): string
  /** None when nothing can enforce the reference. */
  foreignKey(entity: DataModelEntity, column: EntityColumn): ForeignKey | undefined
  /** The references that nothing can enforce: their table is missing, or has no key of one column. */
  unenforceable: ReadonlySet<string>
  /** An earlier entity with the same table name: it gets the table. */
  twinOf(entity: DataModelEntity): DataModelEntity | undefined
}

const longestName = 60

/** What is shortened stays the same when tables with names like it come or go: a live database may have it. */
const shortened = (name: string): string =>
  name.length > longestName ? `${name.slice(0, longestName - 9)}_${fingerprint(name)}` : name

/** Gives names that every database takes and that no other constraint or index has. */
export function constraintNames(): (wanted: string) => string {
  const taken = new Set<string>()
  return (wanted) => {
    const name = uniqueName(shortened(wanted).replace(/\W/g, '_'), (name) => taken.has(name.toLowerCase()))
    taken.add(name.toLowerCase())
    return name
  }
}

/** By entity id, the earlier entity with the same table name. */
function tableTwins(entities: readonly DataModelEntity[]) {
  const first = new Map<string, DataModelEntity>()
  const twins = new Map<string, DataModelEntity>()
  for (const entity of entities) {
    const name = entity.tableName.toLowerCase()
    const other = first.get(name)
    if (other) twins.set(entity.id, other)
    else first.set(name, entity)
  }
  return twins
}

export function planTables(
  dialectId: DialectId,
  entities: readonly DataModelEntity[],
  liveTable?: (name: string) => LiveTableName | undefined,
): TablePlan {
  const quote = sqlDialects[dialectId].quoteIdent
  const quoteTable = (entity: DataModelEntity) => {
    const { tableName, isQualified } = entity
    const live = liveTable?.(tableName)
    if (live) return quoteLiveTable(dialectId, live)
    return isQualified ? tableName.split('.').map(quote).join('.') : quote(tableName)
  }

  const twins = tableTwins(entities)
  const { order, skipped } = foreignKeyOrder(entities)
  const byId = new Map(entities.map((entity) => [entity.id, entity]))
  const nameFor = constraintNames()
  const foreignKeys = new Map<string, ForeignKey>()
  const unenforceable = new Set<string>()
  const keyOf = ({ id }: DataModelEntity, { columnName }: EntityColumn) => `${id}\n${columnName}`
  for (const entity of entities) {
    if (twins.has(entity.id)) continue
    for (const column of referencingColumns(entity)) {
      const edge = referenceEdge(entity, column)
      const target = byId.get(column.refEntityId!)
      if (!target || twins.has(target.id) || primaryKeyNames(target).length > 1) {
        unenforceable.add(edge)
        continue
      }
      if (column.liveKey?.isReferable === false) continue
      const name = nameFor(`fk_${entity.tableName}_${column.columnName}`)
      const child = `FOREIGN KEY (${quote(column.columnName)})`
      const parent = `REFERENCES ${quoteTable(target)} (${quote(keyColumnName(target))})`
      foreignKeys.set(keyOf(entity, column), {
        constraint: `CONSTRAINT ${quote(name)} ${child} ${parent}`,
        isLate: skipped.has(edge),
      })
    }
  }

  return {
    dialectId,
    entities,
    order,
    quote,
    quoteTable,
    foreignKey: (entity, column) => foreignKeys.get(keyOf(entity, column)),
    // In the order in which they were found, like all that is skipped.
    unenforceable: new Set([...skipped, ...unenforceable].filter((edge) => unenforceable.has(edge))),
    twinOf: ({ id }) => twins.get(id),
  }
}
