import { useDeferredValue, useMemo } from 'react'
import { type ActiveSpec, useActiveSpec } from '../documents/active-document/active-spec'
import type { DatabaseDesign } from './core/design/database-design'
import { modelOf } from './core/design/model-of'
import { type TableOverrides, withTableNames } from './core/entities/entity'

const nothing: ActiveSpec = {
  documentId: null,
  document: null,
  whole: null,
  isBroken: false,
  isReading: true,
}

/** The tables of the active document, or those of its saved design. */
export function useModel(design: DatabaseDesign | undefined, tableNames: TableOverrides) {
  const current = useActiveSpec((state) => state)
  // The page stands before a large document is gone through.
  const shown = useDeferredValue(current, nothing)
  const doc = shown.whole
  const { entities: derived, leftOut } = useMemo(() => modelOf(doc, design), [doc, design])
  const entities = useMemo(() => withTableNames(derived, tableNames), [derived, tableNames])
  const isReading =
    shown.documentId !== current.documentId || (!doc && (shown.isReading || shown.document !== null))
  return { doc, entities, leftOut, isReading, isUnreadable: !doc && !design && shown.isBroken }
}
