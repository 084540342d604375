import { type DatabaseDesign, designToEntities } from '../core/design/database-design'
import { type DataModel, readDataModel } from '../core/entities/extract-entities'
import type { DialectId } from '../core/sql/dialects'
import { designKey, useDataModelDesignsStore } from './designs-store'

/** The tables behind a document: those that somebody has designed, or else those that it describes. */
export const modelOf = (document: unknown, design: DatabaseDesign | undefined): DataModel =>
  design ? { entities: designToEntities(design), leftOut: [] } : readDataModel(document)

export const savedDesign = (documentId: string, dialect: DialectId): DatabaseDesign | undefined =>
  useDataModelDesignsStore.getState().designs[designKey(documentId, dialect)]?.plan

/** The dialect that the tables of a document were last designed for. */
export function designedDialect(documentId: string): DialectId | undefined {
  const { designs } = useDataModelDesignsStore.getState()
  const own = Object.entries(designs).filter(([key]) => key.startsWith(`${documentId}:`))
  const [newest] = own.sort(([, one], [, other]) => other.updatedAt.localeCompare(one.updatedAt))
  return newest?.[0].slice(documentId.length + 1) as DialectId | undefined
}
