/*
 * Makes sample rows for an entity, then replaces the values of its reference columns by those of
 * the keys they lead to.
 */
import type { DataModelEntity, EntityColumn } from '../core/entities/entity'
import { type SampleGrid, sampleRows } from '../core/sample-rows'

const rowCount = 8

/** Sample rows whose references hold the keys of the other tables' sample rows: row by row they join. */
export function alignedSampleRows(entity: DataModelEntity, entities: readonly DataModelEntity[]): SampleGrid {
  // An entity without a primary key is entered with undefined.
  const keys = new Map(entities.map(({ id, columns }) => [id, columns.find(({ primaryKey }) => primaryKey)]))
  const heldKey = (column: EntityColumn): EntityColumn => {
    const met = new Set<EntityColumn>()
    let held = column
    // A key may itself be a reference: Photo.profile goes to Profile.id and on to User.id. met
    // ends the walk when keys refer to each other in a circle, and a missing key ends it at the
    // column reached so far.
    while (held.refEntityId !== undefined && !met.has(held)) {
      met.add(held)
      held = keys.get(held.refEntityId) ?? { ...held, refEntityId: undefined }
    }
    return { ...held, refEntityId: undefined }
  }
  const grid = sampleRows(entity, rowCount)
  const aligned = entity.columns.map((column, index) =>
    column.refEntityId === undefined
      ? grid.rows.map((row) => row[index]!)
      : sampleRows({ columns: [heldKey(column)] }, rowCount).rows.map(([value]) => value!),
  )
  return { ...grid, rows: grid.rows.map((_, row) => aligned.map((values) => values[row]!)) }
}
