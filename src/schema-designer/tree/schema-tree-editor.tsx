/*
 * Wraps the tree table for an owner who keeps the schema: it fills in defaults, lays the owner's
 * labels over the standard ones and puts an error boundary around the table. A schema that is a
 * bare boolean goes to the inline form instead. For the settings of a row, the table's `edit`
 * callback is turned into a request, which `renderAdvanced` or the default form draws. What is
 * changed there goes back through `edit` into the table and leaves by `onChange`.
 */
import { type ReactNode, useCallback, useMemo } from 'react'
import type { Schema } from '../../openapi/document'
import { InlineSchemaEditor } from '../form/inline-schema-editor'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { report } from '../model/guard'
import type { SchemaPath } from '../model/paths'
import { isSchema } from '../model/sub-schemas'
import type { RowEdit } from '../model/tree-edits'
import { SchemaTreeErrorBoundary } from './schema-tree-error-boundary'
import { type SchemaTreeLabels, schemaTreeDefaultLabels } from './schema-tree-labels'
import { SchemaTreeTable, type SchemaTreeTableProps } from './schema-tree-table'

/** What the content of a row's settings is made from. */
export interface AdvancedEditorRequest {
  required: boolean
  /** Only for properties. */
  onRequiredChange?: (required: boolean) => void
  /** Below the top level. */
  nested: boolean
  /**
   * The target of the reference for a row that is read only by itself; otherwise the value as
   * written, so that a `$ref` stays one.
   */
  schema: Schema
  schemaName: string
  /**
   * The document that references point into, or the schema of the whole table if there is none.
   */
  fullSchema: unknown
  path: SchemaPath
  readOnly: boolean
  /**
   * Takes the complete new schema of the row, not a patch.
   */
  update: (schema: unknown) => void
}

/**
 * Leaves out what the editor sets itself or offers in another form.
 */
type TableOptions = Partial<
  Omit<SchemaTreeTableProps, 'schema' | 'onChange' | 'labels' | 'renderSettings' | 'defaultExpanded'>
>

export interface SchemaTreeEditorProps extends TableOptions {
  /** Wins over `schema`. */
  value?: Schema
  schema?: Schema | null
  /** The whole schema after each edit that changed something. */
  onChange: (schema: Schema, field?: string) => void
  labels?: Partial<SchemaTreeLabels>
  defaultExpanded?: Iterable<string>
  /** Null: rows have no settings. */
  renderAdvanced?: ((request: AdvancedEditorRequest) => ReactNode) | null
}

/**
 * The request's own `nested` is dropped, and the form is told true even for rows at the top level.
 */
const formDesigner = ({ update, readOnly, nested: _, ...request }: AdvancedEditorRequest) => (
  <InlineSchemaEditor {...request} nested disabled={readOnly} onChange={update} />
)

/** The fields of a schema as a table that is a tree. Its owner holds the schema and learns of every change. */
export function SchemaTreeEditor(props: SchemaTreeEditorProps) {
  // Null for `schema` counts as an empty schema. Null for `renderAdvanced` does not bring in the
  // default form, since a default fills in for undefined alone.
  const { schema, value = schema ?? {}, onChange, labels, renderAdvanced = formDesigner, ...options } = props
  const { readOnly = false, onError } = options
  // Keeps its identity as long as `labels` does, because the table rebuilds its row handlers when
  // the labels change.
  const allLabels = useMemo(() => ({ ...schemaTreeDefaultLabels, ...labels }), [labels])

  const renderSettings = useCallback(
    (node: SchemaTreeNode, fullSchema: unknown, edit: (edit: RowEdit) => void) => {
      const isReadOnly = readOnly || node.readOnly
      return renderAdvanced?.({
        required: node.required,
        onRequiredChange:
          node.kind === 'property' ? (required) => edit({ kind: 'required', required }) : undefined,
        nested: node.depth > 0,
        schema: node.readOnly ? node.resolvedValue : node.value,
        schemaName: node.key,
        fullSchema,
        path: node.path,
        readOnly: isReadOnly,
        // Does nothing in a read-only row. A result that is no schema is reported with its path
        // and dropped, so the tree stays as it was.
        update(changed) {
          if (isReadOnly) return
          if (isSchema(changed)) return edit({ kind: 'replace', schema: changed })
          const message = 'advanced editor returned a non-object schema'
          report(onError, { scope: 'commit', message, path: node.path })
        },
      })
    },
    [renderAdvanced, readOnly, onError],
  )

  // Stands after the hooks, which React needs in the same order at each render, also when the
  // value turns from an object into a boolean.
  if (typeof value === 'boolean') {
    return <InlineSchemaEditor nested value={value} disabled={readOnly} onChange={onChange} />
  }
  // Props before the spread are defaults that the owner may override; those after it are settled
  // here.
  return (
    <SchemaTreeErrorBoundary onError={onError}>
      <SchemaTreeTable
        showType
        showRequired={false}
        showDescription={false}
        strictExternalSchema
        {...options}
        readOnly={readOnly}
        schema={value}
        onChange={onChange}
        labels={allLabels}
        renderSettings={renderAdvanced ? renderSettings : undefined}
      />
    </SchemaTreeErrorBoundary>
  )
}
