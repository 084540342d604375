/*
 * Looks up saved designs outside of React, through the present state of the store.
 */
import type { DialectId } from '../core/sql/dialects'
import type { DesignRecord } from './design-history'
import { designKey, useDataModelDesignsStore } from './designs-store'

export const savedDesign = (documentId: string, dialect: DialectId): DesignRecord | undefined =>
  useDataModelDesignsStore.getState().designs[designKey(documentId, dialect)]

/** The dialect that the tables of a document were last designed for. */
export function designedDialect(documentId: string): DialectId | undefined {
  const { designs } = useDataModelDesignsStore.getState()
  const own = Object.entries(designs).filter(([key]) => key.startsWith(`${documentId}:`))
  // Newest first by comparing the times as text, which needs one sortable format for all of them.
  const [newest] = own.sort(([, one], [, other]) => other.updatedAt.localeCompare(one.updatedAt))
  // Cuts off the id and the colon: for the id "doc", the key "doc:x" gives "x". Undefined if the
  // document has no design.
  return newest?.[0].slice(documentId.length + 1) as DialectId | undefined
}
