import { type DataModel, readDataModel } from '../entities/extract-entities'
import { type DatabaseDesign, designToEntities } from './database-design'

/** The tables behind a document: those that somebody has designed, or else those that it describes. */
export const modelOf = (document: unknown, design: DatabaseDesign | undefined): DataModel =>
  design ? { entities: designToEntities(design), leftOut: [] } : readDataModel(document)

/** Where they come from, for a model. */
export const originOf = (design: DatabaseDesign | undefined): string =>
  design ? 'The design that the user has saved.' : 'Derived from the schemas of the document.'
