import { isRecord } from '../base/record'

/** The keys that lead to the schemas which a document names. */
export const schemaHome = (document: unknown): string[] =>
  isRecord(document) && 'swagger' in document ? ['definitions'] : ['components', 'schemas']
