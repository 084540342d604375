import { fingerprint } from '../../../base/fingerprint'
import { type DataModel, readDataModel } from '../entities/extract-entities'
import { type DatabaseDesign, designToEntities } from './database-design'

/** The tables behind a document: those that somebody has designed, or else those that it describes. */
export const modelOf = (document: unknown, design: DatabaseDesign | undefined): DataModel =>
  design ? { entities: designToEntities(design), leftOut: [] } : readDataModel(document)

/** Where they come from, for a model. `sourceFingerprint` is that of the text that the design was made for. */
export function originOf(design: { sourceFingerprint: string } | undefined, text: string): string {
  if (!design) return 'Derived from the schemas of the document.'
  const isStale = design.sourceFingerprint !== fingerprint(text)
  return `The design that the user has saved.${isStale ? ' The document has changed since.' : ''}`
}
