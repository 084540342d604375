import { useDeferredValue, useMemo } from 'react'
import { type ActiveSpec, useActiveSpec } from '../documents/active-document/active-spec'
import { type DatabaseDesign, designToEntities } from './core/design/database-design'
import { type DataModelEntity, type TableOverrides, tableNameOf } from './core/entities/entity'
import { extractEntities } from './core/entities/extract-entities'

const nothing: ActiveSpec = { documentId: null, document: null, isBroken: false, isReading: true }

/** The tables of the active document, or those of its saved design. */
export function useModel(design: DatabaseDesign | undefined, tableNames: TableOverrides) {
  const current = useActiveSpec((state) => state)
  // The page stands before a large document is gone through.
  const shown = useDeferredValue(current, nothing)
  const doc = shown.document
  const derived = useMemo(() => (design ? designToEntities(design) : extractEntities(doc)), [design, doc])
  const entities = useMemo(
    () => derived.map((entity) => withTableName(entity, tableNameOf(entity, tableNames))),
    [derived, tableNames],
  )
  const isReading = shown.documentId !== current.documentId || (!doc && shown.isReading)
  return { doc, entities, isReading, isUnreadable: !doc && !design && shown.isBroken }
}

const withTableName = (entity: DataModelEntity, tableName: string): DataModelEntity =>
  tableName === entity.tableName ? entity : { ...entity, tableName, isQualified: undefined }
