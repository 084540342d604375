import type { DataModelEntity, EntityColumn } from '../entities/entity'

/** "schema:Post->schema:User": the child and the table it points to. */
export const referenceEdge = (child: DataModelEntity, { refEntityId }: EntityColumn): string =>
  `${child.id}->${refEntityId}`

export const referencingColumns = ({ columns }: DataModelEntity): EntityColumn[] =>
  columns.filter(({ refEntityId }) => refEntityId !== undefined)

/**
 * Parents before their children. References that no order can serve are skipped: to tables that are absent, to the
 * table itself, and the last one of each circle.
 */
export function foreignKeyOrder(entities: readonly DataModelEntity[]): {
  order: DataModelEntity[]
  skipped: Set<string>
} {
  const byId = new Map(entities.map((entity) => [entity.id, entity]))
  const order: DataModelEntity[] = []
  const skipped = new Set<string>()
  const state = new Map<DataModelEntity, 'open' | 'done'>()
  const visit = (entity: DataModelEntity) => {
    state.set(entity, 'open')
    for (const column of referencingColumns(entity)) {
      const target = byId.get(column.refEntityId!)
      if (!target || state.get(target) === 'open') skipped.add(referenceEdge(entity, column))
      else if (!state.has(target)) visit(target)
    }
    state.set(entity, 'done')
    order.push(entity)
  }
  for (const entity of entities) if (!state.has(entity)) visit(entity)
  return { order, skipped }
}
