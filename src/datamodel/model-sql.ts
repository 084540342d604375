import { said } from '../locales/said'
import type { DataModelEntity, NamedTable } from './core/entities/entity'
import { createTable } from './core/sql/create-tables'
import { deploymentScript } from './core/sql/deployment-script'
import type { DialectId } from './core/sql/dialects'
import { secondaryIndexes } from './core/sql/secondary-indexes'

/** SQL as its user gets it: our comments are in their language. Those that coding agents read stay English. */
export const saidInSql = (sql: string): string =>
  sql.replace(/(?<=^-- ).+/gm, (comment) => said(comment).replace(/[\u2066-\u2069]/g, ''))

/** All that creates one table. */
export function entitySql(
  dialect: DialectId,
  entity: DataModelEntity,
  entities: readonly DataModelEntity[],
): string {
  const indexes = secondaryIndexes(dialect, [entity]).sql
  return saidInSql([`${createTable(dialect, entity, entities)};`, indexes].filter(Boolean).join('\n\n'))
}

export const modelSql = (
  dialect: DialectId,
  entities: readonly DataModelEntity[],
  leftOut?: readonly NamedTable[],
): string => saidInSql(deploymentScript(dialect, entities, { sampleRows: 0, leftOut }).sql)
