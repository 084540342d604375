import { useState } from 'react'
import { isRecord } from '../base/record'
import type { Schema } from '../openapi/document'
import { typedField } from '../ui-kit/text-fields'
import { InlineSchemaEditor } from './form/inline-schema-editor'
import { SchemaEditorLabelsProvider } from './labels/designer-labels'
import { useSchemaEditorLabels } from './labels/use-schema-editor-labels'
import { rootRowId } from './model/flatten-schema-tree'
import { compositionKeywords } from './model/sub-schemas'
import { SchemaTreeField } from './schema-tree-field'
import './schema-designer.css'

export interface SchemaDesignerProps {
  schema: Schema
  /** What references point into. */
  document: unknown
  /** @param field where it was typed, if it was */
  onChange: (schema: Schema, field?: string) => void
  /** Its edits are taken back with all others of the document, and not by themselves. */
  isPartOfDocument?: boolean
}

/** Whatever suits the schema: a table for one that has fields, with all else folded below it, or the form alone. */
export function SchemaDesigner({ schema, document, onChange, isPartOfDocument }: SchemaDesignerProps) {
  const labels = useSchemaEditorLabels()
  // Where the schema itself is a row, its parts are what one came for.
  const firstRows = isRecord(schema) && !schema.properties ? [rootRowId] : undefined
  const [isFormOpen, setIsFormOpen] = useState(false)
  const form = (
    <InlineSchemaEditor
      nested
      value={schema}
      fullSchema={document}
      onChange={(next) => onChange(next, typedField())}
    />
  )
  return (
    <SchemaEditorLabelsProvider labels={labels}>
      {hasFields(schema) ? (
        <div className="kr-schema-designer">
          <SchemaTreeField
            value={schema}
            document={document}
            defaultExpanded={firstRows}
            hasOwnUndo={!isPartOfDocument}
            onChange={onChange}
            showType
            showRequired
            showDescription
          />
          <details
            className="kr-schema-details"
            onToggle={({ currentTarget }) => setIsFormOpen(currentTarget.open)}
          >
            <summary>{labels.configureConstraints}</summary>
            {isFormOpen && <div>{form}</div>}
          </details>
        </div>
      ) : (
        form
      )}
    </SchemaEditorLabelsProvider>
  )
}

const partKeywords = ['properties', '$ref', ...compositionKeywords]

const hasFields = (schema: Schema): boolean =>
  isRecord(schema) &&
  (schema.type === 'object' || schema.type === 'array' || partKeywords.some((keyword) => keyword in schema))
