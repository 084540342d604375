import type { DataModelEntity, NamedTable } from './core/entities/entity'
import { createTable } from './core/sql/create-tables'
import { deploymentScript } from './core/sql/deployment-script'
import type { DialectId } from './core/sql/dialects'
import { secondaryIndexes } from './core/sql/secondary-indexes'

/** All that creates one table. */
export function entitySql(
  dialect: DialectId,
  entity: DataModelEntity,
  entities: readonly DataModelEntity[],
): string {
  const indexes = secondaryIndexes(dialect, [entity]).sql
  return [`${createTable(dialect, entity, entities)};`, indexes].filter(Boolean).join('\n\n')
}

export const modelSql = (
  dialect: DialectId,
  entities: readonly DataModelEntity[],
  leftOut?: readonly NamedTable[],
): string => deploymentScript(dialect, entities, { sampleRows: 0, leftOut }).sql
