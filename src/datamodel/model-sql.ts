import { createTable } from './core/create-tables'
import { deploymentScript } from './core/deployment-script'
import type { DialectId } from './core/dialects'
import type { DataModelEntity } from './core/entity'
import { secondaryIndexes } from './core/secondary-indexes'

/** All that creates one table. */
export function entitySql(
  dialect: DialectId,
  entity: DataModelEntity,
  entities: readonly DataModelEntity[],
): string {
  const indexes = secondaryIndexes(dialect, [entity]).sql
  return [`${createTable(dialect, entity, entities)};`, indexes].filter(Boolean).join('\n\n')
}

export const modelSql = (dialect: DialectId, entities: readonly DataModelEntity[]): string =>
  deploymentScript(dialect, entities, { sampleRows: 0 }).sql
