import { groupBy } from '../../../openapi/import/group-by'
import { parseOperationRef } from '../../../openapi/operation-ref'
import type { DataModelEntity } from './entity'
import { defaultTableName, freeName, inlineEntityName } from './naming'

/** Gives each entity a table of its own. Names that the document gives itself stay: two may mean one table. */
export function namesApart(entities: readonly DataModelEntity[]): DataModelEntity[] {
  const isDerived = ({ name, tableName }: DataModelEntity) => tableName === defaultTableName(name)
  const byTable = groupBy(entities, ({ tableName }) => tableName.toLowerCase())
  const named = entities.map((entity) =>
    byTable.get(entity.tableName.toLowerCase())!.length > 1 && isDerived(entity)
      ? withLongerName(entity)
      : entity,
  )
  const taken = new Set(
    named.filter((entity) => !isDerived(entity)).map(({ tableName }) => tableName.toLowerCase()),
  )
  return named.map((entity) => {
    if (!isDerived(entity)) return entity
    const tableName = freeName(entity.tableName, (name) => taken.has(name.toLowerCase()))
    taken.add(tableName.toLowerCase())
    return { ...entity, tableName }
  })
}

/** PATCH /users/{id} and PATCH /orders/{id} differ in what stands before the end of their paths. */
function withLongerName(entity: DataModelEntity): DataModelEntity {
  const operation = parseOperationRef(entity.ref ?? '')
  if (!operation) return entity
  const suffix = entity.source === 'request' ? 'Request' : entity.id.endsWith(':item') ? 'Item' : 'Response'
  const name = inlineEntityName(operation.method, operation.path, suffix, 2)
  return { ...entity, name, tableName: defaultTableName(name) }
}
